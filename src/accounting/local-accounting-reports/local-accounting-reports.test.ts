import { expect, test } from 'vitest';
import type { DocumentKind } from '../../shared/documents/document-kinds.ts';
import { documentTotal, localRateAt, type LocalCollections, type LocalRecord } from './collections.ts';
import { getLocalFinalAccounts } from './local-final-accounts.ts';
import { localManufacturingVariance } from './manufacturing-variance.ts';
import { localSettlementData } from './local-settlements.ts';
import { getLocalInventoryProfitReport, getLocalInventoryValuation } from './local-stock.ts';

/** `store({ 'sales-invoice': [sale] })`: as this desktop keeps them, beside what was deleted. */
const store = (records: Partial<Record<DocumentKind, LocalRecord[]>>): LocalCollections =>
  Object.fromEntries(
    Object.entries(records).map(([kind, list]) => [
      kind,
      [...list.map((record) => ({ record })), { record: list[0], deleted: true }, { record: null }],
    ]),
  );

const tea = {
  id: 1,
  materialNumber: 'M1',
  materialName: 'شاي',
  unitName: 'قطعة',
  unit2Name: 'كرتونة',
  unit2Factor: '12',
};
const line = (quantity: number, price: number, more: LocalRecord = {}) => ({
  ...{ id: 1, item: 'شاي', materialId: 1, unit: 'قطعة', quantity, price },
  ...more,
});
const pounds = { currencyName: 'ليرة', equivalentRate: '50', exchangeRate: '0.02' };
const invoice = (id: number, day: string, rows: LocalRecord[], more: LocalRecord = {}) => ({
  ...{
    id,
    invoiceNumber: `N-${id}`,
    invoiceDate: `2026-01-${day}`,
    warehouseId: 1,
    warehouseName: 'الرئيسي',
  },
  ...{ currencyName: 'USD', paymentType: 'آجل', partyAccountId: 9, supplier: 'سامر', rows },
  ...more,
});
const voucher = (voucherType: string, day: string, lines: LocalRecord[]) => ({
  ...{ id: 5, voucherType, entryDate: `2026-01-${day}`, currencyName: 'USD', rows: lines },
});
const customer = { id: 9, accountNumber: '121001', accountName: 'سامر' };

// ── stock ────────────────────────────────────────────────────────────────────────────────────────────────────

test('stock is worth what it cost in base currency, and leaves at its average cost', () => {
  const bought = store({
    'material-card': [tea],
    'purchase-invoice': [invoice(1, '10', [line(10, 4)], pounds)],
  });
  expect(getLocalInventoryValuation(bought)).toMatchObject({
    totalInventoryValue: 10 * 4 * 0.02,
    rows: [
      { quantity: 10, averageCostBase: 4 * 0.02, inventoryValueBase: 10 * 4 * 0.02, asOfDate: '2026-01-10' },
    ],
    local: true,
  });
  expect(getLocalInventoryValuation(bought, { toDate: '2026-01-09' })).toMatchObject({ rows: [] });
});

test('a transfer keeps the cost; products share what their operation consumed and spent', () => {
  const moved = store({
    'material-card': [tea],
    'beginning-inventory': [
      { id: 1, entryDate: '2026-01-01', warehouseId: 1, rows: [line(1, 24, { unit: 'كرتونة' })] },
    ],
    'transfer-operation': [
      { id: 1, operationDate: '2026-01-02', fromWarehouseId: 1, toWarehouseId: 2, rows: [line(2, 0)] },
    ],
    'manufacturing-operation': [
      {
        ...{
          id: 1,
          operationDate: '2026-01-03',
          warehouseId: 1,
          consumedItems: [line(4, 0)],
          extraCosts: [{ amount: 2 }],
        },
        producedItems: [
          line(1, 0, { item: 'أ', materialId: null }),
          line(4, 0, { id: 2, item: 'ب', materialId: null }),
        ],
      },
    ],
  });
  const { rows, totalInventoryValue } = getLocalInventoryValuation(moved);
  expect(
    rows.map(({ warehouseId, quantity, inventoryValueBase }) => [warehouseId, quantity, inventoryValueBase]),
  ).toEqual([
    ['1', 12 - 2 - 4, (12 - 2 - 4) * 2],
    ['2', 2, 2 * 2],
    ['1', 1, ((4 * 2 + 2) * 1) / 5],
    ['1', 4, ((4 * 2 + 2) * 4) / 5],
  ]);
  expect(totalInventoryValue).toBe(24 + 2);
});

