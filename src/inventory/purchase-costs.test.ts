import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { withActiveCompanyClient } from '../data/clients.ts';
import { line, prepareInvoices, saveInvoiceOf, type InvoiceOfTest } from '../documents/testing/invoices.ts';
import { getInventoryValuationByPolicy } from './valuation-by-policy.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
});
beforeEach(() => company.query('DELETE FROM purchase_invoices; DELETE FROM inventory_cost_movements'));
afterAll(() => company.close());

const valueUnder = async (inventoryPricingPolicy: string) =>
  (
    await withActiveCompanyClient((client) =>
      getInventoryValuationByPolicy(client, { inventoryPricingPolicy }),
    )
  ).totalInventoryValue;

const discount = { adjustmentRows: [{ account: '33', discountPercent: 10 }] };
const transport = { adjustmentRows: [{ account: '33', addition: 20 }] };

test.each<[string, InvoiceOfTest['adjustmentRows'], taxTotal: number, total: number]>([
  ['what was paid ahead', [{ account: '131', discount: 500 }], 100, 1000 + 100 - 500],
  [
    'a tax for the customs',
    [{ account: '125', counterAccount: '221900', addition: 50 }],
    100,
    1000 + 100 + 50,
  ],
  ['freight', [{ account: '33', addition: 50 }], 105, 1000 + 50 + 105],
])(
  '%s changes the total, and only what belongs to the goods their tax and cost',
  async (_, rows, tax, total) => {
    const properties = [
      'discountsAffectCost',
      'additionsAffectCost',
      'affectsAverageCost',
      'useVat',
    ] as const;
    await saveInvoiceOf('purchase-invoice', {
      taxRate: 10,
      properties: [...properties],
      rows: [line('شاي', 10, 100)],
      adjustmentRows: rows,
    });
    expect(await company.query('SELECT tax_total, total FROM purchase_invoices')).toEqual([
      { tax_total: tax, total },
    ]);
    const cost = rows?.[0]?.account === '33' ? 1050 : 1000;
    expect(await valueUnder('default')).toBe(cost);
    expect(await valueUnder('last-purchase-net')).toBe(cost);
    const [sums] = await company.query(
      'SELECT SUM(base_debit) AS debit, SUM(base_credit) AS credit FROM accounting_auto_posting_lines',
    );
    expect(sums?.debit).toBe(sums?.credit);
  },
);

test.each<[string, InvoiceOfTest, carried: number, net: number]>([
  ['a tax on top', { properties: ['useVat'], taxRate: 11 }, 1000, 1000],
  ['a discount', { properties: ['discountsAffectCost'], ...discount }, 900, 900],
  ['a discount that the cost leaves out', discount, 1000, 900],
  ['transport', { properties: ['additionsAffectCost'], ...transport }, 1020, 1020],
  ['transport that the cost leaves out', transport, 1000, 1020],
])('the last purchase with its discounts and additions: %s', async (_, form, carried, net) => {
  await saveInvoiceOf('purchase-invoice', {
    rows: [line('شاي', 10, 100)],
    ...form,
    properties: ['affectsAverageCost', ...(form.properties ?? [])],
  });
  expect(await valueUnder('default')).toBe(carried);
  expect(await valueUnder('last-purchase-net')).toBe(net);
});
