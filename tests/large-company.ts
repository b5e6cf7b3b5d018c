/**
 * The company file in which budgets are measured: 50,000 invoices of 10 lines with their postings, 500,000 stock
 * movements, 15,000 payments and receipts, 5,000 materials and 2,000 accounts. Beside these, 5,000 manufacturing operations
 * with materials of their own. It is made once, in about two minutes, kept in the user's cache folder, and made anew when the
 * tables have changed. In a bench:
 *
 *   const company = await openTestCompany({ large: true });   // a copy, free to be changed
 *   await company.close();
 *
 * Whoever adds a kind of document appends its statements to `steps`. Ids count from 1 in each table, in the order of the
 * rows. Material 10 * b + n stands on line n of the invoices whose number less 1 leaves b when divided by 500. It always
 * costs the same, so its movements are sums; the last purchases and sales are of May 2026.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { TestServer } from '../platform/sqlserver/testing.ts';
import { rebuildInvoiceSettlements } from '../src/accounting/settlements/keep-settlements.ts';
import { finishLook, startLook } from '../src/data/proven-parts.ts';
import { inTransaction, withCompanyClient } from '../src/data/clients.ts';
import type { SqlServerClient } from '../src/data/server/client.ts';
import { refreshManufacturingCosts } from '../src/documents/manufacturing/operation-costs.ts';
import { rebuildInventoryCosting } from '../src/inventory/costing.ts';
import { DOCUMENTS } from '../src/shared/documents/posting-rules.ts';
import { restoreKeptCompany } from './prepared-company.ts';

const MATERIALS = 5000;
const BLOCKS = MATERIALS / 10;
const ACCOUNTS = 2000;
const CUSTOMERS = 1500;

interface InvoiceKind {
  prefix: string;
  lines: string;
  count: number;
  /** Days after 1 January 2025. */
  day: string;
  quantity: string;
  price: number;
  source?: string;
  movement: { type: string; priority: number; sign: number; costSource: string };
}

// prettier-ignore
const invoiceKinds: Record<(typeof DOCUMENTS)[number]['tableName'], InvoiceKind> = {
  purchase_invoices: {
    prefix: 'PI', lines: 'purchase_invoice_lines', count: 8000, day: 'n * 500 / 8000', quantity: '100', price: 1,
    movement: { type: 'purchase', priority: 20, sign: 1, costSource: 'purchase-cost' },
  },
  sales_invoices: {
    prefix: 'SI', lines: 'sales_invoice_lines', count: 40000, day: '65 + n * 435 / 40000', quantity: '1 + n % 4', price: 2,
    movement: { type: 'sale', priority: 60, sign: -1, costSource: 'weighted-average' },
  },
  return_purchase_invoices: {
    prefix: 'RPI', lines: 'return_purchase_invoice_lines', count: 1000, day: '450 + n * 50 / 1000', quantity: '1', price: 1,
    source: 'purchase_invoices',
    movement: { type: 'purchase_return', priority: 30, sign: -1, costSource: 'original-linked-cost' },
  },
  return_sales_invoices: {
    prefix: 'RSI', lines: 'return_sales_invoice_lines', count: 1000, day: '450 + n * 50 / 1000', quantity: '1', price: 2,
    source: 'sales_invoices',
    movement: { type: 'sales_return', priority: 70, sign: 1, costSource: 'original-linked-cost' },
  },
};

const tenLines = '(VALUES (1), (2), (3), (4), (5), (6), (7), (8), (9), (10)) AS line (line_no)';
/** What a piece of the material on this line costs; the sum of the ten lines. */
const cost = `(n % ${BLOCKS} % 5 * 10 + line_no)`;
const costOfTen = `(n % ${BLOCKS} % 5 * 100 + 55)`;
const isoText = (day: string) => `CONVERT(NVARCHAR(10), ${day}, 23)`;

