/** A sale and its return through the whole program: typed in their windows, costed and posted in a real company file. */
import type { Frame } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { InvoiceRecord } from '../src/contract/invoice-records.ts';
import { newCompany } from './desktop.ts';
import { startProgram, type TestProgram } from './program.ts';

let program: TestProgram;
beforeAll(async () => {
  program = await startProgram();
  const creating = program.ask('createCompany', newCompany());
  await program.surface.getByRole('alertdialog').getByRole('button', { name: 'فهمت' }).click();
  const { company } = (await creating) as { company: { database: string } };
  await program.ask('verifyPassword', { database: company, username: 'مدير', password: 'secret-1' });
  const cards = [
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    [
      'saveMaterialCard',
      { materialNumber: '11', materialName: 'أرز بسمتي', groupName: 'عام', unitName: 'كيس' },
    ],
    ['saveAccountCard', { accountNumber: '121500', accountName: 'بقالة الندى', partyType: 'customer' }],
    ['saveCashAccount', { accountNumber: '131', accountName: 'الصندوق' }],
  ] as const;
  for (const [name, card] of cards) expect(await program.ask(name, card)).toMatchObject({ ok: true });
}, 60_000);
afterAll(() => program.close());

const shot = (name: string) =>
  process.env.SHOTS && program.surface.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

const cell = (page: Frame, name: string, row = 0) =>
  page.getByRole('region', { name: 'مواد الفاتورة' }).getByRole('textbox', { name, exact: true }).nth(row);

async function typeLine(page: Frame, ...texts: string[]): Promise<void> {
  await cell(page, 'المادة').click();
  for (const text of texts) {
    await program.surface.keyboard.type(text);
    await program.surface.keyboard.press('Enter');
  }
}

async function find(page: Frame, field: string, text: string): Promise<void> {
  await page.getByRole('textbox', { name: field }).fill(text);
  await program.surface.keyboard.press('Enter');
}

async function save(page: Frame, saved: RegExp): Promise<void> {
  await page.getByRole('button', { name: 'حفظ', exact: true }).click();
  await page.getByRole('button', { name: 'تأكيد الحفظ' }).click();
  await page.getByRole('status').getByText(saved).waitFor();
}

const readFirst = async (name: 'getSalesInvoices' | 'getReturnSalesInvoices'): Promise<InvoiceRecord> => {
  const { invoices } = (await program.ask(name, { show: { position: 1 } })) as { invoices: InvoiceRecord[] };
  return invoices[0]!;
};

test('goods are bought, sold and taken back', async () => {
  await program.ask('openPurchaseInvoiceWindow');
  const purchase = await program.window('purchase-invoice');
  await find(purchase, 'المورد', 'الندى');
  await find(purchase, 'المستودع', 'الرئيسي');
  await typeLine(purchase, '11', '10', '6');
  await shot('program-purchase');
  await save(purchase, /PI-0001/);

  await program.ask('openSalesInvoiceWindow');
  const sale = await program.window('sales-invoice');
  await find(sale, 'العميل', 'الندى');
  await find(sale, 'المستودع', 'الرئيسي');
  await typeLine(sale, '11', '4', '9');
  await save(sale, /SI-0001/);
  expect(await readFirst('getSalesInvoices')).toMatchObject({
    supplier: 'بقالة الندى',
    totalForeign: 4 * 9,
    rows: [{ item: 'أرز بسمتي', unitCost: 6, netProfit: 4 * (9 - 6) }],
  });

  await program.ask('openReturnSalesInvoiceWindow');
  const back = await program.window('return-sales-invoice');
  await find(back, 'رقم المستند الأصلي', '1');
  await expect.poll(() => cell(back, 'المادة').inputValue()).toBe('أرز بسمتي');
  await cell(back, 'الكمية').fill('1');
  await shot('program-return');
  await save(back, /RSI-0001/);
  expect(await readFirst('getReturnSalesInvoices')).toMatchObject({
    totalForeign: 9,
    rows: [{ unitCost: 6 }],
  });
});
