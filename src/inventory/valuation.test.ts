/*
 * Checks the stock valuations of a test company against figures worked out in a second way from
 * the same stored movements. A made-up history is replayed once and written before the first test,
 * and the tests after that just read it, so they share one company and can run in any order. The
 * valuation by policy is compared with a replay of the movements, the plain valuation with sums
 * that SQL makes of their deltas. The remaining checks cover the filters and how loosely a name
 * may be written.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { withActiveCompanyClient } from '../data/clients.ts';
import { createRandom } from '../shared/testing/random.ts';
import { INVENTORY_VALUATION_POLICIES } from '../shared/stock/valuation-policies.ts';
import { replayMovingWeightedAverage } from './moving-average.ts';
import { replayInventoryValuationPolicy } from './policy-valuation.ts';
import type { StockCostEvent } from './stock-events.ts';
import { writeRows } from '../schema/engine/differing-rows.ts';
import { compareReplay } from './stored-costs.ts';
import { makeStockEvent } from './testing/stock-event.ts';
import { getInventoryValuation } from './valuation.ts';
import { getInventoryValuationByPolicy, type PolicyValuationOptions } from './valuation-by-policy.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await store(makeHistory());
});
afterAll(() => company.close());

/** As the costing stores it. */
function store(events: readonly StockCostEvent[]): Promise<void> {
  // The replay is compared with an empty store, so the writings have to bring in the whole
  // history.
  const nothing = { openings: [], movements: [], balances: [] };
  const { writings } = compareReplay(replayMovingWeightedAverage(events), 'USD', nothing, new Map());
  return withActiveCompanyClient((client) => writeRows(client, writings));
}

/**
 * The two spaces in the last name are meant: a later test looks this warehouse up with one space
 * and small letters.
 */
const warehouses = ['الرئيسي', 'المعرض', 'Depot  A'];

/** Of five materials: the first often falls below zero, the fourth has no card, and the fifth was never bought. */
function makeHistory(): StockCostEvent[] {
  const random = createRandom(12);
  // Turns an index into the three warehouse fields of an event: index 0 becomes id 1 with the key
  // id:1.
  const place = (warehouse: number) => ({
    warehouseId: warehouse + 1,
    warehouseKey: `id:${warehouse + 1}`,
    warehouseName: warehouses[warehouse],
  });
  const history = random
    .list(600, (index) => index + 1)
    .flatMap((id) => {
      // The upper bound is left out: this draws 1 to 4, which leaves material 5 to the single sale
      // added at the end.
      const material = random.whole(1, 5);
      const own = {
        materialId: material === 4 ? null : material,
        materialKey: material === 4 ? 'name:ملح' : `id:${material}`,
        itemName: `مادة ${material}`,
        baseUnitName: 'كغ',
        postingDate: `2026-0${id < 20 ? 1 : random.whole(2, 7)}-1${random.whole(0, 10)}`,
        ...place(random.whole(0, 3)),
      };
      const quantity = random.pick([1, 2, 2.5, 5]);
      // The first 19 events are all receipts in January. Later ones fall on the 10th to 19th of
      // February to June and may go either way.
      const isIn = id < 20 || random.chance(material === 1 ? 0.4 : 0.5);
      // Materials 2 to 4 start with receipts of 400, far above the 5 that a later event takes out
      // at most. Material 1 gets no such cushion: its receipts are 3 to 15.
      const size = id < 20 && material > 1 ? 400 : quantity * 3;
      if (isIn) {
        const type = random.pick([
          'purchase',
          'purchase',
          'opening',
          'manufacturing_output',
          'sales_return',
        ] as const);
        // A cost of 0 is among the choices, so some receipts add quantity without adding value.
        return makeStockEvent(type, id, size, { ...own, cost: random.pick([0, 3, 7, 11.35]) });
      }
      const type = random.pick([
        'sale',
        'sale',
        'sale',
        'purchase_return',
        'manufacturing_input',
        'transfer_out',
      ] as const);
      if (type !== 'transfer_out') return makeStockEvent(type, id, quantity, own);
      // Both halves of a transfer carry the same group key and the same id, which ties the receipt
      // to its issue.
      const moved = { ...own, transferGroupKey: `transfer:${id}` };
      // Drawn without regard to the warehouse it leaves, so a transfer may also end where it
      // began.
      const to = place(random.whole(0, 3));
      return [
        makeStockEvent('transfer_out', id, quantity, moved),
        makeStockEvent('transfer_in', id, quantity, { ...moved, ...to }),
      ];
    });
  // The highest number but the earliest date: 5 January lies before every other event, so numbers
  // and dates disagree on the order.
  const unbought = { ...place(0), materialId: 5, materialKey: 'id:5', itemName: 'مادة 5' };
  const sold = { ...unbought, postingDate: '2026-01-05', fallbackUnitCostBase: 4 };
  return [...history, makeStockEvent('sale', 601, 5, sold)];
}

