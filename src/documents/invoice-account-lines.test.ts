import { expect, test } from 'vitest';
import { getInvoiceAccountTotals, prepareInvoiceAccountLines } from './invoice-account-lines.ts';
import { calculateInvoiceDocument } from '../shared/documents/invoice-calculation.ts';

const bases = { discount: 200, addition: 200 };

test('lines without account or amount are dropped, the others keep their place and their own currency', () => {
  const record = {
    currencyName: 'USD',
    adjustmentRows: [
      { account: ' 34 - حسم ', discount: '10', discountPercent: 50 },
      { discountPercent: 20 },
      { account: '33', additionPercent: 5, currencyName: 'TRY', equivalentRate: '40', exchangeRate: 0.025 },
      { account: '33', discount: -4 },
    ],
  };
  const lines = prepareInvoiceAccountLines(record, bases);
  expect(lines).toMatchObject([
    { lineNo: 1, account: '34 - حسم', effectiveDiscount: 10, currencyName: 'USD', exchangeRate: 1 },
    { lineNo: 3, addition: 0, effectiveAddition: 200 * 0.05, currencyName: 'TRY', equivalentRate: 40 },
  ]);
  expect(getInvoiceAccountTotals(lines)).toEqual({ discount: 10, addition: 10 });
});

test('more than the whole is refused, even on a line that would be dropped', () => {
  expect(() => prepareInvoiceAccountLines({ adjustmentRows: [{ discountPercent: 150 }] }, bases)).toThrow(
    '100%',
  );
});

test('the total and the account lines take a percentage of the same amount', () => {
  const adjustmentRows = [{ account: '34', discountPercent: 10 }];
  const calculation = calculateInvoiceDocument({
    rows: [{ item: 'شاي', quantity: 1, price: 200, discountValue: 50 }],
    adjustmentRows,
    patternSnapshot: { invoiceProperties: ['discountDoesNotAffectItems'] },
    today: '2026-05-14',
  });
  const lines = prepareInvoiceAccountLines({ adjustmentRows }, calculation.generalBases);
  expect(getInvoiceAccountTotals(lines).discount).toBe(200 * 0.1);
  expect(calculation.total).toBe(200 - 50 - 20);
});
