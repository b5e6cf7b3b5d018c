/** Saves, changes and deletes documents as the program does, on any day and in any order. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { withActiveCompanyClient } from '../../data/clients.ts';
import { deleteSqlServerDocument } from '../../data/saving/save-path.ts';
import { rebuildInventoryCosting } from '../../inventory/costing.ts';
import { NEGATIVE_STOCK } from '../../inventory/stock-check.ts';
import { createRandom, type Random } from '../../shared/testing/random.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../testing/invoices.ts';
import { moved, opened, saveOpening, saveTransfer } from '../testing/stock-documents.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  await rebuild();
});
afterAll(() => company.close());

const rebuild = () =>
  withActiveCompanyClient((client) => rebuildInventoryCosting(client, { baseCurrencyName: 'USD' }));

const readCosts = () =>
  Promise.all([
    company.query(`SELECT movement_key, posting_date, warehouse_key, quantity_delta, value_delta_base, balance_quantity,
      balance_value_base, cost_source FROM inventory_cost_movements ORDER BY movement_key`),
    company.query(`SELECT material_id, warehouse_key, quantity, inventory_value_base FROM inventory_cost_balances
      ORDER BY material_id, warehouse_key`),
  ]);

const items = ['شاي', 'سكر'];
const places = ['الرئيسي', 'المعرض'];
const kinds = [
  'beginning-inventory',
  'beginning-inventory',
  'transfer-operation',
  'transfer-operation',
  'sales-invoice',
] as const;
type Kind = (typeof kinds)[number];

interface Stored {
  kind: Kind;
  id: number;
  /** What it adds to the firm's stock of each material. */
  adds: number[];
}

async function save(random: Random, kind: Kind, id?: number): Promise<Stored> {
  const day = `2026-03-${String(random.whole(1, 13)).padStart(2, '0')}`;
  const [from, to] = random.chance(0.5) ? places : places.toReversed();
  const rows = random.list(random.whole(1, 4), () => ({
    item: random.pick(items),
    quantity: random.pick([1, 5, 10]),
  }));
  const sum = (sign: number) =>
    items.map((item) => sign * rows.reduce((all, row) => all + (row.item === item ? row.quantity : 0), 0));
  if (kind === 'transfer-operation') {
    const saved = await saveTransfer({
      ...{ id, operationDate: day, fromWarehouseName: from, toWarehouseName: to },
      rows: rows.map(({ item, quantity }) => moved(item, quantity)),
    });
    return { kind, id: saved.id, adds: [0, 0] };
  }
  if (kind === 'sales-invoice') {
    const sold = rows.map(({ item, quantity }) => line(item, quantity, 9));
    const saved = await saveInvoiceOf(kind, { id, invoiceDate: day, warehouseName: from, rows: sold });
    return { kind, id: saved.id, adds: sum(-1) };
  }
  const saved = await saveOpening({
    ...{ id, entryDate: day, warehouseName: from },
    rows: rows.map(({ item, quantity }) => opened(item, quantity, random.whole(1, 900) / 7)),
  });
  return { kind, id: saved.id, adds: sum(1) };
}

test('whatever is moved, nothing appears or is lost, and the kept costs are those of a full replay', async () => {
  const random = createRandom(24);
  const stored: Stored[] = [];
  let refused = 0;
  for (let change = 0; change < 50; change += 1) {
    const former = stored.length > 6 && random.chance(0.4) ? random.pick(stored) : undefined;
    const kind = former?.kind ?? random.pick(kinds);
    const forget = () => former && stored.splice(stored.indexOf(former), 1);
    try {
      if (former && random.chance(0.4)) {
        await deleteSqlServerDocument(kind, former.id);
        forget();
      } else {
        const saved = await save(random, kind, former?.id);
        forget();
        stored.push(saved);
      }
    } catch (error) {
      if ((error as { code?: unknown }).code !== NEGATIVE_STOCK) throw error;
      refused += 1;
    }
  }
  expect(refused).toBeGreaterThan(2);
  expect(new Set(stored.map(({ kind }) => kind)).size).toBe(3);

  const held = await company.query(
    'SELECT SUM(quantity) AS quantity FROM inventory_cost_balances GROUP BY material_id ORDER BY material_id',
  );
  const added = items.map((_, item) => stored.reduce((sum, { adds }) => sum + adds[item]!, 0));
  expect(held.map(({ quantity }) => quantity)).toEqual(added);
  const kept = await readCosts();
  await company.query('DELETE FROM inventory_cost_movements; DELETE FROM inventory_cost_balances');
  await rebuild();
  expect(kept).toEqual(await readCosts());
});