test('profit is revenue less average cost, and returns take both back', () => {
  const sold = store({
    'material-card': [tea],
    'purchase-invoice': [invoice(1, '10', [line(10, 2)])],
    'sales-invoice': [invoice(1, '11', [line(4, 5, { lineTotal: 20 })])],
    'return-sales-invoice': [invoice(1, '12', [line(1, 5)])],
  });
  const { invoiceRows, materialRows } = getLocalInventoryProfitReport(sold);
  expect(invoiceRows).toMatchObject([
    {
      invoiceType: 'sales_invoice',
      customerName: 'سامر',
      revenue: 20,
      cost: 4 * 2,
      profit: 20 - 8,
      margin: 60,
    },
    { invoiceType: 'return_sales_invoice', revenue: -5, cost: -2, profit: -3 },
  ]);
  expect(materialRows).toMatchObject([
    {
      materialKey: 'id:1',
      materialNumber: 'M1',
      quantity: 4 - 1,
      revenue: 15,
      profit: 12 - 3,
      invoiceCount: 2,
    },
  ]);
  expect(getLocalInventoryProfitReport(sold, { fromDate: '2026-01-12' }).invoiceRows).toHaveLength(1);
});

// ── settlements ──────────────────────────────────────────────────────────────────────────────────────────────

const sale = invoice(1, '05', [line(1, 100)], { total: 100 });
const received = (day: string, more: LocalRecord = {}) => ({
  'journal-entry': [
    voucher('receipt', day, [
      { accountId: 9, credit: 40, ...more },
      { account: 'الصندوق', debit: 40 },
    ]),
  ],
});

test.each<[name: string, records: Parameters<typeof store>[0], paid: number, status: string]>([
  ['a receipt pays a part', { 'sales-invoice': [sale], ...received('06') }, 40, 'partial'],
  ['one of an earlier day pays nothing', { 'sales-invoice': [sale], ...received('04') }, 0, 'unpaid'],
  [
    'nor does that of another party',
    { 'sales-invoice': [sale], ...received('06', { accountId: 8 }) },
    0,
    'unpaid',
  ],
  ['nor for what the firm owes', { 'purchase-invoice': [sale], ...received('06') }, 0, 'unpaid'],
  [
    'a return on credit pays, one in cash does not',
    {
      'sales-invoice': [sale],
      'return-sales-invoice': [
        invoice(1, '06', [line(1, 30)]),
        invoice(2, '06', [line(1, 20)], { paymentType: 'نقدي' }),
      ],
    },
    30,
    'partial',
  ],
  ['cash pays at once', { 'sales-invoice': [{ ...sale, paymentType: 'نقداً' }] }, 100, 'paid'],
])('%s', (_name, records, paid, status) => {
  const { rows, summary } = localSettlementData(store(records));
  expect(rows).toMatchObject([{ paid_foreign: paid, remaining_foreign: 100 - paid, status }]);
  expect(summary).toMatchObject({
    invoiceCount: 1,
    [`${status}Count`]: 1,
    settlementCount: paid % 100 ? 1 : 0,
  });
  expect(
    localSettlementData(store(records), { status: 'paid', invoiceType: 'purchase_invoice' }).rows,
  ).toEqual([]);
});

// ── final accounts ───────────────────────────────────────────────────────────────────────────────────────────

const january = { fromDate: '2026-01-01', toDate: '2026-01-31' };
const balances = (collections: LocalCollections) => {
  const report = getLocalFinalAccounts(collections, january);
  const accounts = report.trialBalance.accounts.map(({ accountNumber, balance }) => [accountNumber, balance]);
  return { ...report, accounts };
};

