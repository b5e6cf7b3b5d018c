/** Where documents name warehouses and materials. */
import type { MaterialCard, WarehouseCard } from '../contract/records.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { materials, warehouses } from '../schema/inventory-masters.ts';
import { assertNoPatternProposes } from './pattern-defaults.ts';
import {
  findReference,
  hasText,
  referencesTo,
  renameReferences,
  type CardReference,
  type StoredReference,
} from './references.ts';

/** What a refusal calls the documents of a table. The first that has one is the one that the user is told of. */
const documentNames = new Map([
  ['purchase_invoices', 'فواتير الشراء'],
  ['sales_invoices', 'فواتير البيع'],
  ['return_purchase_invoices', 'مرتجعات الشراء'],
  ['return_sales_invoices', 'مرتجعات البيع'],
  ['beginning_inventory_entries', 'بضاعة أول المدة'],
  ['manufacturing_operations', 'عمليات التصنيع'],
  ['transfer_operations', 'عمليات المناقلة'],
  ['manufacturing_boms', 'نماذج التصنيع'],
  ['manufacturing_orders', 'خطط الإنتاج'],
]);

export const nameDocuments = ({ documents }: Pick<CardReference, 'documents'>): string =>
  documentNames.get(documents) ?? 'سجلات أخرى من الملف';

const inOrder = (references: readonly CardReference[]): CardReference[] => {
  const known = [...documentNames.keys()];
  const place = ({ documents }: CardReference) => known.indexOf(documents) + 1 || known.length + 1;
  return references.toSorted((left, right) => place(left) - place(right));
};

const warehouseReferences = inOrder(referencesTo(warehouses));
const materialReferences = inOrder(referencesTo(materials));

/** Lines with the name of a material have that of its unit too. */
export const namedMaterials: readonly (StoredReference & { unit: string })[] = materialReferences
  .filter(hasText)
  .map((reference) => ({ ...reference, unit: reference.text.replace(/item_name$/, 'unit_name') }));

/** The documents that still name the card, as a refusal calls them. */
async function findUse(
  client: SqlServerClient,
  references: readonly CardReference[],
  card: { id: number; texts: readonly string[] },
): Promise<string | null> {
  const reference = await findReference(client, references, card);
  return reference && nameDocuments(reference);
}

export async function updateWarehouseReferencesForRename(
  client: SqlServerClient,
  { id, warehouseName }: Pick<WarehouseCard, 'id' | 'warehouseName'>,
  previousName: string,
): Promise<void> {
  if (!id || !warehouseName) return;
  await renameReferences(client, warehouseReferences, {
    id,
    from: previousName,
    to: warehouseName,
    knownAs: [previousName].filter(Boolean),
  });
}

export async function assertWarehouseCanBeDeleted(
  client: SqlServerClient,
  { id, warehouseName }: Pick<WarehouseCard, 'id' | 'warehouseName'>,
): Promise<void> {
  const use = await findUse(client, warehouseReferences, { id, texts: [warehouseName] });
  if (use) throw new Error(`المستودع مستخدم في ${use}، لذلك لا يمكن حذفه.`);
  await assertNoPatternProposes(client, 'المستودع', id, ({ defaultWarehouseId }) => [defaultWarehouseId]);
}

type MaterialName = Pick<MaterialCard, 'id' | 'materialNumber' | 'materialName'>;

/** Old lines may name the material by its number. */
export async function updateMaterialReferencesForRename(
  client: SqlServerClient,
  { id, materialName }: MaterialName,
  before: MaterialName | null,
): Promise<void> {
  if (!id || !materialName) return;
  await renameReferences(client, materialReferences, {
    id,
    from: before?.materialName ?? '',
    to: materialName,
    knownAs: [before?.materialName ?? '', before?.materialNumber ?? ''].filter(Boolean),
  });
}

export async function assertMaterialCanBeDeleted(
  client: SqlServerClient,
  { id, materialNumber, materialName }: MaterialName,
): Promise<void> {
  const use = await findUse(client, materialReferences, { id, texts: [materialName, materialNumber] });
  if (use) throw new Error(`المادة مستخدمة في ${use}، لذلك لا يمكن حذفها.`);
}
