/** Invoices of older releases and other programs, whose copy of their pattern is not whole: a corrected note changes no amount. */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { rebuildAccountingEngine } from '../../accounting/engine.ts';
import { withActiveCompanyClient } from '../../data/clients.ts';
import { deleteSqlServerDocument, saveSqlServerDocument } from '../../data/saving/save-path.ts';
import { getInventoryProfitReport } from '../../inventory/profit-report.ts';
import { systemDocumentPatterns } from '../../shared/documents/document-patterns.ts';
import type { InvoicePropertyId } from '../../shared/documents/invoice-properties.ts';
import { snapshotInvoicePattern } from '../../shared/documents/pattern-snapshots.ts';
import { invoiceState, invoiceToSave } from '../../ui/screens/invoice/invoice-form.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../testing/invoices.ts';
import { readInvoices } from './read-invoices.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
});
afterEach(async () => {
  for (const kind of ['sales-invoice', 'purchase-invoice'] as const) {
    const { invoices } = await readInvoices(company.databaseName, kind);
    for (const { id } of invoices) await deleteSqlServerDocument(kind, id);
  }
});
afterAll(() => company.close());

/** All that the books, the stock and the profits say of the only two invoices. */
async function readBooks() {
  const documents = ['purchase', 'sales'].map(
    (
      name,
    ) => `SELECT subtotal, total, tax_total, discount_total, tax_rate, journal_mode, inventory_mode, affects_average_cost,
  affects_profit, document_status, party_account_id FROM ${name}_invoices`,
  );
  return {
    documents: await company.query(documents.join(' UNION ALL ')),
    entries: await company.query(`SELECT p.source_type, l.account_number, l.base_debit, l.base_credit
FROM accounting_auto_posting_lines AS l INNER JOIN accounting_auto_postings AS p ON p.id = l.posting_id
ORDER BY p.source_type, l.line_no`),
    stock: await company.query(`SELECT source_type, quantity_delta, unit_cost_base, value_delta_base
FROM inventory_cost_movements ORDER BY sequence_key`),
    profit: (await withActiveCompanyClient((client) => getInventoryProfitReport(client))).invoiceRows,
  };
}

const profit = ['affectsProfit', 'discountsAffectProfit', 'additionsAffectProfit'] as const;
const taxes = ['useVat', 'taxBeforeDiscounts', 'taxGifts'] as const;
const general = ['discountDoesNotAffectItems', 'discountsAffectCost'] as const;

interface Older {
  name: string;
  properties: readonly InvoicePropertyId[];
  /** How its row differs from one that is saved today. */
  made: (table: string) => string;
}

const older: Older[] = [
  {
    name: 'no copy of its pattern',
    properties: profit,
    made: (name) => `UPDATE ${name}s SET pattern_snapshot = N'';
UPDATE ${name}_lines SET cost_unit_price = NULL, profit_revenue = NULL, line_total = quantity * price - discount_amount`,
  },
  {
    name: 'a copy without a name',
    properties: ['affectsProfit', ...taxes, ...general],
    made: (name) => `UPDATE ${name}s SET pattern_snapshot = JSON_MODIFY(pattern_snapshot, '$.id', '')`,
  },
  { name: 'a whole copy', properties: ['affectsProfit', ...taxes, ...general], made: () => '' },
];

test.each(older)('$name', async ({ properties, made }) => {
  for (const [kind, form] of [
    ['purchase-invoice', { supplier: 'شركة الغذاء', invoiceDate: '2026-05-01', paymentType: 'نقدي' }],
    ['sales-invoice', { supplier: 'سامر', invoiceDate: '2026-05-02', paymentType: 'آجل' }],
  ] as const) {
    const isTaxed = properties.includes('useVat');
    await saveInvoiceOf(kind, {
      ...form,
      patternId: 'own',
      taxRate: isTaxed ? 10 : 0,
      patternSnapshot: snapshotInvoicePattern({
        id: 'own',
        invoiceProperties: ['autoJournalEntry', 'autoWarehouseTransfer', 'affectsAverageCost', ...properties],
        ...(isTaxed && { accounts: { main: '601', discount: '', addition: '', cash: '132' } }),
      }),
      rows: [line('شاي', 10, 3, { discountValue: 4, ...(isTaxed && { giftQuantity: 2 }) })],
      adjustmentRows: [{ account: '43', discountPercent: 10 }],
    });
  }
  const names = ['purchase_invoice', 'sales_invoice'];
  await company.query(names.map(made).join(';\n') || 'SELECT 1');
  const { databaseName } = company;
  await withActiveCompanyClient((client) =>
    rebuildAccountingEngine(client, { databaseName, baseCurrencyName: 'USD' }),
  );
  const before = await readBooks();
  expect(before.entries).not.toEqual([]);

  for (const kind of ['purchase-invoice', 'sales-invoice'] as const) {
    const isSale = kind === 'sales-invoice';
    const ordinary = systemDocumentPatterns().find(({ id }) => id === (isSale ? 'sales' : 'purchase'))!;
    const byNow = {
      ...ordinary,
      taxRate: 15,
      accounts: { ...ordinary.accounts, main: '33', cash: '131' },
      invoiceProperties: [
        'useTtc',
        'taxBeforeAdditions',
        'noJournalEntry',
        'hideCustomerAccount',
        ...general,
      ],
    };
    const { invoices } = await readInvoices(databaseName, kind);
    const state = invoiceState(invoices[0]!, byNow, isSale, null);
    const form = invoiceToSave({ ...state, notes: 'سُلمت في المساء' }, false);
    await saveSqlServerDocument(kind, { ...form, id: invoices[0]!.id });
  }
  expect(await readBooks()).toEqual(before);
});
