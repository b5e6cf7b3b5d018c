/*
 * Checks how currency names are recognised, labelled, searched and put into option lists. Names
 * and symbols come from the platform's Intl data, so the expected Arabic texts and the sorting
 * depend on the locale data of the runtime. Importing the catalogue describes every known code
 * before the first test runs.
 */
import { expect, test } from 'vitest';
import {
  currencyOptionLabel,
  currencyOptionsWithBase,
  currencySearchKey,
  findIsoCurrency,
  normalizeCurrencyCode,
} from './currencies.ts';
import { CURRENCY_RECORDS_BY_CODE, ISO_CURRENCY_CODES } from './currency-catalogue.ts';

test('the catalogue knows codes and their old names', () => {
  expect(findIsoCurrency(' us dollar ')?.code).toBe('USD');
  // The yen has no decimals, hence 10 to the power 0 parts.
  expect(findIsoCurrency('JPY')).toMatchObject({ partsPrecision: '1', symbol: '¥' });
  expect(findIsoCurrency('دينار')).toBeNull();
});

test('a label keeps what was typed and adds the Arabic name', () => {
  expect(currencyOptionLabel('dollar')).toBe('dollar — دولار أمريكي');
  expect(currencyOptionLabel(' نقاط ')).toBe('نقاط');
});

test('new currencies start from records in the order of their Arabic names', () => {
  const names = [...CURRENCY_RECORDS_BY_CODE.values()].map((currency) => currency.latinName);
  expect(names).toEqual(names.toSorted(new Intl.Collator('ar').compare));
  // Key order matters as well: a Map keeps the order of insertion, which is that of the sorted
  // catalogue.
  expect([...CURRENCY_RECORDS_BY_CODE.keys()]).toEqual(ISO_CURRENCY_CODES);
  expect(CURRENCY_RECORDS_BY_CODE.get('EUR')).toMatchObject({ currencyName: 'EUR', partsPrecision: '100' });
});

test('searching forgives marks and letter case', () => {
  expect(currencySearchKey(' Peso Boliviáno ')).toBe('peso boliviano');
  expect(currencySearchKey('دُولار')).toBe('دولار');
});

test.each([
  {
    list: [{ currencyName: 'EUR' }, { currencyName: 'SYP', isBase: true }],
    fallback: 'USD',
    options: ['SYP', 'EUR'],
  },
  { list: [{ currencyName: ' EUR ' }, { currencyName: 'EUR' }], fallback: 'SYP', options: ['SYP', 'EUR'] },
  { list: [{ currencyName: 'EUR' }], fallback: '', options: ['EUR'] },
  { list: [], fallback: '', options: ['USD'] },
])('options of $list with fallback "$fallback" are $options', ({ list, fallback, options }) => {
  // The default is the base currency, else the fallback, else the first one listed, else USD; it
  // leads the options and is not repeated.
  expect(currencyOptionsWithBase(list, fallback)).toEqual({
    defaultCurrencyName: options[0],
    currencyOptions: options,
  });
});

test('an empty name is the fallback, the word dollar the code', () => {
  expect(normalizeCurrencyCode(' ', 'EUR')).toBe('EUR');
  expect(normalizeCurrencyCode('Dollar')).toBe('USD');
});
