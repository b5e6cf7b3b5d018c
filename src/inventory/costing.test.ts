import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { holdTableVersions } from '../data/proven-parts.ts';
import { inTransaction, withActiveCompanyClient } from '../data/clients.ts';
import { saveSlots } from '../data/saving/slots.ts';
import type { DocumentKind } from '../shared/documents/document-kinds.ts';
import { createRandom, type Random } from '../shared/testing/random.ts';
import { rebuildInventoryCosting } from './costing.ts';
import { NEGATIVE_STOCK, startStockChecks } from './stock-check.ts';
import {
  deleteStockDocument,
  registerStockServices,
  saveStockDocument,
  type StockDocument,
  type Values,
} from './testing/stock-services.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await company.query(`INSERT INTO warehouses (warehouse_number, warehouse_name) VALUES (N'1', N'الرئيسي'), (N'2', N'الفرعي');
    INSERT INTO materials (material_number, material_name, unit_name, unit2_name, unit2_factor)
    VALUES (N'1', N'قمح', N'كغ', N'كيس', N'2'), (N'2', N'طحين', N'كغ', N'كيس', N'2'), (N'3', N'خبز', N'ربطة', N'', N''), (N'4', N'ملح', N'', N'', N''),
      (N'5', N'بهار', N'', N'', N'')`);
  registerStockServices();
  startStockChecks();
});
afterAll(async () => {
  saveSlots.stock = null;
  await company.close();
});

const rebuild = () =>
  withActiveCompanyClient((client) => rebuildInventoryCosting(client, { baseCurrencyName: 'USD' }));

const readProven = () =>
  withActiveCompanyClient((client) =>
    inTransaction(client, async () => [...(await holdTableVersions(client))]),
  );

/** All that costing writes, with every digit. */
async function readCosts(): Promise<unknown[]> {
  const amounts = (...names: string[]) =>
    names.map((name) => `CAST(${name} AS NVARCHAR(40)) AS ${name}`).join(', ');
  const movements =
    await company.query(`SELECT movement_key, sequence_key, source_id, posting_date, material_key,
    warehouse_key, cost_source, ${amounts('quantity_delta', 'unit_cost_base', 'value_delta_base')},
    ${amounts('balance_quantity', 'balance_value_base', 'average_cost_base')}
    FROM inventory_cost_movements ORDER BY movement_key`);
  const balances = await company.query(`SELECT material_key, warehouse_key, as_of_date,
    ${amounts('quantity', 'inventory_value_base', 'average_cost_base')}
    FROM inventory_cost_balances ORDER BY material_key, warehouse_key`);
  const sales =
    await company.query(`SELECT id, ${amounts('unit_cost', 'purchase_value', 'net_profit', 'profit_margin')}
    FROM sales_invoice_lines ORDER BY id`);
  return [...movements, ...balances, ...sales];
}

// ── random documents ─────────────────────────────────────────────────────────────────────────────────────────

interface Saved {
  kind: DocumentKind;
  id: number;
  day: string;
  lines: { id: number; material_id: number; quantity: number }[];
}

function makeDocument(random: Random, kind: DocumentKind, saved: readonly Saved[]): StockDocument | null {
  const day = `2026-03-${String(random.whole(1, 13)).padStart(2, '0')}`;
  const inWarehouse = { warehouse_id: random.whole(1, 3) };
  const few = random.whole(1, 4);
  const amount = (to: number) => Number(random.between(1, to).toFixed(random.pick([0, 2, 6])));
  /** Round ones often empty a warehouse to the last piece. */
  const quantity = () => (random.chance(0.9) ? random.pick([5, 10]) : amount(20));
  const line = (moves = quantity()) => ({
    material_id: random.whole(1, 4),
    item_name: 'x',
    unit_name: random.pick(['كغ', 'كغ', 'كيس']),
    quantity: moves,
  });
  const moved = (moves = quantity()) => ({ ...line(moves), stock_quantity: moves });
  switch (kind) {
    case 'purchase-invoice':
    case 'beginning-inventory': {
      const [date, price] = kind === 'purchase-invoice' ? ['invoice_date', 'price'] : ['entry_date', 'cost'];
      const named: Values = kind === 'beginning-inventory' ? { warehouse_name: 'س' } : {};
      return {
        header: {
          [date]: day,
          ...inWarehouse,
          ...named,
          exchange_rate: random.pick([1, 1, 0.3333333333]),
          affects_average_cost: random.pick([1, 1, 0]),
        },
        lines: random.list(few, () => ({ ...moved(4 * quantity()), [price]: amount(90_000_000) })),
      };
    }
    case 'sales-invoice':
      return {
        header: { invoice_date: day, ...inWarehouse },
        lines: random.list(few, () => {
          const made = moved();
          return { ...made, price: 10, line_total: made.quantity * 10 };
        }),
      };
    case 'return-purchase-invoice':
    case 'return-sales-invoice': {
      const source = kind === 'return-sales-invoice' ? 'sales-invoice' : 'purchase-invoice';
      const returned = random.pick(saved.filter((other) => other.kind === source && other.day <= day));
      if (!returned) return null;
      const of = random.pick(returned.lines);
      return {
        header: { invoice_date: day, ...inWarehouse, source_invoice_id: returned.id },
        lines: [{ ...moved(of.quantity / 2), material_id: of.material_id, source_line_id: of.id, price: 3 }],
      };
    }
    case 'transfer-operation':
      return {
        header: {
          operation_date: day,
          from_warehouse_id: 1,
          from_warehouse_name: 'الرئيسي',
          to_warehouse_id: 2,
          to_warehouse_name: 'الفرعي',
        },
        lines: random.list(few, () => line()),
      };
    default:
      return {
        header: { operation_date: day, input_warehouse_id: 1, output_warehouse_id: random.whole(1, 3) },
        lines: [
          { ...line(), line_type: 'input' },
          { ...line(), line_type: 'output', allocation_percent: 70 },
          { ...line(), line_type: 'output', allocation_percent: 30 },
        ],
      };
  }
}

const kinds: DocumentKind[] = [
  'purchase-invoice',
  'purchase-invoice',
  'beginning-inventory',
  'sales-invoice',
  'sales-invoice',
  'return-purchase-invoice',
  'return-sales-invoice',
  'transfer-operation',
  'manufacturing-operation',
];

/** Saves, changes and deletes documents on any day, in any order; many are refused, and must leave nothing behind. */
async function makeHistory(random: Random, changes: number): Promise<{ done: number; refused: number }> {
  const saved: Saved[] = [];
  let refused = 0;
  for (let change = 0; change < changes; change += 1) {
    const former = saved.length > 8 && random.chance(0.45) ? random.pick(saved) : undefined;
    const kind = former?.kind ?? random.pick(kinds);
    try {
      if (former && random.chance(0.5)) {
        await deleteStockDocument(kind, former.id);
        saved.splice(saved.indexOf(former), 1);
        continue;
      }
      const document = makeDocument(random, kind, saved);
      if (!document) continue;
      const answer = await saveStockDocument(kind, { ...document, ...(former && { id: former.id }) });
      if (former) saved.splice(saved.indexOf(former), 1);
      const lineIds = answer.lineIds as number[];
      const date = Object.entries(document.header).find(([name]) => name.endsWith('_date'))?.[1];
      saved.push({
        kind,
        id: Number(answer.id),
        day: String(date),
        lines: document.lines.map((made, index) => ({
          id: lineIds[index]!,
          material_id: Number(made.material_id),
          quantity: Number(made.quantity),
        })),
      });
    } catch (error) {
      const { code, number } = error as { code?: string; number?: number };
      // Returns keep their invoices.
      if (code !== NEGATIVE_STOCK && number !== 547) throw error;
      refused += 1;
    }
  }
  return { done: changes - refused, refused };
}

const expectFullReplay = async () => {
  const kept = await readCosts();
  await company.query('DELETE FROM inventory_cost_movements; DELETE FROM inventory_cost_balances');
  await rebuild();
  expect(kept).toEqual(await readCosts());
};

describe('costs that saves have kept up', () => {
  test.each([1, 2])('equal a full replay (history %i)', async (seed) => {
    await rebuild();
    await makeHistory(createRandom(seed), 60);
    // Otherwise each save would have replayed everything, and proved nothing.
    expect(await readProven()).toEqual(['costing']);
    await expectFullReplay();
  });

  test('equal it where a later purchase has no cost but that of goods long sold', async () => {
    await rebuild();
    const buy = (day: number, price: number, affects_average_cost = 1) =>
      saveStockDocument('purchase-invoice', {
        header: { invoice_date: `2026-04-0${day}`, warehouse_id: 1, affects_average_cost },
        lines: [{ material_id: 4, item_name: 'ملح', quantity: 10, stock_quantity: 10, price }],
      });
    await buy(1, 4);
    await saveStockDocument('sales-invoice', {
      header: { invoice_date: '2026-04-02', warehouse_id: 1 },
      lines: [{ material_id: 4, item_name: 'ملح', quantity: 10, stock_quantity: 10, price: 9 }],
    });
    await buy(4, 99, 0);
    await buy(3, 0);
    expect(
      await company.query(`SELECT unit_cost_base, cost_source FROM inventory_cost_movements
        WHERE material_id = 4 ORDER BY sequence_key`),
    ).toMatchObject([
      { unit_cost_base: 4 },
      { unit_cost_base: 4 },
      { unit_cost_base: 0 },
      { unit_cost_base: 4 },
    ]);
    await expectFullReplay();
  });
});

describe('a run over the whole company', () => {
  beforeAll(() =>
    company.query(`INSERT INTO purchase_invoices (invoice_number, currency_name, payment_type, invoice_date, warehouse_name)
      VALUES (N'قديمة', N'USD', N'نقدي', '2020-01-01', N'حلب');
      INSERT INTO purchase_invoice_lines (invoice_id, line_no, item_name, unit_name, quantity, stock_quantity, price)
      SELECT id, 1, N' ملح', N'', 3, 3, 2 FROM purchase_invoices WHERE invoice_number = N'قديمة' UNION ALL
      SELECT id, 2, N'فلفل', N'غ', 5, 5, 1 FROM purchase_invoices WHERE invoice_number = N'قديمة'`),
  );
  const readOld = () =>
    company.query(`SELECT material_key, warehouse_key, quantity FROM inventory_cost_balances
      WHERE warehouse_key = N'name:حلب' ORDER BY quantity`);

  test('finds materials that old lines only name, and keeps apart what no card knows', async () => {
    const before = await rebuild();
    expect(before).toMatchObject({ scoped: false, affectedMaterialIds: [] });
    expect(await readOld()).toEqual([
      { material_key: 'id:4', warehouse_key: 'name:حلب', quantity: 3 },
      { material_key: 'name:فلفل::unit:غ', warehouse_key: 'name:حلب', quantity: 5 },
    ]);
    await company.query('UPDATE inventory_cost_movements SET unit_cost_base = 7 WHERE material_id = 4');
    expect(
      await withActiveCompanyClient((client) => rebuildInventoryCosting(client, { materialIds: ['4', 4] })),
    ).toMatchObject({ scoped: true, affectedMaterialIds: [4] });
    expect(await rebuild()).toEqual(before);
  });

  test('is not needed for a movement without a card, though a new card may bear its name now', async () => {
    await company.query("INSERT INTO materials (material_number, material_name) VALUES (N'6', N'فلفل')");
    const options = { materialIds: [1], materialKeys: ['id:2', 'name:فلفل::unit:غ'] };
    const asked = await withActiveCompanyClient((client) => rebuildInventoryCosting(client, options));
    expect(asked.scoped).toBe(true);
    const costs = await readCosts();
    expect((await readOld()).map(({ material_key }) => material_key)).toEqual(['id:4', 'id:6']);
    await rebuild();
    expect(await readCosts()).toEqual(costs);
    await company.query("DELETE FROM materials WHERE material_number = N'6'");
  });

  test('costs a product of something that no card knows, also when only the product is asked for', async () => {
    await company.query(`INSERT INTO manufacturing_operations (operation_number, operation_date, warehouse_name)
      VALUES (N'قديمة', '2020-01-02', N'حلب');
      INSERT INTO manufacturing_operation_materials (operation_id, line_type, line_no, item_name, material_id, unit_name, quantity)
      SELECT id, N'input', 1, N'فلفل', NULL, N'غ', 5 FROM manufacturing_operations WHERE operation_number = N'قديمة' UNION ALL
      SELECT id, N'output', 1, N'بهار', 5, N'', 1 FROM manufacturing_operations WHERE operation_number = N'قديمة'`);
    const readProduct = () =>
      company.query('SELECT unit_cost_base FROM inventory_cost_movements WHERE material_id = 5');
    const asked = await withActiveCompanyClient((client) =>
      rebuildInventoryCosting(client, { materialIds: [5] }),
    );
    expect(asked.scoped).toBe(true);
    expect(await readProduct()).toEqual([{ unit_cost_base: 5 * 1 }]);
    const costs = await readCosts();
    await rebuild();
    expect(await readCosts()).toEqual(costs);
    await company.query("DELETE FROM manufacturing_operations WHERE operation_number = N'قديمة'");
  });

  test.each([
    ['movements', 'average_cost_base = average_cost_base + 0.0001'],
    ['movements', 'entered_quantity = entered_quantity + 1'],
    ['movements', 'original_source_line_id = 77'],
    ['movements', 'item_name = NULL'],
    ['balances', 'quantity = quantity + 1'],
  ])('puts right what another program has changed in one of the %s: %s', async (rows, change) => {
    const readAll = async () => [
      await readCosts(),
      await company.query(`SELECT movement_key, item_name, entered_quantity, original_source_line_id
        FROM inventory_cost_movements ORDER BY movement_key`),
    ];
    await rebuild();
    const before = await readAll();
    const table = `inventory_cost_${rows}`;
    await company.query(
      `UPDATE ${table} SET ${change} WHERE material_id = (SELECT MIN(material_id) FROM ${table})`,
    );
    expect(await readAll()).not.toEqual(before);
    await rebuild();
    expect(await readAll()).toEqual(before);
  });

  test('forgets what has no documents any more', async () => {
    await company.query("DELETE FROM purchase_invoices WHERE invoice_number = N'قديمة'");
    await rebuild();
    expect(await readOld()).toEqual([]);
  });
});

test('the same few pieces are made, moved, sold, taken back and sold again on one day', async () => {
  await company.query(
    `INSERT INTO materials (material_number, material_name) VALUES (N'7', N'خشب'), (N'8', N'كرسي')`,
  );
  const made = await company.query(
    "SELECT id FROM materials WHERE material_number IN (N'7', N'8') ORDER BY id",
  );
  const [wood, chair] = made.map(({ id }) => Number(id)) as [number, number];
  await rebuild();
  const random = createRandom(3);
  const day = '2026-05-02';
  const of = (material_id: number, quantity: number): Values => ({
    ...{ material_id, item_name: 'x', unit_name: '', quantity },
  });
  const invoice = (material: number, quantity: number, line: Values = {}, header: Values = {}) => ({
    header: { invoice_date: day, warehouse_id: 1, ...header },
    lines: [{ ...of(material, quantity), stock_quantity: quantity, price: 9, ...line }],
  });
  await saveStockDocument('purchase-invoice', invoice(wood, 6));
  const sold: { id: number; line: number; material: number; quantity: number }[] = [];
  const steps: Record<string, () => Promise<unknown>> = {
    sell: async () => {
      const [material, quantity] = [random.pick([wood, chair]), random.whole(1, 4)];
      const { id, lineIds } = await saveStockDocument('sales-invoice', invoice(material, quantity));
      sold.push({ id: Number(id), line: (lineIds as number[])[0]!, material, quantity });
    },
    takeBack: async () => {
      const sale = sold.pop();
      if (!sale) return;
      const { id, line, material, quantity } = sale;
      const returned = invoice(material, quantity, { source_line_id: line }, { source_invoice_id: id });
      await saveStockDocument('return-sales-invoice', returned);
    },
    make: () =>
      saveStockDocument('manufacturing-operation', {
        header: { operation_date: day, input_warehouse_id: 1, output_warehouse_id: 1 },
        lines: [
          { ...of(wood, 2), line_type: 'input' },
          { ...of(chair, 3), line_type: 'output' },
        ],
      }),
    move: () => {
      const [from, to] = random.pick([
        [1, 2],
        [2, 1],
      ] as const);
      return saveStockDocument('transfer-operation', {
        header: {
          ...{ operation_date: day, from_warehouse_id: from, to_warehouse_id: to },
          ...{ from_warehouse_name: 'من', to_warehouse_name: 'إلى' },
        },
        lines: [of(random.pick([wood, chair]), 1)],
      });
    },
  };
  for (let step = 0; step < 40; step += 1) {
    await random
      .pick(Object.values(steps))()
      .catch((error: { code?: string }) => {
        if (error.code !== NEGATIVE_STOCK) throw error;
      });
  }
  const typed = await company.query(`SELECT DISTINCT source_type FROM inventory_cost_movements
    WHERE posting_date = '${day}' AND sequence_key LIKE N'%|0040|%' ORDER BY source_type`);
  expect(typed.map(({ source_type }) => source_type)).toEqual([
    'manufacturing_input',
    'manufacturing_output',
    'sale',
    'sales_return',
    'transfer_in',
    'transfer_out',
  ]);
  expect(await company.query('SELECT 1 FROM inventory_cost_movements WHERE balance_quantity < 0')).toEqual(
    [],
  );
  await expectFullReplay();
});
