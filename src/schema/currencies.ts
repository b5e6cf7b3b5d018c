/** Currencies with the base currency, and the dated rates of their bulletins. */
import { normalizeCurrencyCode } from '../shared/currencies/currencies.ts';
import { todayIsoDate } from '../shared/dates.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import {
  bit,
  date,
  identity,
  int,
  now,
  numeric,
  references,
  table,
  text,
  timestamp,
  type Table,
} from './engine/form.ts';
import { reciprocalRates, unlessEnded } from './older-rows.ts';

const nameKey = (column: string): string => `UPPER(LTRIM(RTRIM(${column})))`;

/** "Dollar" is an older name of USD. */
const currencyKey = (row: string): string =>
  `CASE ${nameKey(`${row}.currency_name`)} WHEN N'DOLLAR' THEN N'USD' ELSE ${nameKey(`${row}.currency_name`)} END`;

/** Each currency with the one that stays of all that bear its name. */
const sameCurrencies = `SELECT c.id, (
    SELECT TOP (1) k.id FROM dbo.currencies AS k WHERE ${currencyKey('k')} = ${currencyKey('c')}
    ORDER BY k.is_base DESC, CASE ${nameKey('k.currency_name')} WHEN N'DOLLAR' THEN 1 ELSE 0 END, k.id
  ) AS kept FROM dbo.currencies AS c`;

/** One of them is the currency of the books: the first, where no card says so. */
const firstIsBase = `UPDATE dbo.currencies SET is_base = 1
WHERE id = (SELECT MIN(id) FROM dbo.currencies) AND NOT EXISTS (SELECT 1 FROM dbo.currencies WHERE is_base = 1);`;

export const currencies = table(
  'currencies',
  {
    id: identity(),
    currency_name: text().required(),
    latin_name: text(),
    symbol: text(),
    parts_name: text(),
    latin_parts_name: text(),
    parts_precision: int().default(100),
    /** Units of this currency for one unit of the base currency. */
    rate: numeric(24, 10).default(1),
    is_base: bit().default(false),
    created_at: timestamp().default(now),
  },
  {
    indexes: { currencies_unique_name_key: { columns: ['currency_name'], unique: true } },
    clean: [
      // The row that stays takes the dated rates of the others, where it has none for the day.
      `IF OBJECT_ID(N'dbo.currency_rate_bulletins', N'U') IS NOT NULL
  UPDATE b SET currency_id = same.kept
  FROM dbo.currency_rate_bulletins AS b JOIN (${sameCurrencies}) AS same ON same.id = b.currency_id
  WHERE same.id <> same.kept AND b.id = (
    SELECT MAX(other.id) FROM dbo.currency_rate_bulletins AS other
    JOIN (${sameCurrencies}) AS others ON others.id = other.currency_id
    WHERE others.kept = same.kept AND other.rate_date = b.rate_date
  ) AND NOT EXISTS (
    SELECT 1 FROM dbo.currency_rate_bulletins AS own
    WHERE own.currency_id = same.kept AND own.rate_date = b.rate_date
  );`,
      `DELETE FROM dbo.currencies WHERE id IN (SELECT same.id FROM (${sameCurrencies}) AS same WHERE same.id <> same.kept);`,
      `UPDATE dbo.currencies SET currency_name = N'USD' WHERE ${nameKey('currency_name')} = N'DOLLAR';`,
      firstIsBase,
    ],
  },
);

/** Whether a column names a currency. */
export const isCurrencyName = (column: string): boolean =>
  /(^|_)currency_name$/.test(column) || column === 'last_purchase_currency';

/** Dollars that kept their older name would be paid, filtered and revalued as another currency than USD. */
export function withDollarsRenamed(made: Table): Table {
  // Rows whose key names a currency may stand there under both names already.
  const keys = Object.values(made.unique).flat();
  const columns = Object.keys(made.columns).filter((name) => isCurrencyName(name) && !keys.includes(name));
  if (columns.length === 0) return made;
  const changes = columns.map((column) => `${column} = IIF(${column} = N'Dollar', N'USD', ${column})`);
  const isNamed = columns.map((column) => `${column} = N'Dollar'`).join(' OR ');
  const rename = `UPDATE dbo.${made.name} SET ${changes.join(', ')} WHERE ${isNamed};`;
  return { ...made, clean: [...made.clean, unlessEnded(rename)] };
}

