/** What one purchase and one sale look like in every report on materials and in the final accounts, from the menu to the figures. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isoToDisplayDate, todayIsoDate } from '../src/shared/dates.ts';
import { snapshotInvoicePattern } from '../src/shared/documents/pattern-snapshots.ts';
import type { TestProgram } from './program.ts';
import { startWithCards } from './typing.ts';

const invoice = (supplier: string, quantity: number, price: number) => ({
  ...{ supplier, currencyName: 'SYP', equivalentRate: '1', exchangeRate: '1', paymentType: 'آجل', notes: '' },
  ...{ invoiceDate: todayIsoDate(), warehouseName: '1 - الرئيسي', patternId: '', documentStatus: '' },
  patternSnapshot: snapshotInvoicePattern({
    invoiceProperties: ['autoJournalEntry', 'autoWarehouseTransfer', 'affectsAverageCost', 'affectsProfit'],
  }),
  rows: [{ item: 'أرز بسمتي', unit: 'كيس', quantity, price }],
  adjustmentRows: [],
});

let program: TestProgram;
beforeAll(async () => {
  program = await startWithCards([
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    [
      'saveMaterialCard',
      { materialNumber: '11', materialName: 'أرز بسمتي', groupName: 'عام', unitName: 'كيس' },
    ],
    ['saveAccountCard', { accountNumber: '121500', accountName: 'بقالة الندى', partyType: 'customer' }],
    ['savePurchaseInvoice', invoice('بقالة الندى', 10, 6)],
    ['saveSalesInvoice', invoice('بقالة الندى', 4, 9)],
  ]);
}, 90_000);
afterAll(() => program.close());

const shot = (name: string) =>
  process.env.SHOTS && program.surface.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

test('the statement of a material is asked for by its number', async () => {
  await program.ask('openMaterialStatementWindow');
  const selector = await program.window('material-statement-selector');
  await selector.getByRole('textbox', { name: 'المادة' }).fill('11');
  await selector.getByRole('button', { name: 'استعراض' }).click();
  const statement = await program.window('material-statement');
  const totals = statement.getByRole('group', { name: 'ملخص كشف المادة' });
  await expect
    .poll(() => totals.textContent())
    .toBe('إجمالي الداخل 10.00إجمالي الخارج -4.00الكمية الحالية 6.00');
  await shot('program-statement');
});

test('its warehouse shows the same quantity, and what it cost', async () => {
  await program.ask('openWarehouseStockWindow', { warehouseId: 1, warehouseName: 'الرئيسي' });
  const stock = await program.window('warehouse-stock');
  await expect.poll(() => stock.getByRole('row').last().textContent()).toBe('أرز بسمتيكيس6.006.0036.00');
  await shot('program-stock');
});

const today = isoToDisplayDate(todayIsoDate());
const reports = [
  ['report-material-totals', `11أرز بسمتيكيس1046${today}`],
  ['report-warehouse-totals', `الرئيسي111236.00${today}`],
  ['report-material-groups', `عام11236.00${today}`],
  ['report-materials-inventory', '11أرز بسمتيالرئيسي6كيس6.0036.00'],
  ['report-invoice-profit', `SI-0001${today}بقالة الندىSYP36.0024.0012.00`],
  ['report-material-profit', '11أرز بسمتيكيسSYP436.0024.0012.00'],
] as const;

test.each(reports)('%s', async (reportType, row) => {
  await program.ask('openMaterialReportSelectorWindow', { reportType });
  const selector = await program.window('material-report-selector');
  await selector.getByRole('button', { name: 'استعراض' }).click();
  const report = await program.window('material-report');
  await expect.poll(() => report.getByRole('row').last().textContent()).toBe(row);
  await shot(`program-${reportType}`);
  await report.getByRole('button', { name: 'إغلاق' }).click();
});

test('the final accounts come to the same profit, and to the same stock', async () => {
  await program.ask('openFinalAccountSelectorWindow', { accountType: 'المتاجرة' });
  const selector = await program.window('final-account-selector');
  await selector.getByRole('radio', { name: 'المتاجرة' }).press('Enter');
  const trading = await program.window('final-account-preview');
  await expect
    .poll(() => trading.getByRole('group', { name: 'ملخص المتاجرة' }).textContent())
    .toBe('مدين 72.00دائن 72.00مجمل الربح 12.00');
  await shot('program-trading');
  await trading.getByRole('button', { name: 'إغلاق' }).click();
  await expect.poll(() => trading.isDetached()).toBe(true);

  await program.ask('openFinalAccountPreviewWindow', {});
  const balanceSheet = await program.window('final-account-preview');
  await balanceSheet.getByRole('row', { name: '1241 - مخزون بضاعة جاهزة آخر المدة 36.00' }).waitFor();
  await shot('program-balance-sheet');
});
