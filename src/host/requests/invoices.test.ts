import { afterAll, beforeAll, expect, test } from 'vitest';
import { session } from '../../data/session.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { answerRequest } from './index.ts';

let host: TestDesktop;
beforeAll(() => {
  host = startTestDesktop();
  session.activeDatabase = null;
});
afterAll(() => host.main.close());

const refused = { ok: false, error: 'No open database' };

test.each([
  ['saveSalesInvoice', {}, refused],
  ['deleteReturnPurchaseInvoice', 1, refused],
  ['getSalesInvoices', { force: true }, { ...refused, count: 0, invoices: [] }],
  ['getPurchaseInvoice', 1, { ok: false, error: 'لا يوجد ملف مفتوح', count: 0, position: 1, invoice: null }],
  ['markInvoicePrinted', { id: 1, variant: 'sales' }, { ok: true, printCount: 0 }],
  ['getInvoiceSuggestedPrice', { materialId: 1 }, { ok: true, suggestion: null }],
])('without an open company: %s', async (name, argument, answer) => {
  expect(await answerRequest(host.main, name, argument)).toEqual(answer);
});
