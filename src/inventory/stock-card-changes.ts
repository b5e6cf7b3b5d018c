/**
 * Cards of materials change what their movements are called and how units are converted. Their save costs the one material
 * again, so that nobody has to look at all of them afterwards. Cards of warehouses change names alone, which their save writes
 * into the movements too.
 */
import { carryTableVersions, holdTableVersions } from '../data/proven-parts.ts';
import type { MutationContext } from '../data/saving/mutation-context.ts';
import { saveSlots } from '../data/saving/slots.ts';
import type { SqlRow, SqlServerClient } from '../data/server/client.ts';
import { getActiveDatabaseName, getBaseCurrencyName } from '../data/session.ts';
import { wholeNumber } from '../shared/numbers.ts';
import { readUnitFactors } from '../shared/stock/units.ts';
import { rebuildInventoryCosting } from './costing.ts';
import { findShortage, refreshManufacturingCostsFromInventory, refuseShortage } from './stock-check.ts';
import { loadMaterials, readUnlinkedNames } from './stock-documents.ts';

/** As costing reads it; none for a new card. */
const befores = new WeakMap<MutationContext, SqlRow | undefined>();

const readCard = async (
  client: SqlServerClient,
  { documentKey }: MutationContext,
): Promise<SqlRow | undefined> => (await loadMaterials(client, [wholeNumber(documentKey)]))[0];

async function begin(client: SqlServerClient, context: MutationContext): Promise<void> {
  await holdTableVersions(client);
  befores.set(context, await readCard(client, context));
}

async function end(client: SqlServerClient, context: MutationContext): Promise<void> {
  const before = befores.get(context);
  const after = before && (await readCard(client, context));
  if (after && JSON.stringify(before) !== JSON.stringify(after)) await costAgain(client, before, after);
  // Lines of older files that only name their material may mean another one now. A look has to find out.
  if (!(await readUnlinkedNames(client)).size) await carryTableVersions(client);
}

const factorsOf = (card: SqlRow): string => [...readUnitFactors(card)].join();

/**
 * Other factors count the documents anew, and may no more than these leave less than nothing. What was short may stay so, as
 * may what is made with the material: of that there is as much as before.
 */
async function costAgain(client: SqlServerClient, before: SqlRow, after: SqlRow): Promise<void> {
  const material = { scoped: true, affectedMaterialIds: [Number(after.id)] };
  const isChecked = factorsOf(before) !== factorsOf(after) && !(await findShortage(client, material));
  const { changedOperationIds: operationIds } = await rebuildInventoryCosting(client, {
    baseCurrencyName: getBaseCurrencyName(),
    materialIds: material.affectedMaterialIds,
  });
  if (isChecked) refuseShortage('حفظ المادة', await findShortage(client, material));
  if (operationIds.length) {
    await refreshManufacturingCostsFromInventory(client, getActiveDatabaseName(), { operationIds });
  }
}

/** Movements of older files that only name their warehouse may lie in another one now. */
async function endWarehouse(client: SqlServerClient): Promise<void> {
  const { rows } = await client.query(
    'SELECT TOP (1) 1 AS found FROM dbo.inventory_cost_balances WHERE warehouse_id IS NULL',
  );
  if (!rows.length) await carryTableVersions(client);
}

/** For the start of the program. */
export function followStockCards(): void {
  saveSlots.cards['material-card'] = { begin, end };
  // The name of a group stands on its materials, and costs nothing.
  saveSlots.cards['material-group'] = {
    begin: holdTableVersions,
    end: (client) => carryTableVersions(client),
  };
  saveSlots.cards['warehouse-card'] = { begin: holdTableVersions, end: endWarehouse };
}
