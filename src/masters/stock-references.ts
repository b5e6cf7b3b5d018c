/** Where stock documents name warehouses (in their headers) and materials (in their lines). */
import type { MaterialCard, WarehouseCard } from '../contract/records.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { DOCUMENT_TYPES, documentKinds, isStockDocument } from '../shared/documents/document-kinds.ts';
import { findReference, renameReferences, type StoredReference } from './references.ts';

interface WarehouseReference extends StoredReference {
  /** What the refusal calls the documents. */
  label: string;
}

const inHeader = (table: string, label: string, side = ''): WarehouseReference => ({
  table,
  id: `${side}warehouse_id`,
  text: `${side}warehouse_name`,
  label,
});

/** The first one that has a document is the one that the user is told of. */
const warehouseReferences: readonly WarehouseReference[] = [
  inHeader('purchase_invoices', 'فواتير الشراء'),
  inHeader('sales_invoices', 'فواتير البيع'),
  inHeader('return_purchase_invoices', 'مرتجعات الشراء'),
  inHeader('return_sales_invoices', 'مرتجعات البيع'),
  inHeader('beginning_inventory_entries', 'بضاعة أول المدة'),
  inHeader('manufacturing_operations', 'عمليات التصنيع'),
  inHeader('transfer_operations', 'عمليات المناقلة', 'from_'),
  inHeader('transfer_operations', 'عمليات المناقلة', 'to_'),
];

export interface MaterialReference extends StoredReference {
  unit: string;
}

const inLines = (table: string, side = ''): MaterialReference => ({
  table,
  id: `${side}material_id`,
  text: `${side}item_name`,
  unit: `${side}unit_name`,
});

/** Lines that move stock: a material in one of them can't be deleted. */
const materialMovements: readonly MaterialReference[] = DOCUMENT_TYPES.filter(isStockDocument).map((kind) =>
  inLines(documentKinds[kind].lines),
);

export const materialReferences: readonly MaterialReference[] = [
  ...materialMovements,
  inLines('manufacturing_boms', 'output_'),
  inLines('manufacturing_bom_lines'),
  inLines('manufacturing_bom_outputs'),
];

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

export const WAREHOUSE_IN_USE = 'WAREHOUSE_IN_USE';

export interface WarehouseInUseError extends Error {
  code: typeof WAREHOUSE_IN_USE;
  referenceLabel: string;
}

export async function assertWarehouseCanBeDeleted(
  client: SqlServerClient,
  { id, warehouseName }: Pick<WarehouseCard, 'id' | 'warehouseName'>,
): Promise<void> {
  const reference = await findReference(client, warehouseReferences, { id, texts: [warehouseName] });
  if (!reference) return;
  throw Object.assign(new Error('Cannot delete a warehouse that has inventory movements'), {
    code: WAREHOUSE_IN_USE,
    referenceLabel: reference.label,
  } satisfies Omit<WarehouseInUseError, keyof Error>);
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
  const texts = [materialName, materialNumber];
  if (await findReference(client, materialMovements, { id, texts })) {
    throw new Error('Cannot delete a material that has inventory movements');
  }
}
