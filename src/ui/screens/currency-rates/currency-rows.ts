/** The company's currencies as rows to type in, with some for new ones. */

import type { Currency } from '../../../contract/records.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { cleanText } from '../../../shared/values.ts';
import { keepTyped } from '../../kits/record-card/records.ts';

export interface CurrencyRow {
  /** Of a stored currency its id; new ones count down from -1. */
  id: number;
  currencyName: string;
  latinName: string;
  symbol: string;
  partsName: string;
  latinPartsName: string;
  partsPrecision: string;
  rate: string;
  exchangeRate: string;
  isBase: boolean;
}

export const blankCurrencyRow = (id: number): CurrencyRow => ({
  id: -id,
  currencyName: '',
  latinName: '',
  symbol: '',
  partsName: '',
  latinPartsName: '',
  partsPrecision: '',
  rate: '',
  exchangeRate: '',
  isBase: false,
});

/** The table never looks shorter. */
const LEAST_ROWS = 7;

/**
 * Stored currencies are shown as the host has them now, with what was typed since they were read; and so are new ones. No row that
 * is known changes its place: somebody may be typing in it.
 */
export function currencyRows(
  currencies: readonly Currency[],
  before: readonly CurrencyRow[] = [],
  read: readonly Currency[] = [],
): CurrencyRow[] {
  const stored = currencies.map((currency) => {
    const [row, asRead] = [before, read].map((rows) => rows.find(({ id }) => id === currency.id));
    return row && asRead ? keepTyped<CurrencyRow>(currency, asRead, row) : currency;
  });
  const placeOf = ({ id }: CurrencyRow) => before.findIndex((row) => row.id === id);
  const known = stored.filter((row) => placeOf(row) >= 0).sort((one, other) => placeOf(one) - placeOf(other));
  const added = stored.filter((row) => placeOf(row) < 0);
  const typed = before.filter((row) => row.id < 0 && isTyped(row));
  const missing = Math.max(0, LEAST_ROWS - currencies.length - typed.length);
  const last = Math.min(0, ...typed.map(({ id }) => id));
  const blank = Array.from({ length: missing }, (_, index) => blankCurrencyRow(index + 1 - last));
  return [...known, ...typed, ...added, ...blank];
}

const typedFields = [
  'currencyName',
  'latinName',
  'symbol',
  'partsName',
  'latinPartsName',
  'partsPrecision',
  'rate',
  'exchangeRate',
] as const;

export const isTyped = (row: CurrencyRow): boolean =>
  typedFields.some((field) => cleanText(row[field]) !== '');

/** What "موافق" saves: stored rows that differ from what was read, then the new ones. */
export function rowsToSave(
  rows: readonly CurrencyRow[],
  read: readonly Currency[],
): (CurrencyRow & { keepsRates: boolean })[] {
  const before = new Map(read.map((currency) => [currency.id, currency]));
  const differs = (row: CurrencyRow, fields: readonly (typeof typedFields)[number][]) => {
    const stored = before.get(row.id);
    return stored ? fields.some((field) => row[field] !== stored[field]) : isTyped(row);
  };
  return rows
    .filter((row) => differs(row, typedFields))
    .map((row) => ({ ...row, keepsRates: !differs(row, ['rate', 'exchangeRate']) }));
}

/** The currency of the world's list that the company keeps under some name or symbol of its own. */
export const isKnownAs = (
  { currencyName, latinName, symbol }: Pick<Currency, 'currencyName' | 'latinName' | 'symbol'>,
  template: { currencyName: string; latinName: string; symbol: string },
): boolean => {
  const names = [normalizeKey(currencyName), normalizeKey(latinName)];
  return (
    names.includes(normalizeKey(template.currencyName)) ||
    names.includes(normalizeKey(template.latinName)) ||
    (symbol !== '' && symbol === template.symbol)
  );
};