const masters = [
  `CREATE TABLE dbo.counted (n INT NOT NULL PRIMARY KEY)`,
  `WITH digits AS (SELECT n FROM (VALUES (0), (1), (2), (3), (4), (5), (6), (7), (8), (9)) AS d (n))
INSERT INTO dbo.counted (n)
SELECT a.n + 10 * b.n + 100 * c.n + 1000 * d.n + 10000 * e.n
FROM digits AS a CROSS JOIN digits AS b CROSS JOIN digits AS c CROSS JOIN digits AS d CROSS JOIN digits AS e
WHERE e.n < 4`,
  `INSERT INTO dbo.warehouses (warehouse_number, warehouse_name)
VALUES (N'1', N'المستودع الرئيسي'), (N'2', N'مستودع المعرض'), (N'3', N'مستودع حلب'), (N'4', N'مستودع اللاذقية')`,
  `INSERT INTO dbo.materials (material_number, material_name, unit_name, unit2_name, unit2_factor)
SELECT CAST(n + 1 AS NVARCHAR(10)), CONCAT(N'مادة رقم ', n + 1), N'قطعة', N'كرتونة', N'12'
FROM dbo.counted WHERE n < ${MATERIALS} ORDER BY n`,
  `INSERT INTO dbo.account_cards (account_number, account_name, parent_account_name, final_account_name, party_type)
SELECT CONCAT(N'121', 1001 + n), CONCAT(N'زبون رقم ', 1001 + n), N'الزبائن', N'الميزانية', N'customer'
FROM dbo.counted WHERE n < ${CUSTOMERS} ORDER BY n`,
  `INSERT INTO dbo.account_cards (account_number, account_name, parent_account_name, final_account_name, party_type)
SELECT CONCAT(N'221', 1001 + n), CONCAT(N'مورد رقم ', 1001 + n), N'الموردون', N'الميزانية', N'supplier'
FROM dbo.counted WHERE n < ${ACCOUNTS} - (SELECT COUNT(*) FROM dbo.account_cards) ORDER BY n`,
];

const invoices = DOCUMENTS.flatMap(({ tableName, partyNameColumn, sourceType, sourceSide, ...account }) => {
  const { prefix, lines, count, day, quantity, price, source, movement } = invoiceKinds[tableName];
  const isSale = movement.type === 'sale';
  const party = partyNameColumn === 'customer_name' ? ['121', CUSTOMERS] : ['221', 300];
  const total = `(${quantity}) * ${price} * ${costOfTen}`;
  const [debit, credit] = sourceSide === 'debit' ? [1, 2] : [2, 1];
  return [
    `INSERT INTO dbo.${tableName} (invoice_number, ${partyNameColumn}, party_account_id, currency_name, payment_type,
  invoice_date, warehouse_id, warehouse_name, notes, subtotal, total, net_total, taxable_total, base_currency_name,
  total_foreign, total_base, created_at${source ? ', source_invoice_id' : ''})
SELECT CONCAT(N'${prefix}-', CASE WHEN n < 999 THEN RIGHT(CONCAT(N'000', n + 1), 4) ELSE CAST(n + 1 AS NVARCHAR(10)) END),
  a.account_name, a.id, N'USD', N'آجل', i.day, w.id, w.warehouse_name, N'', i.total, i.total, i.total, i.total, N'USD',
  i.total, i.total, CAST(CONCAT(${isoText('i.day')}, N'T08:00:00.000Z') AS DATETIMEOFFSET)${source ? ', n + 1' : ''}
FROM (
  SELECT n, DATEADD(DAY, ${day}, CAST(N'2025-01-01' AS DATE)) AS day, ${total} AS total,
    CONCAT(N'${party[0]}', 1001 + n % ${party[1]}) AS account, CAST(1 + n / ${BLOCKS} % 2 * 2 + n % 2 AS NVARCHAR(10)) AS warehouse
  FROM dbo.counted WHERE n < ${count}
) AS i
  INNER JOIN dbo.account_cards AS a ON a.account_number = i.account
  INNER JOIN dbo.warehouses AS w ON w.warehouse_number = i.warehouse
ORDER BY n`,
    `INSERT INTO dbo.${lines} (invoice_id, line_no, item_name, material_id, unit_name, quantity, price, line_total,
  stock_quantity, taxable_amount, profit_revenue, warehouse_id, warehouse_name${source ? ', source_line_id' : ''}${
    isSale ? ', unit_cost, purchase_value, net_profit, profit_margin' : ''
  }${movement.type === 'purchase' ? ', cost_unit_price' : ''}${movement.type === 'sales_return' ? ', unit_cost' : ''})
SELECT n + 1, line_no, m.material_name, m.id, m.unit_name, quantity, price, quantity * price, quantity,
  quantity * price, quantity * price, i.warehouse_id, i.warehouse_name${source ? ', n * 10 + line_no' : ''}${
    isSale ? ', cost, quantity * cost, quantity * (price - cost), 50' : ''
  }${source === 'purchase_invoices' ? '' : isSale ? '' : ', cost'}
FROM (
  SELECT n, line_no, ${quantity} AS quantity, ${cost} AS cost, ${cost} * ${price} AS price
  FROM dbo.counted CROSS JOIN ${tenLines} WHERE n < ${count}
) AS l
  INNER JOIN dbo.${tableName} AS i ON i.id = n + 1
  INNER JOIN dbo.materials AS m ON m.id = n % ${BLOCKS} * 10 + line_no
ORDER BY n, line_no`,
    `INSERT INTO dbo.accounting_document_currency_locks
  (document_type, document_id, document_date, currency_name, base_currency_name, rate_to_base, foreign_total, base_total)
SELECT N'${sourceType}', id, invoice_date, N'USD', N'USD', 1, total, total FROM dbo.${tableName} ORDER BY id`,
    `INSERT INTO dbo.accounting_auto_postings (source_type, source_id, source_number, posting_date, description,
  currency_name, base_currency_name, exchange_rate, foreign_total, base_total)
SELECT N'${sourceType}', id, invoice_number, invoice_date, N'', N'USD', N'USD', 1, total, total
FROM dbo.${tableName} ORDER BY id`,
    `INSERT INTO dbo.accounting_auto_posting_lines (posting_id, line_no, account_id, account_number, account_name,
  party_account_id, description, foreign_debit, foreign_credit, base_debit, base_credit)
SELECT p.id, s.line_no, a.id, a.account_number, a.account_name, CASE WHEN s.line_no = 2 THEN a.id END, N'',
  CASE WHEN s.line_no = ${debit} THEN i.total ELSE 0 END, CASE WHEN s.line_no = ${credit} THEN i.total ELSE 0 END,
  CASE WHEN s.line_no = ${debit} THEN i.total ELSE 0 END, CASE WHEN s.line_no = ${credit} THEN i.total ELSE 0 END
FROM dbo.accounting_auto_postings AS p
  INNER JOIN dbo.${tableName} AS i ON i.id = p.source_id
  CROSS JOIN (VALUES (1), (2)) AS s (line_no)
  INNER JOIN dbo.account_cards AS a
    ON a.id = CASE WHEN s.line_no = 2 THEN i.party_account_id
      ELSE (SELECT id FROM dbo.account_cards WHERE account_number = N'${account.sourceAccountNumber}') END
WHERE p.source_type = N'${sourceType}'
ORDER BY p.id, s.line_no`,
  ];
});

