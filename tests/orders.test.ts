/** An order from its arrival to its invoice and back, through the whole program. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { OrderInboxRecord } from '../src/contract/order-inbox.ts';
import type { TestProgram } from './program.ts';
import { startWithCards, typeIn } from './typing.ts';

let program: TestProgram;
beforeAll(async () => {
  program = await startWithCards([
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    [
      'saveMaterialCard',
      { materialNumber: '11', materialName: 'أرز بسمتي', groupName: 'عام', unitName: 'كيس' },
    ],
    ['saveAccountCard', { accountNumber: '221500', accountName: 'شركة الغذاء', partyType: 'supplier' }],
    ['saveCashAccount', { accountNumber: '131', accountName: 'الصندوق' }],
    [
      'savePurchaseOrderInbox',
      {
        ...{ customerName: 'شركة الغذاء', currency: 'SYP', requestedDate: '2026-10-10' },
        lines: [{ itemName: 'أرز بسمتي', unit: 'كيس', quantity: 4, unitPrice: '2,5' }],
      },
    ],
  ]);
}, 60_000);
afterAll(() => program.close());

async function readOrder(): Promise<OrderInboxRecord | undefined> {
  const answer = await program.ask('listPurchaseOrderInbox', { withoutPhotos: true });
  return (answer as { orders: OrderInboxRecord[] }).orders[0];
}

test('an approved order becomes an invoice, and is rejected together with it', async () => {
  await program.ask('openSalesOrderInboxWindow');
  const center = await program.window('sales-order-inbox');
  await center.getByRole('button', { name: 'طلبات الشراء' }).click();
  await center.getByRole('row', { name: /شركة الغذاء/ }).click();
  await center.getByRole('button', { name: 'مراجعة واعتماد' }).click();
  await center.getByRole('button', { name: 'فتح الفاتورة واعتماد الطلب' }).click();

  const invoice = await typeIn(program, 'purchase-invoice', 'مواد الفاتورة');
  await expect.poll(() => invoice.cell('الكمية').inputValue()).toBe('4');
  await invoice.find('المستودع', 'الرئيسي');
  await invoice.save(/PI-0001/);
  expect(await readOrder()).toMatchObject({ status: 'approved', invoiceState: 'saved', total: 4 * 2.5 });
  await program.ask('openSalesOrderInboxWindow');

  await center.getByRole('button', { name: 'تحديث الطلبات' }).click();
  await center.getByRole('button', { name: 'إعادة للمراجعة' }).click();
  await center.getByRole('button', { name: 'رفض' }).click();
  await center.getByRole('textbox', { name: 'سبب الرفض' }).fill('تأخر المورد');
  await center.getByRole('button', { name: 'تأكيد الرفض ومعالجة الفاتورة' }).click();
  await center.getByText('تم رفض الطلب').waitFor();
  expect(await readOrder()).toMatchObject({
    ...{ status: 'rejected', rejectionReason: 'تأخر المورد', invoiceId: null, invoiceState: 'deleted' },
  });
  expect(await program.ask('getPurchaseInvoices')).toMatchObject({ count: 0 });
});

test('a typed order shows that its invoice was deleted, and offers another one', async () => {
  const { keyboard } = program.surface;
  const message = program.surface.getByRole('alertdialog');
  await program.ask('openPurchaseInvoiceWindow');
  await message.getByRole('button', { name: 'موافق' }).click(); // of the invoice before
  await program.ask('openSalesOrderInboxWindow');
  const center = await program.window('sales-order-inbox');
  const press = (name: string) => center.getByRole('button', { name, exact: true }).click();
  await press('طلب جديد');
  for (const text of ['شركة الغذاء', 'SYP', '', 'أرز بسمتي', 'كيس', '4', '9', '1']) {
    await keyboard.type(text);
    await keyboard.press('Enter');
  }
  await keyboard.press('Control+s');
  await press('مراجعة واعتماد');
  await press('فتح الفاتورة واعتماد الطلب');
  const invoice = await typeIn(program, 'purchase-invoice', 'مواد الفاتورة');
  await expect.poll(() => invoice.cell('الكمية').inputValue()).toBe('4');
  await invoice.find('المستودع', 'الرئيسي');
  await invoice.save(/PI-/);
  expect(await readOrder()).toMatchObject({ total: 4 * 9 - 1, lines: [{ quantity: 4, discount: 1 }] });

  await program.ask('openSalesOrderInboxWindow');
  await press('فتح فاتورة المشتريات');
  await expect.poll(() => invoice.cell('الكمية').inputValue()).toBe('4.00');
  await message.getByRole('button', { name: 'موافق' }).click(); // the opened invoice outlasts it
  expect(await invoice.cell('الكمية').inputValue()).toBe('4.00');
  await invoice.page.getByRole('button', { name: 'حذف', exact: true }).click();
  await invoice.page.getByRole('button', { name: 'تأكيد الحذف' }).click();
  await expect.poll(async () => (await readOrder())?.invoiceState).toBe('deleted');
  await program.ask('openSalesOrderInboxWindow');
  await center.getByRole('button', { name: 'إنشاء فاتورة بديلة' }).waitFor();
});
