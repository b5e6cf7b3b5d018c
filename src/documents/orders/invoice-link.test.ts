/*
 * Checks on a test company's database how sales orders follow the invoices made from them. Orders
 * are put into sales_order_inbox by plain SQL, invoices are saved and deleted through the
 * application's own functions, and the stored payload is then read back to see what those wrote
 * into it. One company serves the whole run, so orders and invoices left by a test are still there
 * for the next ones.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { withActiveCompanyClient, withCompanyTransaction } from '../../data/clients.ts';
import { deleteSqlServerDocument } from '../../data/saving/save-path.ts';
import { deleteInvoice } from '../invoices/save-invoice.ts';
import { updateOrderInboxFromInvoice } from './invoice-link.ts';
import { listOrders } from './list-orders.ts';
import { setReviewedOrderStatus } from './review-orders.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../testing/invoices.ts';

let company: TestCompany;
// Besides opening the company, this buys 100 of the item before a test sells it.
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  await saveInvoiceOf('purchase-invoice', { rows: [line('شاي', 100, 3)] });
});
afterAll(() => company.close());

/**
 * ofTheConnector stands for whatever a source may add: followInvoice doesn't know the key and must
 * carry it through. The two guids survive only while the names beside them equal those of the
 * invoice.
 */
const order = {
  customerGuid: 'c-1',
  customerName: 'سامر',
  requestedDate: '2026-10-10',
  lines: [{ itemGuid: 'i-1', itemName: 'شاي', unit: 'قطعة', quantity: 2, unitPrice: 40 }],
  ofTheConnector: 7,
};

async function receive(payload: string): Promise<number> {
  // The placeholders are out of order: the payload is $1 although its column comes last.
  const [row] = await company.query(
    `INSERT INTO sales_order_inbox (customer_name, currency_code, order_payload) VALUES ($2, $3, $1) RETURNING id`,
    [payload, 'سامر', 'USD'],
  );
  return Number(row?.id);
}

/**
 * Parses the stored text itself instead of going through listOrders, so the assertions see exactly
 * what was written.
 */
async function readOrder(id: number): Promise<unknown> {
  const [row] = await company.query('SELECT order_payload FROM sales_order_inbox WHERE id = $1', [id]);
  return JSON.parse(String(row?.order_payload));
}

test('an order follows its invoice until that is deleted', async () => {
  const orderId = await receive(JSON.stringify(order));
  const form = {
    notes: 'تاريخ التسليم المطلوب: 2026-10-10\nبسرعة',
    rows: [line('شاي', 3, 40, { discountValue: 10, additionValue: 1 })],
    adjustmentRows: [{ account: '34', discount: 5, addition: 2 }],
  };
  // The delivery date in the first line of the notes equals requestedDate, so only the second line
  // reaches the order.
  const { id } = await saveInvoiceOf('sales-invoice', { ...form, orderId });
  const invoiceId = String(id);
  // The line comes to 3 × 40 − 10 + 1 = 111, and the general discount and addition make it 111 − 5
  // + 2 = 108.
  expect(await readOrder(orderId)).toMatchObject({
    ...order,
    notes: 'بسرعة',
    discount: 5,
    allowance: 2,
    lines: [{ itemGuid: 'i-1', itemName: 'شاي', quantity: 3, unitPrice: 40, discount: 10, allowance: 1 }],
    invoiceId,
    invoiceState: 'saved',
    invoiceTotal: 120 - 10 + 1 - 5 + 2,
  });

  // No orderId this time: the order is found by the id of the invoice.
  await saveInvoiceOf('sales-invoice', { ...form, id, rows: [line('شاي', 4, 40)] });
  expect(await readOrder(orderId)).toMatchObject({
    invoiceState: 'edited',
    lines: [{ quantity: 4, discount: 0 }],
  });

  // Both directions of the link are exclusive. A linked invoice can't take a second order, and a
  // new invoice can't take an order that has one.
  const other = await receive(JSON.stringify(order));
  await expect(saveInvoiceOf('sales-invoice', { ...form, id, orderId: other })).rejects.toThrow(
    'هذه الفاتورة مرتبطة بطلب آخر',
  );
  await expect(saveInvoiceOf('sales-invoice', { ...form, orderId })).rejects.toThrow(
    'الطلب مرتبط بفاتورة أخرى بالفعل',
  );

  await deleteSqlServerDocument('sales-invoice', id);
  expect(await readOrder(orderId)).toMatchObject({
    invoiceId: null,
    lastInvoiceId: invoiceId,
    invoiceState: 'deleted',
    invoiceDeletedAt: expect.any(String) as string,
    ofTheConnector: 7,
  });
  // Deleting has freed the order, so the same request that was refused above now passes.
  expect(await saveInvoiceOf('sales-invoice', { ...form, orderId })).toBeTruthy();
});

