import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../testing/invoices.ts';
import { saveMaterial } from '../../masters/testing/cards.ts';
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

test('a price is that of the asked unit, in the currency of the invoice, or none', async () => {
  const units = { unitName: 'كغ', unit2Name: 'كيس', unit2Factor: '50' };
  const { id: materialId } = await saveMaterial({ materialNumber: 'R', materialName: 'رز', ...units });
  await company.query(`INSERT INTO currency_rate_bulletins (currency_id, rate_date, equivalent_rate, exchange_rate)
    SELECT id, '2026-05-01', 40, 0.025 FROM currencies WHERE currency_name = N'TRY'`);
  const lira = { currencyName: 'TRY', equivalentRate: '40', exchangeRate: '0.025' };
  const rice = [line('رز', 10, 2000, { unit: 'كيس' })];
  await saveInvoiceOf('purchase-invoice', { ...lira, properties: ['affectsLastPurchasePrice'], rows: rice });
  const ask = (request: object) =>
    suggest({ materialId, documentType: 'purchase', invoiceDate: '2026-05-20', ...request });
  const inDollars = { currencyName: 'USD' };
  expect(await ask({ unitName: 'كيس', currencyName: 'TRY' })).toEqual({ price: 2000, currencyName: 'TRY' });
  expect(await ask({ unitName: 'كغ', ...inDollars })).toEqual({ price: 2000 / 50 / 40, currencyName: 'USD' });
  expect(await ask({ unitName: 'كغ', ...inDollars, invoiceDate: '2026-04-30' })).toBeNull();
  expect(await ask({ unitName: 'طرد' })).toBeNull();

  const sold = { ...lira, properties: ['affectsCustomerPrice' as const] };
  await saveInvoiceOf('sales-invoice', { ...sold, rows: [line('رز', 1, 2400, { unit: 'كيس' })] });
  const forCustomer = { documentType: 'sales', ...inDollars };
  expect(await ask({ ...forCustomer, unitName: 'كيس' })).toEqual({ price: 2400 / 40, currencyName: 'USD' });
  expect(await ask({ ...forCustomer, unitName: 'كغ' })).toEqual({ price: 1, currencyName: 'USD' });
});
