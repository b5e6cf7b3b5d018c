/**
 * Documents as this desktop keeps them, and how reports read them: these work from the documents alone, without a server.
 * What a field lacks counts as nothing. No request asks for these reports: all windows show what the server holds.
 */
import { rateToBaseFromStored } from '../../shared/currencies/currency-rates.ts';
import { toIsoDate } from '../../shared/dates.ts';
import type { DocumentKind } from '../../shared/documents/document-kinds.ts';
import { normalizeKeyText } from '../../shared/lookup.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, isRecord } from '../../shared/values.ts';

export type LocalRecord = Record<string, unknown>;

export interface StoredEntry {
  record?: LocalRecord | null;
  deleted?: unknown;
}

/** The documents of one company by their kinds. */
export type LocalCollections = Partial<Record<DocumentKind, readonly StoredEntry[]>>;

/** Empty dates leave a period open. */
export interface LocalPeriod {
  fromDate?: unknown;
  toDate?: unknown;
}

/** The base currency converts nothing: it names the results, and has the rate 1. */
export interface LocalReportOptions extends LocalPeriod {
  baseCurrencyName?: unknown;
}

export const baseCurrencyOf = ({ baseCurrencyName }: LocalReportOptions): string =>
  cleanText(baseCurrencyName) || 'USD';

export const recordRows = (entries: readonly (StoredEntry | null | undefined)[] = []): LocalRecord[] =>
  entries.flatMap((entry) => (entry && !entry.deleted && isRecord(entry.record) ? [entry.record] : []));

export const byId = (records: readonly LocalRecord[]): Map<string, LocalRecord> =>
  new Map(records.map((record) => [cleanText(record.id), record]));

export const linesOf = (record: LocalRecord, list = 'rows'): LocalRecord[] => {
  const lines = record[list];
  return Array.isArray(lines) ? lines.filter(isRecord) : [];
};

/** The first field that is there at all, be it empty. */
export function firstPresent(record: LocalRecord, ...names: string[]): unknown {
  for (const name of names) if (record[name] != null) return record[name];
  return undefined;
}

export const firstText = (...values: unknown[]): string => values.map(cleanText).find(Boolean) ?? '';

/** Null for what is missing, and for what is no number. */
export function readAmount(value: unknown): number | null {
  const amount = value == null ? NaN : Number(value);
  return Number.isFinite(amount) ? amount : null;
}

/** Year-month-day, else the empty text. */
export const isoDate = (value: unknown): string => /^\d{4}-\d\d-\d\d/.exec(toIsoDate(value))?.[0] ?? '';

/** What has no day comes before everything. */
export function isWithin(date: unknown, { fromDate, toDate }: LocalPeriod): boolean {
  const day = isoDate(date);
  const lastDay = isoDate(toDate);
  return day >= isoDate(fromDate) && (lastDay === '' || day <= lastDay);
}

/** Base units for one unit of the document's currency. A line may have rates of its own. */
export const storedRate = (record: LocalRecord, line: LocalRecord = {}): number =>
  rateToBaseFromStored(
    line.equivalentRate ?? record.equivalentRate,
    line.exchangeRate ?? record.exchangeRate,
  );

export function documentTotal(record: LocalRecord): number {
  const total = readAmount(firstPresent(record, 'total', 'invoiceTotal', 'grandTotal'));
  if (total !== null) return Math.abs(total);
  return linesOf(record).reduce((sum, line) => {
    const price = storedNumber(firstPresent(line, 'price', 'cost', 'unitCost'));
    const amount = readAmount(firstPresent(line, 'lineTotal', 'total'));
    return sum + Math.abs(amount ?? storedNumber(line.quantity) * price);
  }, 0);
}

/** By the newest bulletin up to the day that names the currency, else by its card; 0 where neither knows it. */
export function localRateAt(
  collections: LocalCollections,
  currencyName: unknown,
  baseCurrencyName: unknown,
  rateDate: unknown = '',
): number {
  const key = normalizeKeyText(currencyName);
  const isWanted = (record: LocalRecord) => normalizeKeyText(record.currencyName) === key;
  if (key === normalizeKeyText(baseCurrencyName)) return 1;
  const lastDay = isoDate(rateDate);
  const row = recordRows(collections['currency-bulletin'])
    .map((bulletin) => ({ day: isoDate(bulletin.rateDate), row: linesOf(bulletin).find(isWanted) }))
    .filter((found) => found.row && (!lastDay || found.day <= lastDay))
    .reduce<{ day: string; row?: LocalRecord } | null>(
      (newest, found) => (newest && newest.day >= found.day ? newest : found),
      null,
    )?.row;
  if (row) return storedRate(row);
  const card = recordRows(collections.currency).find(isWanted);
  const units = storedNumber(card?.rate);
  return card ? rateToBaseFromStored(units, 1 / units) : 0;
}