test('an order that its source has changed is not written back to what it was', async () => {
  const orderId = await receive(JSON.stringify(order));
  // contentState is only worked out when a single order is asked for by its id.
  const read = async () => {
    const [listed] = await withActiveCompanyClient((client) => listOrders(client, 'sales', { id: orderId }));
    return listed?.contentState;
  };
  const filledFrom = await read();
  await setReviewedOrderStatus('sales', { id: orderId, status: 'approved' });
  // A review changes the status but not the content, so a form filled before the approval may
  // still be saved.
  expect(await read()).toBe(filledFrom);

  const changed = { ...order, notes: 'أكثر', lines: [{ ...order.lines[0], quantity: 80 }] };
  const payload = JSON.stringify(changed);
  // Plays the source that sends the order again while the form is open.
  await company.query('UPDATE sales_order_inbox SET order_payload = $2 WHERE id = $1', [orderId, payload]);
  await expect(saveInvoiceOf('sales-invoice', { orderId, orderState: filledFrom! })).rejects.toThrow(
    'تغيّر الطلب بعد أن عُبئت منه هذه الفاتورة',
  );
  // toEqual rather than toMatchObject: the refused save must not have added a single key.
  expect(await readOrder(orderId)).toEqual(changed);
  // Passes only if the state from the listed record equals the one lockForInvoice gets from the
  // payload.
  const { id } = await saveInvoiceOf('sales-invoice', { orderId, orderState: (await read())! });
  expect(await readOrder(orderId)).toMatchObject({ invoiceId: String(id) });
  await saveInvoiceOf('sales-invoice', { id, orderId, orderState: filledFrom! }); // no longer its first save
});

test('long notes of an order stay whole in its invoice, and in the order', async () => {
  // Exactly the limit for an order's notes. With the date line the invoice's notes are longer, so
  // cutting before that line is removed would lose the end.
  const notes = 'ن'.repeat(2000);
  const orderId = await receive(JSON.stringify({ ...order, notes }));
  const ofInvoice = `تاريخ التسليم المطلوب: 2026-10-10\n${notes}`;
  const { id } = await saveInvoiceOf('sales-invoice', { orderId, notes: ofInvoice });
  const [row] = await company.query('SELECT notes FROM sales_invoices WHERE id = $1', [id]);
  expect(row?.notes).toBe(ofInvoice);
  expect(await readOrder(orderId)).toMatchObject({ notes });
});

test('orders from outside that nobody can read stop no sale', async () => {
  // One payload is cut off JSON, the other valid JSON but no object. Saving and deleting an
  // unlinked invoice must get past both; only naming such an order fails.
  const broken = await receive('{"invoiceId":');
  await receive('[]');
  const { id } = await saveInvoiceOf('sales-invoice');
  await expect(saveInvoiceOf('sales-invoice', { id, orderId: broken })).rejects.toThrow(
    'لم يتم العثور على الطلب المرتبط بالفاتورة',
  );
  await deleteSqlServerDocument('sales-invoice', id);
});

test('an invoice that was saved before can be linked later, and goes only with its order', async () => {
  const orderId = await receive(JSON.stringify(order));
  const { id } = await saveInvoiceOf('sales-invoice');
  const invoice = {
    ...{ id, supplier: 'سامر', currencyName: 'USD', notes: '' },
    rows: [line('شاي', 10, 3, { discountPercent: 10 })],
    adjustmentRows: [{ discountPercent: 10 }],
  };
  // Calls the update directly, so the invoice is just what is written above, without a
  // totalForeign.
  const link = (kind: 'sales' | 'purchase', named: object) =>
    withCompanyTransaction(company.databaseName, (client) =>
      updateOrderInboxFromInvoice(client, kind, { ...named, invoice }),
    );
  expect(await link('sales', {})).toBeNull();
  expect(await link('purchase', {})).toBeNull();
  expect(await link('sales', { orderId })).toBe(orderId);
  // The row gives 10 × 3 − 3 = 27. The general 10 % is taken from these 27, not from 30, hence 2.7
  // and a total of 24.3.
  expect(await readOrder(orderId)).toMatchObject({ discount: 2.7, invoiceTotal: 30 - 3 - 2.7 });

  // A wrong expected order stops the deletion, and the link stays as it was.
  await expect(deleteInvoice('sales-invoice', id, { expectedOrderId: orderId + 1 })).rejects.toThrow(
    'تغير ارتباط الفاتورة بالطلب',
  );
  expect(await readOrder(orderId)).toMatchObject({ invoiceId: String(id) });
  expect(await deleteInvoice('sales-invoice', id, { expectedOrderId: orderId })).toBeTruthy();
  // The invoice is gone by now; with allowMissingInvoice that is answered with an empty number.
  expect(await deleteInvoice('sales-invoice', id, { allowMissingInvoice: true })).toMatchObject({
    invoiceNumber: '',
  });
});
