import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import type { DocumentListOptions } from '../../contract/document-lists.ts';
import { markInvoicePrinted } from '../printed-copies.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../testing/invoices.ts';
import { readInvoices } from './read-invoices.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
});
afterAll(() => company.close());

const tea = { id: 1, name: 'شاي' };
const sugar = { id: 2, name: 'سكر' };

test('a window learns what a warehouse holds, and which invoices hold a material', async () => {
  const other = { warehouse: 'المعرض' };
  await saveInvoiceOf('purchase-invoice', {
    rows: [line('شاي', 50, 3, { giftQuantity: 2 }), line('شاي', 7, 3, other), line('سكر', 5, 2)],
  });
  await saveInvoiceOf('purchase-invoice', { rows: [line('شاي', 2, 30, { unit: 'كرتونة' })] });
  await saveInvoiceOf('purchase-invoice', { documentStatus: 'draft' });
  const sale = await saveInvoiceOf('sales-invoice', { rows: [line('شاي', 4, 5), line('سكر', 1, 5)] });
  await company.query(
    'UPDATE sales_invoice_lines SET material_id = NULL WHERE invoice_id = $1 AND material_id = 2',
    [sale.id],
  );

  const read = (kind: 'purchase-invoice' | 'sales-invoice', options: DocumentListOptions) =>
    readInvoices(company.databaseName, kind, options);
  const stockOf = async (kind: Parameters<typeof read>[0], stock: Partial<DocumentListOptions['stock']>) =>
    (await read(kind, { stock: { materials: [tea], warehouseName: '1 - الرئيسي', ...stock } })).stock?.map(
      ({ materialId, itemName, unit, quantity }) => [materialId, itemName, unit, quantity],
    );
  expect(await stockOf('purchase-invoice', {})).toEqual([
    [1, 'شاي', 'قطعة', 52],
    [1, 'شاي', 'كرتونة', 2],
  ]);
  expect(await stockOf('purchase-invoice', { warehouseName: 'المعرض' })).toEqual([[1, 'شاي', 'قطعة', 7]]);
  expect(await stockOf('purchase-invoice', { warehouseName: '', exceptId: '2' })).toEqual([
    [1, 'شاي', 'قطعة', 59],
  ]);
  expect(await stockOf('purchase-invoice', { warehouseName: 'غيره' })).toEqual([]);
  expect(await stockOf('sales-invoice', { materials: [tea, sugar] })).toEqual([
    [null, 'سكر', 'قطعة', -1],
    [1, 'شاي', 'قطعة', -4],
  ]);

  expect(await read('purchase-invoice', { holding: [sugar] })).toMatchObject({
    count: 1,
    invoices: [{ invoiceNumber: 'PI-0001', rows: [{ item: 'سكر', quantity: '5' }] }],
  });
  expect((await read('sales-invoice', { holding: [sugar] })).invoices[0]?.rows).toHaveLength(1);
});

test('printed copies are counted, and nothing else', async () => {
  const { id } = await saveInvoiceOf('purchase-invoice');
  expect(await markInvoicePrinted({ id, variant: 'purchase' })).toEqual({ printCount: 1 });
  expect(await markInvoicePrinted({ id: String(id), variant: 'purchase' })).toEqual({ printCount: 2 });
  expect(await markInvoicePrinted({ id: 99, variant: 'returnSales' })).toEqual({ printCount: 0 });
  expect(await markInvoicePrinted({ id, variant: 'opening' as never })).toEqual({ printCount: 0 });
  expect(await markInvoicePrinted({ id, variant: 'transfer' as never })).toEqual({ printCount: 0 });
});

test('an order is offered the newest invoices that belong to no other order', async () => {
  const [first, second, third] = [
    await saveInvoiceOf('sales-invoice'),
    await saveInvoiceOf('sales-invoice'),
    await saveInvoiceOf('sales-invoice'),
  ];
  for (const [id, invoice] of [first, second].entries()) {
    await company.query(
      `INSERT INTO sales_order_inbox (customer_name, currency_code, order_payload, linked_invoice_id)
       VALUES ($1, $2, $3, $4)`,
      [`زبون ${id}`, 'USD', '{}', String(invoice.id)],
    );
  }
  const rows = await company.query('SELECT id FROM sales_order_inbox ORDER BY id');
  const offered = async (search: string) => {
    const forOrder = { id: Number(rows[0]?.id), search };
    const { invoices } = await readInvoices(company.databaseName, 'sales-invoice', { forOrder });
    return invoices.map(({ id }) => id);
  };
  const all = await offered('');
  expect(all).toContain(first.id); // its own
  expect(all).not.toContain(second.id);
  expect(await offered(third.invoiceNumber.toLowerCase())).toEqual([third.id]);
  expect(await offered("' OR 1 = 1 --")).toEqual([]);
});