const movementsOfKind = ({ tableName }: (typeof DOCUMENTS)[number]): string => {
  const { lines, price, source, movement } = invoiceKinds[tableName];
  return `SELECT N'${movement.type}' AS source_type, N'${movement.costSource}' AS cost_source,
    i.id, i.invoice_number, i.invoice_date, l.id AS line_id, l.line_no, l.material_id, l.item_name, l.unit_name,
    l.warehouse_id, l.warehouse_name, l.quantity, ${movement.sign} * l.quantity AS moved, l.price / ${price} AS cost,
    ${source ? 'l.source_line_id' : 'NULL'} AS original_id,
    CONCAT(${isoText('i.invoice_date')}, N'|00${movement.priority}|', ${isoText('i.invoice_date')}, N'T08:00:00.000Z|',
      RIGHT(CONCAT(N'000000000000000000', i.id), 18), N'|0000|', RIGHT(CONCAT(N'0000000', l.line_no), 8), N'|',
      RIGHT(CONCAT(N'000000000000000000', l.id), 18)) AS sequence_key
  FROM dbo.${lines} AS l INNER JOIN dbo.${tableName} AS i ON i.id = l.invoice_id`;
};

/** Some materials at a time, or one statement would take longer than a request may. */
const movements = Array.from({ length: 10 }, (_, part) => {
  const [from, to] = [(part * MATERIALS) / 10 + 1, ((part + 1) * MATERIALS) / 10];
  const kinds = DOCUMENTS.map(
    (kind) => `${movementsOfKind(kind)} WHERE l.material_id BETWEEN ${from} AND ${to}`,
  );
  return `INSERT INTO dbo.inventory_cost_movements (movement_key, source_type, source_id, source_line_id, source_number,
  posting_date, sequence_key, material_id, material_key, item_name, warehouse_id, warehouse_key, warehouse_name,
  entered_unit_name, base_unit_name, entered_quantity, base_quantity, quantity_delta, unit_cost_base, value_delta_base,
  balance_quantity, balance_value_base, average_cost_base, cost_source, original_source_line_id, currency_name,
  base_currency_name)
SELECT CONCAT(source_type, N':', line_id), source_type, id, line_id, invoice_number, invoice_date, sequence_key, material_id,
  CONCAT(N'id:', material_id), item_name, warehouse_id, CONCAT(N'id:', warehouse_id), warehouse_name, unit_name, unit_name,
  quantity, quantity, moved, cost, moved * cost, balance, balance * cost, cost, cost_source, original_id, N'USD', N'USD'
FROM (
  SELECT *, SUM(moved) OVER (PARTITION BY material_id, warehouse_id ORDER BY sequence_key) AS balance
  FROM (
  ${kinds.join('\n  UNION ALL\n  ')}
  ) AS lines
) AS moved
ORDER BY sequence_key`;
});

