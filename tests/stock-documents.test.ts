/** Opening stock and a transfer through the whole program, and what a sale makes of them. */
import { afterEach, beforeEach, expect, test } from 'vitest';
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

test('what the books begin with is moved to the showroom and sold there, and no more than that', async () => {
  await program.ask('openBeginningInventoryWindow');
  const opening = await typeIn(program, 'beginning-inventory', 'مواد أول المدة');
  await opening.find('المستودع', 'الرئيسي');
  await opening.type('11', '10', '6');
  await opening.save(/BI-0001/);

  await program.ask('openTransferOperationWindow');
  const transfer = await typeIn(program, 'transfer-operation', 'مواد المناقلة');
  await transfer.find('من المستودع', 'الرئيسي');
  await transfer.find('إلى المستودع', 'المعرض');
  await transfer.type('11', '11');
  await transfer.save(/رصيد أرز بسمتي في الرئيسي سيصبح سالباً/);
  await transfer.correct('الكمية', '4');
  await transfer.save(/TR-\d+/);

  await program.ask('openSalesInvoiceWindow');
  const sale = await typeIn(program, 'sales-invoice', 'مواد الفاتورة');
  await sale.find('العميل', 'الندى');
  await sale.find('المستودع', 'المعرض');
  await sale.type('11', '5', '9');
  await sale.page.getByRole('button', { name: 'حفظ', exact: true }).click();
  await sale.page.getByRole('status').getByText('المطلوب 5 كيس، والموجود 4 كيس').waitFor();
  await sale.correct('الكمية', '4');
  await sale.save(/SI-0001/);
  expect(await program.ask('getSalesInvoices', { show: { position: 1 } })).toMatchObject({
    invoices: [{ rows: [{ quantity: '4', unitCost: 6 }] }],
  });
});
