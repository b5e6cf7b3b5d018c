/** The sheet of a day's rates: the company's currencies, and lines for new ones. */

import type { Currency, CurrencyBulletinRow } from '../../../contract/records.ts';
import { cleanText } from '../../../shared/values.ts';

export interface SheetRow {
  id: number;
  /** Null for a line that is typed anew. */
  currencyId: number | null;
  currencyName: string;
  exchangeRate: string;
  equivalentRate: string;
}

/** A sheet never looks shorter. */
const LEAST_ROWS = 6;

export const blankSheetRow = (id: number): SheetRow => ({
  id,
  currencyId: null,
  currencyName: '',
  exchangeRate: '',
  equivalentRate: '',
});

export function sheetOf(rows: readonly Omit<SheetRow, 'id'>[]): SheetRow[] {
  const filled = rows.map(({ currencyId, currencyName, exchangeRate, equivalentRate }, index) => ({
    id: index + 1,
    ...{ currencyId, currencyName, exchangeRate, equivalentRate },
  }));
  const missing = Math.max(0, LEAST_ROWS - filled.length);
  return [
    ...filled,
    ...Array.from({ length: missing }, (_, index) => blankSheetRow(filled.length + index + 1)),
  ];
}

/** Before the day's own rates are read, those of the cards. */
export const sheetOfCards = (currencies: readonly Currency[]): SheetRow[] =>
  sheetOf(
    currencies.map(({ id, currencyName, rate, exchangeRate }) => ({
      currencyId: id,
      currencyName,
      equivalentRate: rate,
      exchangeRate,
    })),
  );

const texts = ({ currencyName, exchangeRate, equivalentRate }: SheetRow) =>
  [currencyName, exchangeRate, equivalentRate].map(cleanText);

export const filledRows = (rows: readonly SheetRow[]): SheetRow[] =>
  rows.filter((row) => row.currencyId !== null || texts(row).some((text) => text !== ''));

/** A new currency needs its name and both rates. Those of the company are checked by the host. */
export const findUnfinishedRow = (rows: readonly SheetRow[]): SheetRow | undefined =>
  filledRows(rows).find((row) => row.currencyId === null && texts(row).some((text) => text === ''));

export function savedMessage(count: number): string {
  if (count === 1) return 'تم حفظ سعر عملة واحدة';
  if (count === 2) return 'تم حفظ أسعار عملتين';
  return `تم حفظ أسعار ${count} ${count >= 3 && count <= 10 ? 'عملات' : 'عملة'}`;
}

/** The history of a currency with what its card says, until it is read. */
export const historyOfCard = (
  { id, currencyName, rate, exchangeRate }: Currency,
  rateDate: string,
): CurrencyBulletinRow => ({
  id: null,
  currencyId: id,
  currencyName,
  rateDate,
  equivalentRate: rate,
  exchangeRate,
});
