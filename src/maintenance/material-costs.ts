/** What materials cost: corrected in the lines of sales, averaged on their cards, checked, and taken from the year before. */
import { carryTableVersions } from '../data/proven-parts.ts';
import type { SqlServerClient, SqlServerPool } from '../data/server/client.ts';
import { cleanNumber, storedNumber } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';
import { addMissingStructure, materialCosts } from './added-structure.ts';
import {
  changeBooks,
  currentDatabaseName,
  numberFromResult,
  quoteSqlServerIdentifier as quote,
  withCompanyClient,
  type RebuildAccounting,
} from './context.ts';

type Pool = SqlServerPool | null | undefined;

/** The rebuild itself writes cost and profit into the lines of sales, in their own unit and currency. */
export const repriceInvoices = (pool: Pool, rebuild?: RebuildAccounting) =>
  changeBooks(pool, async (client) => {
    const rebuilt = rebuild ? await rebuild(client) : null;
    return { updatedRowCount: rebuilt?.updatedSalesLines ?? 0, rebuild: rebuilt };
  });

// ── averages on the cards ────────────────────────────────────────────────────────────────────────────────────

/** `source` answers a material_id and its cost. A card that has it already stays untouched. */
const writeCosts = (column: string, source: string): string =>
  `UPDATE m SET ${column} = found.cost, updated_at = SYSUTCDATETIME()
FROM dbo.materials AS m INNER JOIN (${source}) AS found ON found.material_id = m.id
WHERE m.${column} <> found.cost OR m.${column} IS NULL AND found.cost IS NOT NULL OR m.${column} IS NOT NULL AND found.cost IS NULL`;

/** In decimals the last digit would be cut, not rounded. */
const average = (value: string, quantity: string): string =>
  `CAST(CAST(SUM(${value}) AS FLOAT) / NULLIF(SUM(${quantity}), 0) AS NUMERIC(18, 6))`;

/** Goods that only change their warehouse come in once. */
const FIXED_AVERAGES = `SELECT material_id, COALESCE(${average('value', 'quantity')}, 0) AS cost
FROM (
  SELECT material_id, CASE WHEN is_coming = 1 THEN quantity_delta ELSE 0 END AS quantity,
    CASE WHEN is_coming = 1 THEN value_delta_base ELSE 0 END AS value
  FROM (
    SELECT material_id, quantity_delta, value_delta_base,
      CASE WHEN quantity_delta > 0 AND source_type <> N'transfer_in' THEN 1 ELSE 0 END AS is_coming
    FROM dbo.inventory_cost_movements WHERE material_id IS NOT NULL
  ) AS movements
) AS coming GROUP BY material_id`;

export const calculateFixedWeightedAverage = (pool: Pool, rebuild?: RebuildAccounting) =>
  changeBooks(pool, async (client) => {
    const rebuilt = rebuild ? await rebuild(client) : null;
    await addMissingStructure(client, materialCosts);
    const { rowCount } = await client.query(writeCosts('fixed_weighted_average_cost', FIXED_AVERAGES));
    await carryTableVersions(client);
    return { updatedMaterialCount: rowCount, rebuild: rebuilt };
  });

// ── balances and units ───────────────────────────────────────────────────────────────────────────────────────

const NEGATIVE_BALANCES = `SELECT item_name, warehouse_name, quantity FROM dbo.inventory_cost_balances
WHERE quantity < -0.000001 ORDER BY item_name`;

const UNITS = `SELECT material_number, material_name, unit2_name, unit2_factor, unit3_name, unit3_factor
FROM dbo.materials ORDER BY id`;

const isUsable = (unit: unknown, factor: unknown): boolean => !cleanText(unit) || cleanNumber(factor) > 0;

const MOST_ISSUES = 40;

