/** The dated rates that the ledger knows, for documents that bring none of their own. */
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { accountingCurrencyRates } from '../../schema/accounting.ts';
import { jsonRows, rowsFrom } from '../../schema/engine/json-rows.ts';
import { isSameCurrency } from '../../shared/currencies/currency-rates.ts';
import { chooseDatedRate, missingDatedRateError } from '../../shared/currencies/dated-rates.ts';
import { normalizeDate } from '../../shared/documents/posting-rules.ts';
import { normalizeKey } from '../../shared/lookup.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText } from '../../shared/values.ts';

/** What one unit of the currency is worth in the other, on a day. */
export interface RateRequest {
  currencyName: string;
  baseCurrencyName: string;
  date: string;
}

interface FoundRate {
  rate: number;
  /** From a bulletin, and not kept for this day so far. */
  isNew: boolean;
}

const BULLETIN = 'currency-bulletin';

const asked = ['id', 'currency_name', 'base_currency_name', 'rate_date'];

/** Each request brings its place in the list as id. */
const READ = `SELECT q.id AS place, h.rate_to_base, h.source, h.rate_date, b.equivalent_rate, b.exchange_rate
FROM ${rowsFrom('$1', accountingCurrencyRates, asked, asked)} AS q
OUTER APPLY (
  SELECT TOP (1) k.rate_to_base, k.source, k.rate_date FROM dbo.accounting_currency_rates AS k
  WHERE LTRIM(k.currency_name) = q.currency_name AND LTRIM(k.base_currency_name) = q.base_currency_name
    AND k.rate_date <= q.rate_date
  ORDER BY k.rate_date DESC, k.id DESC
) AS h
OUTER APPLY (
  SELECT TOP (1) r.equivalent_rate, r.exchange_rate
  FROM dbo.currency_rate_bulletins AS r INNER JOIN dbo.currencies AS c ON c.id = r.currency_id
  WHERE LTRIM(c.currency_name) = q.currency_name AND r.rate_date <= q.rate_date
  ORDER BY r.rate_date DESC, r.id DESC
) AS b`;

const kept = ['currency_name', 'base_currency_name', 'rate_date', 'rate_to_base'];

const KEEP = `MERGE INTO dbo.accounting_currency_rates WITH (HOLDLOCK) AS k
USING ${rowsFrom('$1', accountingCurrencyRates, kept, kept)} AS r
ON k.currency_name = r.currency_name AND k.base_currency_name = r.base_currency_name AND k.rate_date = r.rate_date
WHEN MATCHED THEN UPDATE SET rate_to_base = r.rate_to_base, source = N'${BULLETIN}'
WHEN NOT MATCHED THEN INSERT (${kept.join(', ')}, source) VALUES (${kept.map((name) => `r.${name}`).join(', ')}, N'${BULLETIN}');`;

type QueryingClient = Pick<SqlServerClient, 'query'>;

const keyOf = ({ currencyName, baseCurrencyName, date }: RateRequest): string =>
  [normalizeKey(currencyName), normalizeKey(baseCurrencyName), date].join('|');

function chooseRate(row: SqlRow, { date }: RateRequest): FoundRate | null {
  const source = cleanText(row.source);
  const chosen = chooseDatedRate(
    row.source == null ? null : { rateToBase: row.rate_to_base, source },
    row.exchange_rate == null
      ? null
      : { equivalentRate: row.equivalent_rate, exchangeRate: row.exchange_rate },
  );
  const isKept =
    source === BULLETIN && row.rate_date === date && storedNumber(row.rate_to_base) === chosen?.rate;
  return chosen && { rate: chosen.rate, isNew: chosen.isNew && !isKept };
}

/** All rates that a number of documents needs, read at once. */
export interface DatedRates {
  /** Null where nothing is known. */
  find: (request: RateRequest) => number | null;
  /** Refuses there. */
  get: (request: RateRequest) => number;
  /** Those of bulletins that the history lacks. */
  missing: readonly (RateRequest & { rate: number })[];
}

export async function readDatedRates(
  client: QueryingClient,
  requests: readonly RateRequest[],
): Promise<DatedRates> {
  const wanted = [...new Map(requests.map((request) => [keyOf(request), request])).values()];
  const rows = wanted.map(({ currencyName, baseCurrencyName, date }, id) => ({
    id,
    currency_name: currencyName,
    base_currency_name: baseCurrencyName,
    rate_date: date,
  }));
  const answer = rows.length ? await client.query(READ, [jsonRows(rows, asked)]) : { rows: [] };
  const found = new Map<string, FoundRate>();
  const missing: (RateRequest & { rate: number })[] = [];
  for (const row of answer.rows) {
    const request = wanted[Number(row.place)]!;
    const chosen = chooseRate(row, request);
    if (!chosen) continue;
    found.set(keyOf(request), chosen);
    if (chosen.isNew) missing.push({ ...request, rate: chosen.rate });
  }
  const find = (request: RateRequest) => found.get(keyOf(request))?.rate ?? null;
  return {
    missing,
    find,
    get(request) {
      const rate = find(request);
      if (rate === null) {
        throw missingDatedRateError(request.currencyName, request.baseCurrencyName, request.date);
      }
      return rate;
    },
  };
}

/** So that the day keeps its rate when the bulletin is gone. */
export async function keepDatedRates(client: QueryingClient, { missing }: DatedRates): Promise<void> {
  if (!missing.length) return;
  const rows = missing.map(({ currencyName, baseCurrencyName, date, rate }) => ({
    currency_name: currencyName,
    base_currency_name: baseCurrencyName,
    rate_date: date,
    rate_to_base: rate,
  }));
  await client.query(KEEP, [jsonRows(rows, kept)]);
}

/** For one document or opening, in the caller's transaction. */
export async function getRateAt(
  client: QueryingClient,
  currency: unknown,
  baseCurrency: unknown,
  day: unknown,
): Promise<number> {
  const currencyName = cleanText(currency) || cleanText(baseCurrency);
  const baseCurrencyName = cleanText(baseCurrency) || currencyName;
  const date = normalizeDate(day);
  if (isSameCurrency(currencyName, baseCurrencyName)) return 1;
  const request = { currencyName, baseCurrencyName, date };
  const rates = await readDatedRates(client, [request]);
  await keepDatedRates(client, rates);
  return rates.get(request);
}
