/** Rate bulletins: the rates of all currencies on a day. They hold until the next one; cards show the newest. */
import type { CurrencyBulletin, CurrencyBulletinRow, CurrencyRateAnswer } from '../contract/records.ts';
import type { SavedBulletin, SaveForm } from '../contract/saved-documents.ts';
import { withActiveCompanyClient, withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import { notifyCurrencyRatesChanged } from '../data/notices.ts';
import type { SqlRow, SqlServerClient } from '../data/server/client.ts';
import { getBaseCurrencyName, requireActiveDatabaseName } from '../data/session.ts';
import {
  isSameCurrency,
  isTypedRatePairReciprocal,
  missingHistoricalRateError,
  needsBulletinRates,
  RATE_DECIMALS,
  type CurrencyRatePair,
} from '../shared/currencies/currency-rates.ts';
import { normalizeCurrencyCode } from '../shared/currencies/currencies.ts';
import { formatDatabaseDate, getDocumentDateValue } from '../shared/dates.ts';
import { idOrNull, parseRate, storedNumber, wholeNumber } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';
import { typedRateOfCard } from './currencies.ts';

// ── reading ──────────────────────────────────────────────────────────────────────────────────────────────────

export function mapCurrencyBulletinRow(row: SqlRow): CurrencyBulletinRow {
  const equivalent = storedNumber(row.equivalent_rate) || 1;
  const exchange = storedNumber(row.exchange_rate) || (equivalent > 0 ? 1 / equivalent : 1);
  return {
    id: idOrNull(row.id),
    currencyId: idOrNull(row.currency_id),
    currencyName: cleanText(row.currency_name),
    rateDate: formatDatabaseDate(row.rate_date),
    equivalentRate: equivalent.toFixed(RATE_DECIMALS),
    exchangeRate: exchange.toFixed(RATE_DECIMALS),
  };
}

export interface BulletinRequest {
  rateDate?: string;
  currencyId?: number | string | null;
}

/** One currency's history, the newest day first; or the sheet of one day with every currency. */
export async function listCurrencyBulletin(
  request: BulletinRequest = {},
): Promise<{ rows: CurrencyBulletinRow[]; cached: false; loading: false }> {
  const databaseName = requireActiveDatabaseName();
  const rows = await withCompanyClient(databaseName, async (client) => {
    const currencyId = wholeNumber(request.currencyId);
    return currencyId ? readHistory(client, currencyId) : readSheet(client, cleanText(request.rateDate));
  });
  return { rows, cached: false, loading: false };
}

async function readHistory(client: SqlServerClient, currencyId: number): Promise<CurrencyBulletinRow[]> {
  const { rows } = await client.query(
    `SELECT b.id, b.currency_id, c.currency_name, b.rate_date, b.equivalent_rate, b.exchange_rate
     FROM currency_rate_bulletins AS b JOIN currencies AS c ON c.id = b.currency_id
     WHERE b.currency_id = $1 ORDER BY b.rate_date DESC, b.id DESC`,
    [currencyId],
  );
  return rows.map(mapCurrencyBulletinRow);
}

/** Where the day has no rate of its own, the card's stands. */
async function readSheet(client: SqlServerClient, asked: string): Promise<CurrencyBulletinRow[]> {
  const rateDate = asked || new Date().toISOString().slice(0, 10);
  const { rows } = await client.query(
    `SELECT c.id AS currency_id, c.currency_name, COALESCE(b.equivalent_rate, c.rate) AS equivalent_rate,
       COALESCE(b.exchange_rate, ${typedRateOfCard}) AS exchange_rate
     FROM currencies AS c
     LEFT JOIN currency_rate_bulletins AS b ON b.currency_id = c.id AND b.rate_date = $1
     ORDER BY c.is_base DESC, c.id`,
    [rateDate],
  );
  return rows.map((row) => mapCurrencyBulletinRow({ ...row, id: null, rate_date: rateDate }));
}

// ── checking and saving ──────────────────────────────────────────────────────────────────────────────────────

interface SheetRow {
  currencyId: number;
  currencyName: string;
  equivalentRate: string;
  exchangeRate: string;
}

const isBlank = (row: SheetRow): boolean =>
  !row.currencyId && !row.currencyName && !row.equivalentRate && !row.exchangeRate;

/** Every row is checked before anything is written. Blank rows are those that the window's grid ends with. */
function readSheetRows(rows: CurrencyBulletin['rows'], incomplete: string): SheetRow[] {
  const given = (Array.isArray(rows) ? rows : []).map((row) => ({
    currencyId: wholeNumber(row.currencyId),
    currencyName: normalizeCurrencyCode(row.currencyName, ''),
    equivalentRate: cleanText(row.equivalentRate),
    exchangeRate: cleanText(row.exchangeRate),
  }));
  const filled = given.filter((row) => !isBlank(row));
  for (const { currencyId, currencyName, equivalentRate, exchangeRate } of filled) {
    const [equivalent, exchange] = [parseRate(equivalentRate), parseRate(exchangeRate)];
    if ((!currencyId && !currencyName) || !(equivalent > 0) || !(exchange > 0)) throw new Error(incomplete);
    if (!isTypedRatePairReciprocal(equivalent, exchange)) {
      throw new Error('سعر التعادل وسعر المكافئ يجب أن يكون كل منهما مقلوب الآخر');
    }
  }
  return filled;
}

/** The window's own check, before the sheet takes the road of all saves. Answers the rows that are not blank. */
export function validateLocalCurrencyBulletinPayload(bulletin: CurrencyBulletin): CurrencyBulletin['rows'] {
  const rows = readSheetRows(bulletin.rows, 'أدخل اسم العملة وسعري التعادل والمكافئ للصف الجديد');
  if (!rows.length) throw new Error('أدخل سعر عملة واحدًا على الأقل');
  return rows;
}

export async function saveCurrencyBulletin(form: SaveForm<'currency-bulletin'>): Promise<SavedBulletin> {
  const databaseName = requireActiveDatabaseName();
  const rateDate = cleanText(form.rateDate);
  if (!/^\d{4}-\d{2}-\d{2}$/.test(rateDate)) throw new Error('تاريخ النشرة مطلوب');
  const rows = readSheetRows(form.rows, 'أدخل اسم العملة وسعري التعادل والمكافئ لكل صف جديد');
  if (!rows.length) throw new Error('أدخل أسعار عملة صحيحة');

  const sheet = await withCompanyTransaction(databaseName, async (client) => {
    const known = await client.query<{ id: number; currency_name: string }>(
      'SELECT id, currency_name FROM currencies ORDER BY id',
    );
    const names = new Map(known.rows.map((row) => [Number(row.id), cleanText(row.currency_name)]));
    for (const row of rows) {
      const id = row.currencyId || findByName(names, row.currencyName) || (await createCurrency(client, row));
      if (!names.has(id)) names.set(id, row.currencyName);
      await writeRate(client, id, rateDate, row);
      await writeAccountingRate(client, names.get(id) ?? '', rateDate, row);
    }
    await followNewestRates(client);
    return readSheet(client, rateDate);
  });
  notifyCurrencyRatesChanged(databaseName);
  return { id: rateDate, rateDate, savedCount: rows.length, rows: sheet };
}

const findByName = (names: ReadonlyMap<number, string>, name: string): number | undefined =>
  [...names].find(([, known]) => isSameCurrency(known, name))?.[0];

async function createCurrency(client: SqlServerClient, row: SheetRow): Promise<number> {
  const { rows } = await client.query(
    `INSERT INTO currencies (currency_name, parts_precision, rate, is_base) VALUES ($1, 100, $2, FALSE) RETURNING id`,
    [row.currencyName, parseRate(row.equivalentRate)],
  );
  return Number(rows[0]!.id);
}

const writeRate = (client: SqlServerClient, currencyId: number, rateDate: string, row: SheetRow) =>
  client.query(
    `INSERT INTO currency_rate_bulletins (currency_id, rate_date, equivalent_rate, exchange_rate)
     VALUES ($1, $2, $3, $4)
     ON CONFLICT (currency_id, rate_date) DO UPDATE SET
       equivalent_rate = EXCLUDED.equivalent_rate, exchange_rate = EXCLUDED.exchange_rate, updated_at = NOW()`,
    [currencyId, rateDate, parseRate(row.equivalentRate), parseRate(row.exchangeRate)],
  );

/** Postings find the day's rate here. */
async function writeAccountingRate(
  client: SqlServerClient,
  name: string,
  rateDate: string,
  row: SheetRow,
): Promise<void> {
  const currencyName = normalizeCurrencyCode(name, '');
  if (!currencyName) return;
  await client.query(
    `INSERT INTO accounting_currency_rates (currency_name, base_currency_name, rate_date, rate_to_base, source)
     VALUES ($1, $2, $3, $4, 'currency-bulletin')
     ON CONFLICT (currency_name, base_currency_name, rate_date) DO UPDATE SET
       rate_to_base = EXCLUDED.rate_to_base, source = EXCLUDED.source`,
    [currencyName, getBaseCurrencyName(), rateDate, parseRate(row.exchangeRate)],
  );
}

/** The card shows the newest rate there is, also one that was entered for a day to come. */
const followNewestRates = (client: SqlServerClient) =>
  client.query(
    `UPDATE c SET rate = newest.equivalent_rate
     FROM currencies AS c
     CROSS APPLY (
       SELECT TOP (1) b.equivalent_rate FROM currency_rate_bulletins AS b
       WHERE b.currency_id = c.id ORDER BY b.rate_date DESC, b.id DESC
     ) AS newest
     WHERE c.rate <> newest.equivalent_rate`,
  );

// ── the rate of a document's day ─────────────────────────────────────────────────────────────────────────────

export interface ResolvedRates {
  equivalentRate: number;
  exchangeRate: number;
  /** Only where nobody had typed a rate. */
  source?: 'currency-bulletin';
}

/**
 * A foreign document whose rates were left at 1 and 1 takes those of the newest bulletin on or before its day. Without
 * one it is refused: today's card says nothing about that day.
 */
export async function resolveInvoiceRatesFromBulletin(
  client: SqlServerClient,
  document: {
    currencyName: string;
    baseCurrencyName: string;
    invoiceDate: string;
    equivalentRate: unknown;
    exchangeRate: unknown;
  },
): Promise<ResolvedRates> {
  const typed = {
    equivalentRate: Math.max(0, storedNumber(document.equivalentRate)),
    exchangeRate: Math.max(0, storedNumber(document.exchangeRate)),
  };
  if (!needsBulletinRates(document)) return typed;
  const currencyName = cleanText(document.currencyName);
  const { rows } = await client.query(
    `SELECT TOP (1) b.equivalent_rate, b.exchange_rate
     FROM currency_rate_bulletins AS b JOIN currencies AS c ON c.id = b.currency_id
     WHERE LOWER(LTRIM(RTRIM(c.currency_name))) = LOWER($1) AND b.rate_date <= $2
     ORDER BY b.rate_date DESC, b.id DESC`,
    [currencyName, document.invoiceDate],
  );
  const [equivalentRate, exchangeRate] = [rows[0]?.equivalent_rate, rows[0]?.exchange_rate].map(storedNumber);
  if (!equivalentRate || !exchangeRate || equivalentRate < 0 || exchangeRate < 0) {
    throw missingHistoricalRateError(currencyName, document.invoiceDate);
  }
  return { equivalentRate, exchangeRate, source: 'currency-bulletin' };
}

/** For whoever needs the rates of many days: the newest bulletin on or before each, null before the first. */
export async function readBulletinRates(
  client: Pick<SqlServerClient, 'query'>,
  currencyName: string,
): Promise<(date: string) => CurrencyRatePair | null> {
  const { rows } = await client.query(
    `SELECT b.rate_date, b.equivalent_rate, b.exchange_rate
     FROM currency_rate_bulletins AS b JOIN currencies AS c ON c.id = b.currency_id
     WHERE LOWER(LTRIM(RTRIM(c.currency_name))) = LOWER($1)
     ORDER BY b.rate_date DESC, b.id DESC`,
    [cleanText(currencyName)],
  );
  const bulletins = rows.map((row) => ({
    date: formatDatabaseDate(row.rate_date),
    equivalentRate: storedNumber(row.equivalent_rate),
    exchangeRate: storedNumber(row.exchange_rate),
  }));
  const known = new Map<string, CurrencyRatePair | null>();
  return (day) => {
    if (!known.has(day)) known.set(day, bulletins.find(({ date }) => date <= day) ?? null);
    const rates = known.get(day) ?? null;
    return rates && rates.equivalentRate > 0 && rates.exchangeRate > 0 ? rates : null;
  };
}

export async function getCurrencyRateAt(request: {
  currencyName?: string;
  rateDate?: string;
}): Promise<CurrencyRateAnswer> {
  requireActiveDatabaseName();
  const baseCurrencyName = getBaseCurrencyName();
  const currencyName = normalizeCurrencyCode(request.currencyName, baseCurrencyName);
  const rateDate = getDocumentDateValue(request.rateDate);
  const asked = { currencyName, baseCurrencyName, rateDate };
  if (isSameCurrency(currencyName, baseCurrencyName)) {
    return { ...asked, equivalentRate: 1, exchangeRate: 1, source: 'base-currency' };
  }
  return withActiveCompanyClient(async (client) => {
    const untyped = { ...asked, invoiceDate: rateDate, equivalentRate: 1, exchangeRate: 1 };
    const { source, ...rates } = await resolveInvoiceRatesFromBulletin(client, untyped);
    return { ...asked, ...rates, source: `sql-${source ?? 'currency-bulletin'}` };
  });
}
