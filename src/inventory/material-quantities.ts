/** What a warehouse holds of some materials: for whoever picks one, and for whoever is about to sell it. */
import { readProvenParts } from '../data/proven-parts.ts';
import type { MaterialQuantitiesRequest, MaterialQuantity } from '../contract/stock-reports.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { findWarehouse } from '../masters/resolve-references.ts';
import { listed } from '../schema/engine/json-rows.ts';
import { isDocumentKind, namesOf } from '../shared/documents/document-kinds.ts';
import { storedNumber, wholeNumber } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';
import { readMovementsFromDocuments } from './costing.ts';
import { roundNumber } from './stock-events.ts';

/** Of one material in one warehouse, or taken out of it. */
interface Moved {
  materialId: unknown;
  quantity: number;
}

interface Asked {
  materialIds: readonly number[];
  /** 0: all. */
  warehouseId: number;
  except: { movements: readonly string[]; documentId: number };
}

/** What stands there now, and what the document that is left out has changed. */
const STORED = `SELECT material_id, quantity FROM dbo.inventory_cost_balances
WHERE material_id IN ${listed('$1')} AND ($2 = 0 OR warehouse_id = $2);
SELECT material_id, -quantity_delta AS quantity FROM dbo.inventory_cost_movements
WHERE source_type IN ${listed('$3', 'NVARCHAR(40)')} AND source_id = $4 AND ($2 = 0 OR warehouse_id = $2);`;

async function readStored(
  client: SqlServerClient,
  { materialIds, warehouseId, except }: Asked,
): Promise<Moved[]> {
  const { recordsets } = await client.query(STORED, [
    JSON.stringify(materialIds),
    warehouseId,
    JSON.stringify(except.movements),
    except.documentId,
  ]);
  return recordsets
    .flat()
    .map((row) => ({ materialId: row.material_id, quantity: storedNumber(row.quantity) }));
}

async function readFromDocuments(
  client: SqlServerClient,
  { materialIds, warehouseId, except }: Asked,
): Promise<Moved[]> {
  const events = await readMovementsFromDocuments(client, materialIds);
  return events
    .filter((event) => !warehouseId || Number(event.warehouseId) === warehouseId)
    .filter(
      ({ sourceType, sourceId }) =>
        !(except.movements.includes(sourceType) && Number(sourceId) === except.documentId),
    )
    .map(({ materialId, direction, baseQuantity }) => ({
      materialId,
      quantity: direction === 'in' ? baseQuantity : -baseQuantity,
    }));
}

/** Without a warehouse of that name there is no answer: a zero would say that it is empty. */
async function findWarehouseId(client: SqlServerClient, warehouseName: string): Promise<number> {
  const name = cleanText(warehouseName);
  if (!name) return 0;
  const warehouse = await findWarehouse(client, name);
  if (!warehouse) throw new Error(`لا توجد بطاقة للمستودع ${name}`);
  return Number(warehouse.id);
}

/** In base units, each of the materials once. Stored balances may be behind the documents until they are proven. */
export async function readMaterialQuantities(
  client: SqlServerClient,
  { materialIds, warehouseName, except = '' }: MaterialQuantitiesRequest,
): Promise<MaterialQuantity[]> {
  const [kind = '', documentId] = except.split(':');
  const asked: Asked = {
    materialIds,
    warehouseId: await findWarehouseId(client, warehouseName),
    except: {
      movements: (isDocumentKind(kind) && namesOf(kind).movements) || [],
      documentId: wholeNumber(documentId),
    },
  };
  const isProven = (await readProvenParts(client)).has('costing');
  const quantities = new Map(materialIds.map((id) => [id, 0]));
  for (const { materialId, quantity } of await (isProven ? readStored : readFromDocuments)(client, asked)) {
    const id = Number(materialId);
    const sum = quantities.get(id);
    if (sum !== undefined) quantities.set(id, roundNumber(sum + quantity));
  }
  return [...quantities].map(([materialId, quantity]) => ({ materialId, quantity }));
}
