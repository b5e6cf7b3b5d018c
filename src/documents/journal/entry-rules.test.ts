import { expect, test } from 'vitest';
import type { EntryLineForm } from '../../contract/journal-records.ts';
import { credit, debit, entryForm } from '../testing/entries.ts';
import { getEntryRates, validateLocalJournalPayload } from './entry-rules.ts';

const euro = { currencyName: 'EUR', equivalentRate: '0.9090909091', exchangeRate: '1.1' };
/** In books that are kept in pounds. */
const dollar = { currencyName: 'USD', equivalentRate: '0.0000689655', exchangeRate: '14500' };

const entries: { name: string; rows: EntryLineForm[]; isBalanced: boolean }[] = [
  { name: 'half a hundredth passes', rows: [debit('131', 100), credit('41', 99.996)], isBalanced: true },
  { name: 'a hundredth does not', rows: [debit('131', 100), credit('41', 99.99)], isBalanced: false },
  {
    name: 'each line counts at its own rate',
    rows: [debit('131', 100, euro), credit('41', 110)],
    isBalanced: true,
  },
  {
    name: 'an amount that was converted into dollars and lost its last digits',
    rows: [debit('221', (100007 / 14500).toFixed(6), dollar), credit('131', 100007)],
    isBalanced: true,
  },
  {
    name: 'a hundredth of a dollar is no last digit',
    rows: [debit('221', 6.89, dollar), credit('131', 100007)],
    isBalanced: false,
  },
  {
    name: 'lines without an account or an amount count for nothing',
    rows: [debit('131', 5), debit('', 3), credit('41', 5), credit('42', '')],
    isBalanced: true,
  },
];

test.each(entries)('$name', ({ rows, isBalanced }) => {
  const check = () => validateLocalJournalPayload(entryForm({ rows }));
  if (isBalanced) check();
  else expect(check).toThrow('القيد غير متوازن بالعملة الأساسية');
});

test('half a pair of rates is completed from its other half, never from another pair', () => {
  const ofEntry = { equivalentRate: 0.8, exchangeRate: 1.25 };
  expect(getEntryRates({ equivalentRate: '40', exchangeRate: '' }, ofEntry)).toEqual({
    equivalentRate: 40,
    exchangeRate: 1 / 40,
  });
  expect(getEntryRates({}, ofEntry)).toEqual(ofEntry);
  expect(getEntryRates({}, {})).toEqual({ equivalentRate: 1, exchangeRate: 1 });
});
