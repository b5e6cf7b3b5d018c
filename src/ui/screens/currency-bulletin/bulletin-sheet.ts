/** The sheet of a day's rates: the company's currencies, and lines for new ones. */

import { cleanText } from '../../../shared/values.ts';

export interface SheetRow {
  id: number;
  /** Null for a line that is typed anew. */
  currencyId: number | null;
  currencyName: string;
  /** Its rates are 1. */
  isBase: boolean;
  exchangeRate: string;
  equivalentRate: string;
}

/** A sheet never looks shorter. */
const LEAST_ROWS = 6;

export const blankSheetRow = (id: number): SheetRow => ({
  id,
  currencyId: null,
  currencyName: '',
  isBase: false,
  exchangeRate: '',
  equivalentRate: '',
});

export function sheetOf(rows: readonly Omit<SheetRow, 'id'>[]): SheetRow[] {
  const filled = rows.map(({ currencyId, currencyName, isBase, exchangeRate, equivalentRate }, index) => ({
    id: index + 1,
    ...{ currencyId, currencyName, isBase, exchangeRate, equivalentRate },
  }));
  const missing = Math.max(0, LEAST_ROWS - filled.length);
  return [
    ...filled,
    ...Array.from({ length: missing }, (_, index) => blankSheetRow(filled.length + index + 1)),
  ];
}

const texts = ({ currencyName, exchangeRate, equivalentRate }: SheetRow) =>
  [currencyName, exchangeRate, equivalentRate].map(cleanText);

/** The others hold since an earlier day, and go on doing so when that one is corrected. */
export const typedRows = (rows: readonly SheetRow[], read: readonly SheetRow[]): SheetRow[] => {
  const before = new Map(read.map((row) => [row.id, texts(row).join('|')]));
  return rows.filter((row) => texts(row).join('|') !== (before.get(row.id) ?? '||'));
};

export const findUnfinishedRow = (rows: readonly SheetRow[]): SheetRow | undefined =>
  rows.find((row) => texts(row).some((text) => text === ''));

export function savedMessage(count: number): string {
  if (count === 1) return 'تم حفظ سعر عملة واحدة';
  if (count === 2) return 'تم حفظ أسعار عملتين';
  return `تم حفظ أسعار ${count} ${count >= 3 && count <= 10 ? 'عملات' : 'عملة'}`;
}