const balances = `INSERT INTO dbo.inventory_cost_balances (warehouse_key, material_key, warehouse_id, warehouse_name,
  material_id, item_name, base_unit_name, quantity, inventory_value_base, average_cost_base, base_currency_name, as_of_date)
SELECT warehouse_key, material_key, warehouse_id, warehouse_name, material_id, item_name, base_unit_name,
  balance_quantity, balance_value_base, average_cost_base, base_currency_name, posting_date
FROM (
  SELECT *, ROW_NUMBER() OVER (PARTITION BY material_id, warehouse_id ORDER BY sequence_key DESC) AS place
  FROM dbo.inventory_cost_movements
) AS m WHERE place = 1`;

/** Customers pay in cash what they owe for some of their invoices, and suppliers are paid. */
const vouchers = (
  [
    { type: 'receipt', prefix: 'RV', count: 12000, party: ['121', CUSTOMERS], isCashFirst: true },
    { type: 'payment', prefix: 'PV', count: 3000, party: ['221', 300], isCashFirst: false },
  ] as const
).flatMap(({ type, prefix, count, party, isCashFirst }) => [
  `INSERT INTO dbo.journal_entries (entry_number, voucher_type, entry_date, description, cash_account_name, cash_account_id)
SELECT CONCAT(N'${prefix}-', CASE WHEN n < 999 THEN RIGHT(CONCAT(N'000', n + 1), 4) ELSE CAST(n + 1 AS NVARCHAR(10)) END),
  N'${type}', DATEADD(DAY, 70 + n * 430 / ${count}, CAST(N'2025-01-01' AS DATE)), N'', N'131 - الصندوق', cash.id
FROM dbo.counted INNER JOIN dbo.account_cards AS cash ON cash.account_number = N'131'
WHERE n < ${count} ORDER BY n`,
  `INSERT INTO dbo.journal_entry_lines (entry_id, line_no, account_name, account_id, description, debit, credit)
SELECT e.id, s.line_no, CONCAT(a.account_number, N' - ', a.account_name), a.id, N'',
  CASE WHEN s.line_no = 1 THEN 500 ELSE 0 END, CASE WHEN s.line_no = 2 THEN 500 ELSE 0 END
FROM dbo.journal_entries AS e
  INNER JOIN dbo.counted AS c ON c.n = e.id - (SELECT MIN(id) FROM dbo.journal_entries WHERE voucher_type = N'${type}')
  CROSS JOIN (VALUES (1), (2)) AS s (line_no)
  INNER JOIN dbo.account_cards AS a ON a.account_number =
    CASE WHEN s.line_no = ${isCashFirst ? 1 : 2} THEN N'131' ELSE CONCAT(N'${party[0]}', 1001 + c.n % ${party[1]}) END
WHERE e.voucher_type = N'${type}'
ORDER BY e.id, s.line_no`,
]);

const PRODUCTS = 20;
const OPERATIONS = 5000;
const operationDay = `DATEADD(DAY, n * 500 / ${OPERATIONS}, CAST(N'2025-01-01' AS DATE))`;