const value = (options: PolicyValuationOptions) =>
  withActiveCompanyClient((client) => getInventoryValuationByPolicy(client, options));
const readMovements = (toDate: string) =>
  company.query('SELECT * FROM inventory_cost_movements WHERE posting_date <= $1', [toDate]);

/**
 * January holds the opening receipts and the one sale of material 5, 15 March cuts through the
 * days on which events fall, and the end of the year comes after all of them.
 */
const days = ['2026-01-31', '2026-03-15', '2026-12-31'];

test.each([...INVENTORY_VALUATION_POLICIES].flatMap((policy) => days.map((day) => [policy, day])))(
  'stock under the policy %s on %s is what a replay of every movement makes of it',
  async (inventoryPricingPolicy, toDate) => {
    const { balances } = replayInventoryValuationPolicy(await readMovements(toDate), inventoryPricingPolicy);
    // Brings both sides to the same form: values to four decimals, rows in one order. Adding 0
    // turns a negative zero into a plain one, which toEqual would tell apart: -0.00001 rounds to
    // -0.
    const figures = (rows: typeof balances) =>
      rows
        .map((row) => [row.warehouseName, row.itemName, row.quantity, Math.round(row.value * 1e4) / 1e4 + 0])
        .sort((left, right) => String(left).localeCompare(String(right)));
    const { rows } = await value({ toDate, inventoryPricingPolicy });
    expect(figures(rows)).toEqual(figures(balances));
  },
);

test('the stock of a day, with what it carries', async () => {
  const read = (filters?: object) =>
    withActiveCompanyClient((client) => getInventoryValuation(client, filters));
  // The null stands for no day at all and has to give the same as the last possible day.
  for (const toDate of [...days, null]) {
    const sums = await company.query(
      `SELECT warehouse_key, material_key, CAST(SUM(quantity_delta) AS FLOAT) AS quantity,
         CAST(SUM(value_delta_base) AS FLOAT) AS value, MAX(posting_date) AS day
       FROM inventory_cost_movements WHERE posting_date <= $1 GROUP BY warehouse_key, material_key, item_name, warehouse_name
       HAVING SUM(quantity_delta) <> 0 OR SUM(value_delta_base) <> 0 ORDER BY item_name, warehouse_name`,
      [toDate ?? '9999-12-31'],
    );
    const valuation = await read({ toDate });
    expect(valuation).toMatchObject({ toDate, baseCurrencyName: 'USD', movements: [] });
    // The order is compared too, so the query above sorts by the same two names as the valuation.
    expect(
      valuation.rows.map((row) => [
        row.warehouseKey,
        row.materialKey,
        row.quantity,
        row.inventoryValueBase,
        row.asOfDate,
      ]),
    ).toEqual(sums.map((row) => [row.warehouse_key, row.material_key, row.quantity, row.value, row.day]));
    expect(valuation.totalInventoryValue).toBeCloseTo(
      sums.reduce((sum, row) => sum + Number(row.value), 0),
      3,
    );
  }
  // The material comes as text here, as a filter may hold it, and still has to narrow both rows
  // and movements.
  const ofOne = await read({ materialId: '2', toDate: '2026-03-15', includeMovements: true });
  expect(new Set([...ofOne.rows, ...ofOne.movements].map((row) => row.materialKey))).toEqual(
    new Set(['id:2']),
  );
  // What the last movement left behind must equal the balance shown for its warehouse on that day.
  expect(ofOne.movements.at(-1)?.balanceQuantity).toBe(
    ofOne.rows.find((row) => row.warehouseKey === ofOne.movements.at(-1)?.warehouseKey)?.quantity,
  );
  const inShop = await read({ warehouseName: ' المعرض' });
  expect(new Set(inShop.rows.map((row) => row.warehouseName))).toEqual(new Set(['المعرض']));
  // Without rows the currency has to come from the first movement.
  expect(await read({ movementsOnly: true, includeMovements: true })).toMatchObject({
    rows: [],
    baseCurrencyName: 'USD',
    movements: { length: (await readMovements('9999-12-31')).length },
  });
});

test('one warehouse is found however its name is written', async () => {
  // The policy is answered in its own spelling and the warehouse name as asked but trimmed, while
  // the rows keep the stored name.
  const inDepot = await value({ warehouseName: ' depot a ', inventoryPricingPolicy: 'FIFO' });
  expect(inDepot).toMatchObject({ inventoryPricingPolicy: 'fifo', warehouseName: 'depot a', toDate: null });
  expect(new Set(inDepot.rows.map((row) => row.warehouseName))).toEqual(new Set(['Depot  A']));
  // A currency in which nothing is stored gives an empty valuation worth 0, not an error.
  expect(await value({ baseCurrencyName: 'EUR' })).toMatchObject({ rows: [], totalInventoryValue: 0 });
});
