/**
 * What a currency is worth on a day: the newest pair of rates that was entered for that day or an earlier one, as it was
 * typed. Documents, books, reports and windows all ask here. The base currency is worth 1, whatever is stored.
 */
import type { RefusedPlace } from '../contract/forms.ts';
import { refusalAt } from '../data/saving/refused-places.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { getBaseCurrencyName } from '../data/session.ts';
import {
  isPlaceholderRatePair,
  isSameCurrency,
  missingHistoricalRateError,
  rateToBaseFromStored,
  type CurrencyRatePair,
} from '../shared/currencies/currency-rates.ts';
import { normalizeCurrencyCode } from '../shared/currencies/currencies.ts';
import { missingDatedRateError } from '../shared/currencies/dated-rates.ts';
import { normalizeKey } from '../shared/lookup.ts';
import { parseRate, storedNumber } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';

/**
 * To be applied to rows that name a currency and a day. A currency without a card brings no row, one without a rate by that
 * day a row without rates.
 */
export const rateOfDay = (currencyName: string, day: string): string => `(
  SELECT TOP (1) IIF(card.is_base = 1, 1, dated.equivalent_rate) AS equivalent_rate,
    IIF(card.is_base = 1, 1, dated.exchange_rate) AS exchange_rate, card.id AS currency_id
  FROM dbo.currencies AS card LEFT JOIN dbo.currency_rate_bulletins AS dated
    ON dated.currency_id = card.id AND dated.rate_date <= ${day} AND dated.equivalent_rate > 0 AND dated.exchange_rate > 0
  WHERE LTRIM(card.currency_name) = ${currencyName}
  ORDER BY dated.rate_date DESC, dated.id DESC
)`;

const READ = `SELECT q.place, r.currency_id, r.equivalent_rate, r.exchange_rate
FROM OPENJSON($1) WITH (place INT '$[0]', currency_name NVARCHAR(450) '$[1]', rate_date DATE '$[2]') AS q
CROSS APPLY ${rateOfDay('q.currency_name', 'q.rate_date')} AS r`;

export interface DayRateRequest {
  currencyName: string;
  date: string;
}

export interface DayRate extends CurrencyRatePair {
  /** With all its digits: what one unit is worth in the books. */
  rateToBase: number;
}

export interface DayRates {
  /** Whether the currency has a card. */
  knows: (currencyName: string) => boolean;
  /** Null where no rate is known by that day. */
  find: (request: DayRateRequest) => DayRate | null;
  /** Refuses then, and where the currency has no card. */
  get: (request: DayRateRequest) => DayRate;
}

const AT_PAR: DayRate = { equivalentRate: 1, exchangeRate: 1, rateToBase: 1 };

/** All that a report or a number of documents needs, in one read. */
export async function readDayRates(
  client: Pick<SqlServerClient, 'query'>,
  requests: readonly DayRateRequest[],
  baseCurrencyName = getBaseCurrencyName(),
): Promise<DayRates> {
  const nameOf = (currencyName: string) => normalizeCurrencyCode(currencyName, baseCurrencyName);
  const isBase = (currencyName: string) => isSameCurrency(nameOf(currencyName), baseCurrencyName);
  const keyOf = ({ currencyName, date }: DayRateRequest) => `${normalizeKey(nameOf(currencyName))}|${date}`;
  const foreign = requests.filter(({ currencyName }) => !isBase(currencyName));
  const wanted = [...new Map(foreign.map((request) => [keyOf(request), request])).values()];
  const asked = wanted.map(({ currencyName, date }, place) => [place, nameOf(currencyName), date]);
  const { rows } = wanted.length ? await client.query(READ, [JSON.stringify(asked)]) : { rows: [] };
  const known = new Set<string>();
  const rates = new Map<string, DayRate>();
  for (const row of rows) {
    const request = wanted[Number(row.place)]!;
    known.add(normalizeKey(nameOf(request.currencyName)));
    if (row.equivalent_rate == null) continue;
    const equivalentRate = storedNumber(row.equivalent_rate);
    const exchangeRate = storedNumber(row.exchange_rate);
    const rateToBase = rateToBaseFromStored(equivalentRate, exchangeRate);
    rates.set(keyOf(request), { equivalentRate, exchangeRate, rateToBase });
  }
  const find = (request: DayRateRequest) =>
    isBase(request.currencyName) ? AT_PAR : (rates.get(keyOf(request)) ?? null);
  const knows = (currencyName: string) =>
    isBase(currencyName) || known.has(normalizeKey(nameOf(currencyName)));
  return {
    knows,
    find,
    get(request) {
      if (!knows(request.currencyName)) throw unknownCurrencyError(request.currencyName);
      const rate = find(request);
      if (!rate) throw missingDatedRateError(request.currencyName, baseCurrencyName, request.date);
      return rate;
    },
  };
}