/** Ten pieces of a product in each operation, of three materials that no other product has, and wages. */
const manufacturing = [
  `INSERT INTO dbo.materials (material_number, material_name, unit_name)
SELECT CONCAT(N'R', n + 1), CONCAT(N'خامة رقم ', n + 1), N'كغ' FROM dbo.counted WHERE n < 3 * ${PRODUCTS} ORDER BY n`,
  `INSERT INTO dbo.materials (material_number, material_name, unit_name)
SELECT CONCAT(N'P', n + 1), CONCAT(N'منتج رقم ', n + 1), N'قطعة' FROM dbo.counted WHERE n < ${PRODUCTS} ORDER BY n`,
  `INSERT INTO dbo.beginning_inventory_entries (entry_number, warehouse_id, warehouse_name, entry_date)
SELECT N'BI-0001', id, warehouse_name, N'2025-01-01' FROM dbo.warehouses WHERE warehouse_number = N'1'`,
  `INSERT INTO dbo.beginning_inventory_lines (entry_id, line_no, item_name, material_id, unit_name, quantity, stock_quantity,
  cost, line_total)
SELECT e.id, n + 1, m.material_name, m.id, m.unit_name, 10000, 10000, 1 + n % 5, 10000 * (1 + n % 5)
FROM dbo.counted
  INNER JOIN dbo.materials AS m ON m.material_number = CONCAT(N'R', n + 1)
  CROSS JOIN dbo.beginning_inventory_entries AS e
WHERE n < 3 * ${PRODUCTS} ORDER BY n`,
  `INSERT INTO dbo.manufacturing_operations (operation_number, operation_date, warehouse_id, warehouse_name, input_warehouse_id,
  input_warehouse_name, output_warehouse_id, output_warehouse_name, notes, created_at)
SELECT CONCAT(N'MF-', CASE WHEN n < 999 THEN RIGHT(CONCAT(N'000', n + 1), 4) ELSE CAST(n + 1 AS NVARCHAR(10)) END),
  ${operationDay}, w.id, w.warehouse_name, w.id, w.warehouse_name, w.id, w.warehouse_name, N'',
  CAST(CONCAT(${isoText(operationDay)}, N'T08:00:00.000Z') AS DATETIMEOFFSET)
FROM dbo.counted INNER JOIN dbo.warehouses AS w ON w.warehouse_number = N'1'
WHERE n < ${OPERATIONS} ORDER BY n`,
  `INSERT INTO dbo.manufacturing_operation_materials (operation_id, line_type, line_no, item_name, material_id, unit_name,
  quantity, allocation_percent)
SELECT n + 1, CASE WHEN part < 3 THEN N'input' ELSE N'output' END, CASE WHEN part < 3 THEN part + 1 ELSE 1 END,
  m.material_name, m.id, m.unit_name, CASE WHEN part < 3 THEN part + 2 ELSE 10 END, CASE WHEN part = 3 THEN 100 END
FROM dbo.counted CROSS JOIN (VALUES (0), (1), (2), (3)) AS lines (part)
  INNER JOIN dbo.materials AS m ON m.material_number =
    CASE WHEN part < 3 THEN CONCAT(N'R', n % ${PRODUCTS} * 3 + part + 1) ELSE CONCAT(N'P', n % ${PRODUCTS} + 1) END
WHERE n < ${OPERATIONS} ORDER BY n, part`,
  `INSERT INTO dbo.manufacturing_operation_extra_costs (operation_id, line_no, description, account_label, account_id, amount,
  amount_foreign, amount_base)
SELECT n + 1, 1, N'أجور', CONCAT(a.account_number, N' - ', a.account_name), a.id, 10, 10, 10
FROM dbo.counted INNER JOIN dbo.account_cards AS a ON a.account_number = N'501'
WHERE n < ${OPERATIONS} ORDER BY n`,
];

/** As the program works them out: these have no round sums. */
const costManufacturing = (client: SqlServerClient, databaseName: string): Promise<unknown> =>
  inTransaction(client, async () => {
    const { rows } = await client.query("SELECT id FROM materials WHERE material_number LIKE N'[RP]%'");
    await rebuildInventoryCosting(client, { baseCurrencyName: 'USD', materialIds: rows.map(({ id }) => id) });
    return refreshManufacturingCosts(client, databaseName, {});
  });

const steps: readonly string[] = [
  ...masters,
  ...invoices,
  ...movements,
  balances,
  ...vouchers,
  ...manufacturing,
  'DROP TABLE dbo.counted',
];

export const restoreLargeCompany = (server: TestServer, databaseName: string): Promise<void> =>
  restoreKeptCompany(server, databaseName, {
    name: 'large-company',
    folder: join(process.env.XDG_CACHE_HOME ?? join(homedir(), '.cache'), 'morvane'),
    makers: [
      'src/schema',
      'src/data/proven-parts.ts',
      'platform/sqlserver/run/schema',
      'tests/large-company.ts',
    ],
    fill: (template) =>
      withCompanyClient(template, async (client) => {
        for (const step of steps) await client.query(step);
        await costManufacturing(client, template);
        await inTransaction(client, () => rebuildInvoiceSettlements(client, { baseCurrencyName: 'USD' }));
        // Its derived rows are right as they were made.
        for (const part of ['postings', 'costing', 'settlements'] as const) {
          await finishLook(client, part, await startLook(client, part));
        }
      }),
  });
