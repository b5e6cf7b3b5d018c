import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../testing/invoices.ts';
import { getInvoiceSuggestedPrice } from './invoice-prices.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
});
afterAll(() => company.close());

const suggest = (request: object = {}) =>
  getInvoiceSuggestedPrice({
    materialId: '1',
    partyName: ' سامر ',
    unitName: 'قطعة',
    documentType: 'sales',
    ...request,
  });

test('the last price for a customer is suggested, or else the last purchase price', async () => {
  expect(await suggest()).toBeNull();
  await saveInvoiceOf('purchase-invoice', { invoiceDate: '2026-05-10', rows: [line('شاي', 90, 2)] });
  expect(await suggest()).toBeNull();
  const purchase = await saveInvoiceOf('purchase-invoice', {
    properties: ['affectsLastPurchasePrice'],
    rows: [line('شاي', 1, 2.5), line('شاي', 9, 3)],
  });
  expect(await suggest()).toEqual({ price: 3, currencyName: 'USD' });

  const remembered = { properties: ['affectsCustomerPrice' as const] };
  await saveInvoiceOf('sales-invoice', { ...remembered, rows: [line('شاي', 1, 5), line('شاي', 1, 6)] });
  await saveInvoiceOf('sales-invoice', {
    ...remembered,
    invoiceDate: '2026-05-13',
    rows: [line('شاي', 1, 60, { unit: 'كرتونة' })],
  });
  expect(await suggest()).toEqual({ price: 6, currencyName: 'USD' });
  expect(await suggest({ unitName: '' })).toEqual({ price: 6, currencyName: 'USD' });
  expect(await suggest({ unitName: 'كرتونة' })).toEqual({ price: 60, currencyName: 'USD' });
  expect(await suggest({ partyName: 'غيره' })).toEqual({ price: 3, currencyName: 'USD' });
  expect(await suggest({ documentType: 'purchase' })).toEqual({ price: 3, currencyName: 'USD' });
  expect(await suggest({ materialId: 'x' })).toBeNull();

  await saveInvoiceOf('sales-invoice', { ...remembered, rows: [line('شاي', 1, 7)] });
  expect(await suggest()).toEqual({ price: 7, currencyName: 'USD' });
  // Whatever is saved last decides, also an older invoice.
  const again = {
    id: purchase.id,
    properties: ['affectsLastPurchasePrice' as const],
    invoiceDate: '2026-05-01',
  };
  await saveInvoiceOf('purchase-invoice', { ...again, rows: [line('شاي', 10, 4)] });
  expect(await suggest({ documentType: 'purchase' })).toEqual({ price: 4, currencyName: 'USD' });
  const cash = {
    supplier: '',
    properties: ['affectsCustomerPrice' as const, 'hideCustomerAccount' as const],
  };
  await saveInvoiceOf('sales-invoice', { ...cash, rows: [line('شاي', 1, 99)] });
  expect(await suggest()).toEqual({ price: 7, currencyName: 'USD' });
  expect(await company.query('SELECT COUNT(*) AS seen FROM invoice_price_observations')).toEqual([
    { seen: 8 },
  ]);
});
