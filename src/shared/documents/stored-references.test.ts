import { expect, test } from 'vitest';
import { DOCUMENT_PATTERN_GROUP_BY_TYPE } from './document-patterns.ts';
import { getCurrencyCacheKey } from './stored-references.ts';

test('a currency has one key, however it is written', () => {
  expect(['usd', ' Dollar ', ''].map((currencyName) => getCurrencyCacheKey({ currencyName }))).toEqual([
    'USD',
    'USD',
    '',
  ]);
});

test('every pattern type has its group', () => {
  expect(DOCUMENT_PATTERN_GROUP_BY_TYPE).toMatchObject({
    salesReturn: 'invoices',
    endingInventory: 'standardInvoices',
    journal: 'vouchers',
  });
});
