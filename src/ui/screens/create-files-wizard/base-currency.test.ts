import { expect, test } from 'vitest';
import { typeAhead } from '../../controls/type-ahead.ts';
import { baseCurrencyOf, completeBaseCurrency, findNextCurrencyMatch } from './base-currency.ts';

const codes = ['EUR', 'USD', 'SYP', 'TRY', 'JPY'];

test.each([
  { query: 'دولار', start: -1, found: 'USD' },
  { query: 'ليرة', start: -1, found: 'SYP' },
  { query: 'ليرة', start: 2, found: 'TRY' },
  { query: 'ليرة', start: 3, found: 'SYP' }, // round to the first again
  { query: '€', start: 4, found: 'EUR' },
  { query: 'YEN', start: -1, found: 'JPY' },
  { query: ' ', start: 0, found: undefined },
  { query: 'xyz', start: 0, found: undefined },
])('"$query" after $start finds $found', ({ query, start, found }) => {
  expect(codes[findNextCurrencyMatch(codes, query, start)]).toBe(found);
});

test('letters make a word, repeat to step on, and begin again after a pause or a dead end', () => {
  let typed = { text: '', at: 0 };
  let marked = 0;
  const type = (letter: string, at: number) => {
    const next = typeAhead(typed, letter, at, marked, (text, after) =>
      findNextCurrencyMatch(codes, text, after),
    );
    typed = next.typed;
    if (next.index >= 0) marked = next.index;
    return codes[marked];
  };
  expect(type('ل', 1000)).toBe('SYP');
  expect(type('ل', 1500)).toBe('TRY');
  expect(type('t', 3000)).toBe('TRY'); // the only one: round to itself
  expect(type('u', 3200)).toBe('TRY'); // "tu", as in Turkish
  expect(type('j', 3400)).toBe('JPY'); // "tuj" leads nowhere
  expect(type('u', 5000)).toBe('USD');
});

test('the base currency takes everything from the catalogue', () => {
  expect(baseCurrencyOf('JPY')).toMatchObject({
    currencyName: 'JPY',
    currencyLatinName: 'Japanese Yen',
    currencyPartsName: 'جزء',
    currencyPartsPrecision: '1',
    currencyRate: '1',
  });
});

test('what was emptied comes from the catalogue again, what was typed stays', () => {
  const dinar = baseCurrencyOf('JOD');
  const typed = { ...dinar, currencyLatinName: ' ', currencyPartsPrecision: '', currencyPartsName: 'فلس' };
  expect(completeBaseCurrency(typed)).toEqual({ ...dinar, currencyPartsName: 'فلس' });
});