export const auditItemBalances = (pool: Pool, rebuild?: RebuildAccounting) =>
  withCompanyClient(pool, async (client) => {
    const rebuilt = rebuild ? await rebuild(client) : null;
    const negative = await client.query(NEGATIVE_BALANCES);
    const materials = await client.query(UNITS);
    const issues = [
      ...negative.rows.map(
        (row) =>
          `رصيد سالب: ${cleanText(row.item_name)} / ${cleanText(row.warehouse_name)} = ${storedNumber(row.quantity)}`,
      ),
      ...materials.rows
        .filter(
          (row) => !isUsable(row.unit2_name, row.unit2_factor) || !isUsable(row.unit3_name, row.unit3_factor),
        )
        .map(
          (row) => `معامل وحدة غير صالح: ${cleanText(row.material_number)} ${cleanText(row.material_name)}`,
        ),
    ];
    return {
      healthy: !issues.length,
      issueCount: issues.length,
      details: issues.slice(0, MOST_ISSUES),
      rebuild: rebuilt,
    };
  });

// ── the year before ──────────────────────────────────────────────────────────────────────────────────────────

/** Each year has a company file of its own. They are numbered in their order, but so are those of other firms. */
const PRECEDING_FILES = `SELECT name FROM sys.databases
WHERE name LIKE N'MorDb%' AND state_desc = N'ONLINE' AND name < $1 ORDER BY name DESC`;

const IS_EARLIER = (file: string): string =>
  `SELECT (
  SELECT COUNT(*) FROM dbo.materials AS m INNER JOIN ${file}.materials AS p ON p.id = m.id AND p.created_at = m.created_at
) AS shared_cards FROM ${file}.fiscal_years HAVING MAX(date_to) < (SELECT MIN(date_from) FROM dbo.fiscal_years)`;

/** Cards that went along into the new year still say when they were made. Without any, the nearest earlier file counts. */
async function findPreviousFile(client: SqlServerClient): Promise<string> {
  const { rows } = await client.query(PRECEDING_FILES, [await currentDatabaseName(client)]);
  let nearest = '';
  for (const name of rows.map((row) => String(row.name))) {
    // One that is damaged, unfinished or somebody else's can't be read.
    const earlier = await client.query(IS_EARLIER(`${quote(name)}.dbo`)).catch(() => null);
    if (!earlier?.rows[0]) continue;
    if (numberFromResult(earlier, 'shared_cards') > 0) return name;
    nearest ||= name;
  }
  return nearest;
}

/** The other file may have been made on a server with another order of letters. */
const averagesOf = (databaseName: string): string => {
  const file = `${quote(databaseName)}.dbo`;
  return `SELECT m.id AS material_id, p.cost FROM dbo.materials AS m INNER JOIN (
    SELECT c.material_number, ${average('b.inventory_value_base', 'b.quantity')} AS cost
    FROM ${file}.inventory_cost_balances AS b INNER JOIN ${file}.materials AS c ON c.id = b.material_id
    WHERE b.quantity <> 0 GROUP BY c.material_number
  ) AS p ON p.material_number COLLATE DATABASE_DEFAULT = m.material_number`;
};

export async function auditPreviousYearPrices(pool: Pool) {
  const previousDatabaseName = await withCompanyClient(pool, findPreviousFile);
  if (!previousDatabaseName) {
    const details = ['لا توجد قاعدة شركة سابقة متاحة للمقارنة.'];
    return { previousDatabaseName, updatedMaterialCount: 0, issueCount: 0, details };
  }
  return changeBooks(pool, async (client) => {
    await addMissingStructure(client, materialCosts);
    const { rowCount } = await client.query(
      writeCosts('previous_year_cost', averagesOf(previousDatabaseName)),
    );
    await carryTableVersions(client);
    const issueCount = numberFromResult(
      await client.query('SELECT COUNT(*) AS count FROM dbo.materials WHERE previous_year_cost IS NULL'),
    );
    const details = issueCount ? [`${issueCount} مادة لا يوجد لها سعر في الملف السابق.`] : [];
    return { previousDatabaseName, updatedMaterialCount: rowCount, issueCount, details };
  });
}
