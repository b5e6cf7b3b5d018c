/** A sale and its return through the whole program: typed in their windows, costed and posted in a real company file. */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { InvoiceRecord } from '../src/contract/invoice-records.ts';
import type { TestProgram } from './program.ts';
import { startWithCards, typeIn } from './typing.ts';

let program: TestProgram;
beforeEach(async () => {
  program = await startWithCards([
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    ['saveWarehouseCard', { warehouseNumber: '2', warehouseName: 'المعرض', isActive: true }],
    [
      'saveMaterialCard',
      { materialNumber: '11', materialName: 'أرز بسمتي', groupName: 'عام', unitName: 'كيس' },
    ],
    ['saveAccountCard', { accountNumber: '121500', accountName: 'بقالة الندى', partyType: 'customer' }],
    ['saveCashAccount', { accountNumber: '131', accountName: 'الصندوق' }],
  ]);
}, 60_000);
afterEach(() => program.close());

const shot = (name: string) =>
  process.env.SHOTS && program.surface.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

const lines = 'مواد الفاتورة';

const readFirst = async (name: 'getSalesInvoices' | 'getReturnSalesInvoices'): Promise<InvoiceRecord> => {
  const { invoices } = (await program.ask(name, { show: { position: 1 } })) as { invoices: InvoiceRecord[] };
  return invoices[0]!;
};

test('goods are bought, sold and taken back', async () => {
  await program.ask('openPurchaseInvoiceWindow');
  const purchase = await typeIn(program, 'purchase-invoice', lines);
  await purchase.find('المورد', 'الندى');
  await purchase.find('المستودع', 'الرئيسي');
  await purchase.type('11', '10', '6');
  await shot('program-purchase');
  await purchase.save(/PI-0001/);

  await program.ask('openSalesInvoiceWindow');
  const sale = await typeIn(program, 'sales-invoice', lines);
  await sale.find('العميل', 'الندى');
  await sale.find('المستودع', 'الرئيسي');
  await sale.type('11', '4', '9');
  await sale.save(/SI-0001/);
  expect(await readFirst('getSalesInvoices')).toMatchObject({
    supplier: 'بقالة الندى',
    totalForeign: 4 * 9,
    rows: [{ item: 'أرز بسمتي', unitCost: 6, netProfit: 4 * (9 - 6) }],
  });

  await program.ask('openReturnSalesInvoiceWindow');
  const back = await typeIn(program, 'return-sales-invoice', lines);
  await back.find('المستودع', 'المعرض');
  await back.find('رقم المستند الأصلي', '1');
  await expect.poll(() => back.cell('المادة').inputValue()).toBe('أرز بسمتي');
  // The cursor waits where a part of it is typed.
  const quantity = back.cell('الكمية');
  await expect.poll(() => quantity.evaluate((field) => field === document.activeElement)).toBe(true);
  await program.surface.keyboard.type('1');
  await shot('program-return');
  await back.save(/RSI-0001/);
  expect(await readFirst('getReturnSalesInvoices')).toMatchObject({
    totalForeign: 9,
    rows: [{ unitCost: 6 }],
  });
  const shown = { warehouseName: 'المعرض', materialIds: [1] };
  expect(await program.ask('getMaterialQuantities', shown)).toMatchObject({ stock: [{ quantity: 1 }] });
  await program.surface.getByRole('alertdialog').getByText('RSI-0001').waitFor();
  await program.surface.keyboard.press('Enter');
  await back.page.getByRole('button', { name: 'السابق', exact: true }).click();
  const source = back.page.getByRole('textbox', { name: 'رقم المستند الأصلي' });
  await expect.poll(() => source.inputValue()).toBe('SI-0001');
  // Whoever passes there once more returns no more than before.
  await source.press('Enter');
  await expect.poll(() => quantity.evaluate((field) => field === document.activeElement)).toBe(true);
  expect(await quantity.inputValue()).toBe('1.00');
  await source.focus();
  for (const key of ['End', '7', 'Backspace']) await program.surface.keyboard.press(key);
  await back.page.getByRole('button', { name: 'حفظ', exact: true }).click();
  await back.page.getByRole('alertdialog').waitFor();
  expect(await quantity.inputValue()).toBe('1.00');
});
