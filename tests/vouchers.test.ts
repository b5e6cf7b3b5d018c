/** Payments and receipts through the whole program: typed in their windows, and what the books make of them. */
import type { Frame } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { InvoiceSettlementsReport, ReliableFinalAccounts } from '../src/contract/engine-reports.ts';
import type { JournalEntry } from '../src/contract/journal-records.ts';
import { invoiceForm, line } from '../src/documents/testing/invoices.ts';
import { newCompany } from './desktop.ts';
import { todayIsoDate } from '../src/shared/dates.ts';
import { startProgram, type TestProgram } from './program.ts';

/** The books are kept in pounds, and a dollar is 14,500 of them. */
const dollars = { currencyName: 'USD', equivalentRate: (1 / 14500).toFixed(10), exchangeRate: '14500' };

/**
 * Replaced before each test. The helpers below all work on this one, so they can be called only
 * while a test runs.
 */
let program: TestProgram;
beforeEach(async () => {
  program = await startProgram();
  // Not awaited yet: a message has to be confirmed in the window first, and the answer is taken
  // after that.
  const creating = program.ask('createCompany', newCompany());
  await program.surface.getByRole('alertdialog').getByRole('button', { name: 'فهمت' }).click();
  const { company } = (await creating) as { company: { database: string } };
  await program.ask('verifyPassword', { database: company, username: 'مدير', password: 'secret-1' });
  const invoiceDate = todayIsoDate();
  const party = { partyType: 'customer', currencyName: 'USD' };
  // One piece at 6.9 dollars is 6.9 × 14,500 = 100,050 pounds, exactly what the first line of the
  // receipt pays.
  const sale = { supplier: 'بقالة الندى', ...dollars, invoiceDate, rows: [line('شاي', 1, 6.9)] };
  const purchase = { supplier: 'المورد', currencyName: 'SYP', invoiceDate, rows: [line('شاي', 100, 1000)] };
  // The order counts: currency, warehouse, material and accounts come before the invoices that
  // name them, and the purchase of 100 pieces before the sale of one.
  const records = [
    ['saveCurrency', { currencyName: 'USD', rate: dollars.equivalentRate, exchangeRate: '14500' }],
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    ['saveMaterialCard', { materialNumber: '1', materialName: 'شاي', groupName: 'عام', unitName: 'قطعة' }],
    ['saveAccountCard', { accountNumber: '121501', accountName: 'بقالة الندى', ...party }],
    ['saveAccountCard', { accountNumber: '121502', accountName: 'مطعم ظل التوتة', partyType: 'customer' }],
    ['saveReceiptVoucherCashAccount', { accountNumber: '131', accountName: 'الصندوق' }],
    ['saveAccountCard', { accountNumber: '221501', accountName: 'المورد', partyType: 'supplier' }],
    ['savePurchaseInvoice', invoiceForm(purchase)],
    ['saveSalesInvoice', invoiceForm(sale)],
  ] as const;
  // One after another, and the first refusal stops the test before it begins.
  for (const [name, record] of records) expect(await program.ask(name, record)).toMatchObject({ ok: true });
}, 60_000);
afterEach(() => program.close());

const shot = (name: string) =>
  process.env.SHOTS && program.surface.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

/**
 * Rows count from 0 among the fields of that name in the table.
 */
const cell = (page: Frame, name: string, row = 0) =>
  page.getByRole('table').getByRole('textbox', { name, exact: true }).nth(row);

/**
 * Types wherever the cursor is and clicks nothing. Enter has to lead on to the next cell, which is
 * part of what is tested.
 */
async function type(...texts: string[]): Promise<void> {
  for (const text of texts) {
    await program.surface.keyboard.type(text);
    await program.surface.keyboard.press('Enter');
  }
}

/**
 * The question must be on the screen before Enter, or the key would go to the cell instead. The
 * message that follows stays for the caller to confirm.
 */
async function save(page: Frame, saved: string): Promise<void> {
  await program.surface.keyboard.press('Control+s');
  await page.getByRole('alertdialog').waitFor();
  await program.surface.keyboard.press('Enter');
  await page.getByRole('status').getByText(saved).waitFor();
}

const readReceipt = async (): Promise<JournalEntry> => {
  const answer = await program.ask('getReceiptVouchers', { show: { position: 1 } });
  return (answer as { entries: JournalEntry[] }).entries[0]!;
};

test('pounds pay an invoice in dollars to the last digit, and 30 lines are typed without the mouse', async () => {
  await program.ask('openReceiptVoucherWindow');
  const page = await program.window('receipt-voucher');
  // The first key needs a cell with the cursor in it, as nothing is clicked before.
  await page.waitForFunction(() => document.hasFocus() && document.activeElement?.matches('td > input'));
  await type('121501', '100050', 'تسديد الفاتورة');
  for (let index = 1; index < 30; index += 1) {
    await type(index % 2 ? 'مطعم ظل' : '121501', `${index}00000`, `دفعة ${index}`);
  }
  await shot('program-receipt');
  await save(page, 'تم الحفظ RV-0001');
  await shot('program-receipt-saved');

  const receipt = await readReceipt();
  // The 30 typed lines and one more, which stands first: the typed ones begin at index 1.
  expect(receipt.rows).toHaveLength(31);
  // The first account is kept in dollars, so its pounds are stored divided by the rate, 100,050 /
  // 14,500, without rounding to cents. The second stays in pounds.
  expect(receipt.rows.slice(1, 3)).toMatchObject([
    { account: '121501 - بقالة الندى', currencyName: 'USD', credit: String(100050 / 14500) },
    { account: '121502 - مطعم ظل التوتة', currencyName: 'SYP', credit: '100000' },
  ]);
  const { rows } = (await program.ask('listInvoiceSettlements')) as InvoiceSettlementsReport;
  // Nothing may be left over, not even a fraction from the division.
  expect(rows.find(({ invoice_type }) => invoice_type === 'sales_invoice')).toMatchObject({
    status: 'paid',
    remaining_foreign: 0,
  });
  const { report } = (await program.ask('getReliableFinalAccounts')) as { report: ReliableFinalAccounts };
  expect(report.trialBalance).toMatchObject({ difference: 0, isBalanced: true });

  // Shown again and saved without a change, nothing has drifted.
  await program.surface.keyboard.press('Enter');
  // An empty first cell shows that the form is ready for the next receipt. Going back earlier
  // could meet the old one still on the screen.
  await expect.poll(() => cell(page, 'الحساب').inputValue()).toBe('');
  expect(await cell(page, 'الحساب').evaluate((input) => input === document.activeElement)).toBe(true);
  await page.getByRole('button', { name: 'السابق', exact: true }).click();
  // Stored in dollars, but shown again in the pounds that were typed.
  await expect.poll(() => cell(page, 'دائن').inputValue()).toBe('100,050.00');
  expect(await cell(page, 'دائن', 2).inputValue()).toBe('200,000.00');
  // Only puts the cursor into the document, without changing a value.
  await cell(page, 'البيان').click();
  await save(page, 'تم التعديل RV-0001');
  // All rows are compared, so a single digit lost in converting to pounds and back would show.
  expect((await readReceipt()).rows).toEqual(receipt.rows);
});