/**
 * Earlier versions wrote a row at every sign-in, with a rate that they had worked out from the other: 14849.9928 pounds for
 * 14850. The first row of that rate has it as it was typed.
 */
const typedRatesAgain = `UPDATE b SET exchange_rate = typed.exchange_rate
FROM dbo.currency_rate_bulletins AS b CROSS APPLY (
  SELECT TOP (1) f.exchange_rate FROM dbo.currency_rate_bulletins AS f
  WHERE f.currency_id = b.currency_id AND f.equivalent_rate = b.equivalent_rate AND f.rate_date < b.rate_date
  ORDER BY f.rate_date, f.id
) AS typed
WHERE b.exchange_rate = CAST(1 / NULLIF(b.equivalent_rate, 0) AS NUMERIC(24, 10)) AND b.exchange_rate <> typed.exchange_rate;`;

export const currencyRateBulletins = table(
  'currency_rate_bulletins',
  {
    id: identity(),
    currency_id: references(currencies).onDelete('CASCADE').required(),
    rate_date: date().required(),
    equivalent_rate: numeric(24, 10).default(1),
    exchange_rate: numeric(24, 10).default(1),
    created_at: timestamp().default(now),
    updated_at: timestamp().default(now),
  },
  {
    unique: { uq_currency_rate_bulletins_day: ['currency_id', 'rate_date'] },
    indexes: {
      currency_rate_bulletins_date_idx: ['rate_date DESC'],
      currency_rate_bulletins_currency_idx: ['currency_id', 'rate_date DESC'],
    },
    fill: [reciprocalRates('currency_rate_bulletins'), typedRatesAgain],
  },
);

/** A file without currencies gets its base currency; one without a base currency takes its first. */
export async function ensureBaseCurrency(client: SqlServerClient, baseCurrencyName = 'USD'): Promise<void> {
  const name = normalizeCurrencyCode(baseCurrencyName, 'USD');
  const [latinName, symbol, partsName, latinPartsName] =
    name.toUpperCase() === 'USD' ? ['دولار أمريكي', '$', 'سنت', 'Cent'] : [name, '', 'جزء', 'Part'];
  await client.query(
    `IF NOT EXISTS (SELECT 1 FROM dbo.currencies)
  INSERT INTO dbo.currencies (currency_name, latin_name, symbol, parts_name, latin_parts_name, parts_precision, rate, is_base)
  VALUES ($1, $2, $3, $4, $5, 100, 1, 1);
ELSE ${firstIsBase}`,
    [name, latinName, symbol, partsName, latinPartsName],
  );
}

/** A currency of which only its card tells a rate has that from today on. */
export async function recordRatesOfCards(client: SqlServerClient): Promise<void> {
  await client.query(
    `INSERT INTO dbo.currency_rate_bulletins (currency_id, rate_date, equivalent_rate, exchange_rate)
SELECT c.id, $1, c.rate, CAST(1 / NULLIF(c.rate, 0) AS NUMERIC(24, 10)) FROM dbo.currencies AS c
WHERE c.is_base = 0 AND c.rate > 0
  AND NOT EXISTS (SELECT 1 FROM dbo.currency_rate_bulletins AS b WHERE b.currency_id = c.id);`,
    [todayIsoDate()],
  );
}

/** At every sign-in. Another desktop may do it at the same moment, and nobody is kept out because it failed. */
export async function startDay(client: SqlServerClient, baseCurrencyName?: string): Promise<void> {
  try {
    await ensureBaseCurrency(client, baseCurrencyName);
    await recordRatesOfCards(client);
  } catch (error) {
    console.warn('Could not write down the rates of cards:', error);
  }
}