test('a sale on credit in a foreign currency is revalued at the last rate of the period', () => {
  const records = {
    'account-card': [customer],
    'sales-invoice': [invoice(1, '05', [], { ...pounds, total: 100 })],
  };
  const { accounts, trialBalance } = balances(store(records));
  expect(accounts).toEqual([
    ['41', -100 * 0.02],
    ['121001', 100 * 0.02],
  ]);
  expect(trialBalance.isBalanced).toBe(true);

  const bulletin = (rateDate: string, equivalentRate: number) => ({
    rateDate,
    rows: [{ currencyName: ' ليرة', equivalentRate, exchangeRate: 1 / equivalentRate }],
  });
  const rates = [bulletin('2026-01-31', 40), bulletin('2026-01-15', 45), bulletin('2026-02-01', 10)];
  const revalued = balances(store({ ...records, 'currency-bulletin': rates }));
  expect(revalued.accounts).toEqual([
    ['41', -2],
    ['609', -(100 / 40 - 2)],
    ['121001', 100 / 40],
  ]);
  expect(revalued).toMatchObject({ unrealizedFxAdjustmentBase: 0.5, trialBalance: { isBalanced: true } });
});

test('statements take their accounts by number, stock and typed entries included, and hand their results on', () => {
  const { trading, profitLoss, balanceSheet, inventory, accounts } = balances(
    store({
      'account-card': [customer, { id: 3, accountNumber: '511', accountName: 'رواتب' }],
      'material-card': [tea],
      'purchase-invoice': [invoice(1, '02', [line(10, 2)], { paymentType: 'نقدي' })],
      'sales-invoice': [invoice(1, '03', [line(4, 5)])],
      'journal-entry': [
        voucher('journal', '04', [
          { accountId: 3, debit: 3 },
          { accountId: 9, credit: 3 },
        ]),
        { ...voucher('journal', '04', [{ accountId: 3, debit: 90 }]), isAutomatic: true },
      ],
    }),
  );
  expect(inventory).toMatchObject({ openingValueBase: 0, subledgerValueBase: 6 * 2 });
  expect(trading.grossProfit).toBe(4 * (5 - 2));
  expect(profitLoss.netProfit).toBe(4 * (5 - 2) - 3);
  expect(profitLoss.rows.map(({ accountName }) => accountName)).toEqual([
    'رواتب',
    'Gross profit',
    'Net profit or loss',
  ]);
  expect(balanceSheet.result).toBe(0);
  expect(accounts).toContainEqual(['131', -20]);
});

// ── reading ──────────────────────────────────────────────────────────────────────────────────────────────────

test.each<[LocalRecord, number]>([
  [{ total: '', rows: [line(2, 3)] }, 0],
  [{ total: null, grandTotal: -7 }, 7],
  [{ total: 'x', rows: [line(-2, 3), { lineTotal: 4 }] }, 2 * 3 + 4],
])('the total of %j is %d', (record, total) => expect(documentTotal(record)).toBe(total));

test('a currency without a bulletin goes by its card, one without a card has no rate', () => {
  const cards = store({ currency: [{ currencyName: 'يورو', rate: '0.8' }] });
  expect(['يورو', 'usd', 'ين'].map((name) => localRateAt(cards, name, 'USD'))).toEqual([1 / 0.8, 1, 0]);
});

test('a manufacturing operation is held against its order and its model', () => {
  const operation = {
    ...{ operationDate: '2026-01-03', consumedItems: [line(4, 2)], extraCosts: [{ amount: 2 }] },
    producedItems: [line(9, 0)],
  };
  expect(
    localManufacturingVariance(
      store({
        'manufacturing-order': [{ id: 7, bomId: 3, plannedQuantity: 10 }],
        'manufacturing-bom': [{ id: 3, outputQuantity: 5, plannedCost: 8 }],
        'manufacturing-operation': [
          { ...operation, id: 1, orderId: '7' },
          { ...operation, id: 2 },
        ],
      }),
      january,
    ),
  ).toMatchObject([
    { id: 1, plannedCost: 8, actualCost: 4 * 2 + 2, varianceCost: 2, yieldPercent: 90 },
    { id: 2, plannedCost: 0, varianceCost: 10, yieldPercent: 0 },
  ]);
});