/**
 * What all currencies are worth on a day, by their names. Who pays pounds on a debt in dollars has paid that, whatever is entered for
 * the day later.
 */
export async function readForeignRates(
  client: Pick<SqlServerClient, 'query'>,
  date: string,
): Promise<Record<string, number>> {
  const { rows } = await client.query(
    `SELECT c.currency_name, r.equivalent_rate, r.exchange_rate FROM dbo.currencies AS c
CROSS APPLY ${rateOfDay('LTRIM(c.currency_name)', '$1')} AS r WHERE c.is_base <> 1 AND r.equivalent_rate IS NOT NULL`,
    [date],
  );
  return Object.fromEntries(
    rows.map((row) => [
      cleanText(row.currency_name),
      rateToBaseFromStored(row.equivalent_rate, row.exchange_rate),
    ]),
  );
}

/** From that day on, until the next pair. */
export const writeRate = (
  client: Pick<SqlServerClient, 'query'>,
  currencyId: number,
  day: string,
  { equivalentRate, exchangeRate }: CurrencyRatePair,
) =>
  client.query(
    `INSERT INTO currency_rate_bulletins (currency_id, rate_date, equivalent_rate, exchange_rate)
     VALUES ($1, $2, $3, $4)
     ON CONFLICT (currency_id, rate_date) DO UPDATE SET
       equivalent_rate = EXCLUDED.equivalent_rate, exchange_rate = EXCLUDED.exchange_rate, updated_at = SYSUTCDATETIME()`,
    [currencyId, day, equivalentRate, exchangeRate],
  );

/** For programs that read the card alone. It has the newest rate there is, also one for a day to come. */
export const followNewestRates = (client: Pick<SqlServerClient, 'query'>) =>
  client.query(
    `UPDATE c SET rate = IIF(c.is_base = 1, 1, newest.equivalent_rate)
     FROM currencies AS c
     OUTER APPLY (
       SELECT TOP (1) b.equivalent_rate FROM currency_rate_bulletins AS b
       WHERE b.currency_id = c.id ORDER BY b.rate_date DESC, b.id DESC
     ) AS newest
     WHERE c.rate <> IIF(c.is_base = 1, 1, newest.equivalent_rate)`,
  );

// ── what documents are stored with ───────────────────────────────────────────────────────────────────────────

export interface RatedDocument extends DayRateRequest {
  equivalentRate?: unknown;
  exchangeRate?: unknown;
  place?: RefusedPlace;
}

/**
 * The typed rates, or those of the day where nobody has typed any: a pair that is missing or was left at 1 and 1. Refuses a
 * currency without a card, whoever sends it: it would stop the reports of the whole company.
 */
export async function resolveDocumentRates(
  client: Pick<SqlServerClient, 'query'>,
  documents: readonly RatedDocument[],
): Promise<CurrencyRatePair[]> {
  const baseCurrencyName = getBaseCurrencyName();
  const rates = await readDayRates(client, documents, baseCurrencyName);
  return documents.map((document) => {
    const { currencyName, date, place } = document;
    if (!rates.knows(currencyName)) throw refusalAt(place, unknownCurrencyError(currencyName));
    const typed = isSameCurrency(currencyName, baseCurrencyName) ? null : readTypedRates(document);
    const found = typed ?? rates.find(document);
    if (!found) throw refusalAt(place, missingHistoricalRateError(currencyName, date));
    return { equivalentRate: found.equivalentRate, exchangeRate: found.exchangeRate };
  });
}

export const resolveDocumentRate = async (
  client: Pick<SqlServerClient, 'query'>,
  document: RatedDocument,
): Promise<CurrencyRatePair> => (await resolveDocumentRates(client, [document]))[0]!;

/** A side that is missing follows from the other. */
function readTypedRates(document: RatedDocument): CurrencyRatePair | null {
  const equivalent = Math.max(parseRate(document.equivalentRate), 0);
  const exchange = Math.max(parseRate(document.exchangeRate), 0);
  if (!equivalent && !exchange) return null;
  const typed = { equivalentRate: equivalent || 1 / exchange, exchangeRate: exchange || 1 / equivalent };
  return isPlaceholderRatePair(typed) ? null : typed;
}

const unknownCurrencyError = (currencyName: string): Error =>
  new Error(`العملة ${currencyName} ليست بين عملات الشركة. اختر عملة مسجلة أو أضف بطاقة لها من أسعار الصرف.`);
