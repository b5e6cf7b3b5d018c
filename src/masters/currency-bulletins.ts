/** Rate bulletins: the rates of all currencies on a day. They hold until the next one; cards show the newest. */
import type { CurrencyBulletin, CurrencyBulletinRow, CurrencyRateAnswer } from '../contract/records.ts';
import type { SavedBulletin, SaveForm } from '../contract/saved-documents.ts';
import { withActiveCompanyClient, withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import { notifyCurrencyRatesChanged } from '../data/notices.ts';
import type { SqlRow, SqlServerClient } from '../data/server/client.ts';
import { getBaseCurrencyName, requireActiveDatabaseName } from '../data/session.ts';
import { isSameCurrency, isTypedRatePairReciprocal } from '../shared/currencies/currency-rates.ts';
import { normalizeCurrencyCode } from '../shared/currencies/currencies.ts';
import { formatDatabaseDate, getDocumentDateValue, todayIsoDate } from '../shared/dates.ts';
import { idOrNull, parseRate, wholeNumber } from '../shared/numbers.ts';
import { cleanText, isSetFlag } from '../shared/values.ts';
import { rateTextsOfRow } from './currencies.ts';
import { followNewestRates, rateOfDay, resolveDocumentRate, writeRate } from './day-rates.ts';

// ── reading ──────────────────────────────────────────────────────────────────────────────────────────────────

export function mapCurrencyBulletinRow(row: SqlRow): CurrencyBulletinRow {
  const { rate: equivalentRate, exchangeRate } = rateTextsOfRow(row);
  return {
    id: idOrNull(row.id),
    currencyId: idOrNull(row.currency_id),
    currencyName: cleanText(row.currency_name),
    isBase: isSetFlag(row.is_base),
    rateDate: formatDatabaseDate(row.rate_date),
    equivalentRate,
    exchangeRate,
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
    `SELECT b.id, b.currency_id, c.currency_name, c.is_base, b.rate_date,
       IIF(c.is_base = 1, 1, b.equivalent_rate) AS equivalent_rate, IIF(c.is_base = 1, 1, b.exchange_rate) AS exchange_rate
     FROM currency_rate_bulletins AS b JOIN currencies AS c ON c.id = b.currency_id
     WHERE b.currency_id = $1 ORDER BY b.rate_date DESC, b.id DESC`,
    [currencyId],
  );
  return rows.map(mapCurrencyBulletinRow);
}

/** The rates that hold on the day, since whenever. */
async function readSheet(client: SqlServerClient, asked: string): Promise<CurrencyBulletinRow[]> {
  const rateDate = asked || todayIsoDate();
  const { rows } = await client.query(
    `SELECT c.id AS currency_id, c.currency_name, c.is_base, r.equivalent_rate, r.exchange_rate
     FROM currencies AS c OUTER APPLY ${rateOfDay('LTRIM(c.currency_name)', '$1')} AS r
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
    const { rows: known } = await client.query(
      'SELECT id, currency_name, is_base FROM currencies ORDER BY id',
    );
    for (const row of rows) {
      const card =
        known.find(({ id, currency_name: name }) =>
          row.currencyId ? Number(id) === row.currencyId : isSameCurrency(name, row.currencyName),
        ) ?? (await createCurrency(client, row));
      const rates = isSetFlag(card.is_base)
        ? { equivalentRate: 1, exchangeRate: 1 }
        : { equivalentRate: parseRate(row.equivalentRate), exchangeRate: parseRate(row.exchangeRate) };
      await writeRate(client, Number(card.id), rateDate, rates);
    }
    await followNewestRates(client);
    return readSheet(client, rateDate);
  });
  notifyCurrencyRatesChanged(databaseName);
  return { id: rateDate, rateDate, savedCount: rows.length, rows: sheet };
}

async function createCurrency(client: SqlServerClient, row: SheetRow): Promise<SqlRow> {
  const { rows } = await client.query(
    `INSERT INTO currencies (currency_name, parts_precision, rate, is_base) VALUES ($1, 100, $2, 0)
     RETURNING id, is_base`,
    [row.currencyName, parseRate(row.equivalentRate)],
  );
  return rows[0]!;
}

// ── the rate of a document's day ─────────────────────────────────────────────────────────────────────────────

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
    const rates = await resolveDocumentRate(client, { currencyName, date: rateDate });
    return { ...asked, ...rates, source: 'sql-currency-bulletin' };
  });
}
