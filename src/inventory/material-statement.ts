/** What moved a material: as finished rows for its statement, or movement by movement for whoever works on them. */
import type {
  FinishedMaterialStatement,
  MaterialStatementData,
  MaterialStatementFilters,
  MaterialStatementMovement,
} from '../contract/stock-reports.ts';
import { withCompanyClient } from '../data/clients.ts';
import type { SqlRow, SqlServerClient } from '../data/server/client.ts';
import { getBaseCurrencyName } from '../data/session.ts';
import { readDayRates } from '../masters/day-rates.ts';
import { normalizeCurrencyCode } from '../shared/currencies/currencies.ts';
import { addDays, toIsoDate, toIsoTimestamp } from '../shared/dates.ts';
import { cardKey } from '../shared/meant-cards.ts';
import { storedNumber, wholeNumber } from '../shared/numbers.ts';
import {
  MATERIAL_STATEMENT_SOURCES,
  type MaterialStatementSourceId,
} from '../shared/stock/statement-sources.ts';
import { readUnitFactors } from '../shared/stock/units.ts';
import { cleanText } from '../shared/values.ts';
import {
  getMaterialStatementPeriodValues,
  getMaterialStatementQueryValues,
  MATERIAL_STATEMENT_OPENINGS_QUERY,
  MATERIAL_STATEMENT_QUERY,
  MATERIAL_STATEMENT_ROWS_QUERY,
  normalizeMaterialStatementFilters,
} from './material-statement-query.ts';
import {
  attachOpeningCost,
  buildMaterialStatementRows,
  convertStatementRowsToDisplayCurrency,
  costByUnit,
  type StatementLine,
} from './material-statement-rows.ts';
import { getAverageCost, getInventoryValuation, readBalancesAt } from './valuation.ts';

// ── every movement ───────────────────────────────────────────────────────────────────────────────────────────

export function mapScopedMaterialStatementMovement(row: SqlRow): MaterialStatementMovement {
  const text = (column: string) => cleanText(row[column]);
  const quantity = Math.abs(storedNumber(row.quantity));
  return {
    movementKey: [text('source_id'), text('document_id'), text('source_line_id')].join(':'),
    date: toIsoDate(row.document_date),
    createdAt: toIsoTimestamp(row.created_at),
    documentId: text('document_id'),
    documentPosition: null,
    voucher: text('document_number') || '-',
    sourceId: text('source_id') as MaterialStatementSourceId,
    sourceLabel: text('source_label'),
    statement: text('statement'),
    warehouseName: text('warehouse_name'),
    item: text('item_name'),
    materialId: text('material_id'),
    accountId: text('account_id'),
    unit: text('unit_name'),
    price: readPrice(row),
    sourceCurrencyName: text('currency_name'),
    sourceEquivalentRate: storedNumber(row.equivalent_rate) || 1,
    sourceExchangeRate: storedNumber(row.exchange_rate) || 1,
    quantityIn: row.movement_side === 'in' ? quantity : 0,
    quantityOut: row.movement_side === 'out' ? quantity : 0,
    balance: 0,
    sortOrder: wholeNumber(row.sort_order),
  };
}

const readPrice = ({ price }: SqlRow): number | null =>
  price == null ? null : Math.abs(storedNumber(price));

interface ReadingOptions {
  allowAllMaterials?: boolean;
  includeCosting?: boolean;
}

export async function readMaterialStatementDataFromDatabase(
  databaseName: string,
  request: MaterialStatementFilters,
  { allowAllMaterials = false, includeCosting = true }: ReadingOptions = {},
): Promise<MaterialStatementData> {
  const filters = readFilters(databaseName, request, allowAllMaterials);
  const { materialId, toDate, baseCurrencyName } = filters;
  const empty = {
    count: 0,
    movements: [],
    costingMovements: [],
    costingPending: !includeCosting,
    baseCurrencyName,
  };
  const start = performance.now();
  const since = (moment: number) => Math.round(performance.now() - moment);
  if (!allowAllMaterials && !isNamed(filters)) {
    return { ...empty, performance: { sourceQueryMs: 0, costingQueryMs: 0, totalMs: since(start) } };
  }
  return withCompanyClient(databaseName, async (client) => {
    const { rows } = await client.query(MATERIAL_STATEMENT_QUERY, getMaterialStatementQueryValues(filters));
    const sourceQueryMs = since(start);
    const costingStart = performance.now();
    const costs = includeCosting
      ? await getInventoryValuation(client, {
          toDate,
          materialId,
          includeMovements: true,
          movementsOnly: true,
        })
      : null;
    const costingQueryMs = costs ? since(costingStart) : 0;
    return {
      ...empty,
      count: rows.length,
      movements: rows.map(mapScopedMaterialStatementMovement),
      costingMovements: costs?.movements ?? [],
      performance: { sourceQueryMs, costingQueryMs, totalMs: since(start) },
    };
  });
}

function readFilters(databaseName: string, request: MaterialStatementFilters, allMaterials = false) {
  if (!cleanText(databaseName)) throw new Error('No open database');
  const baseCurrencyName = getBaseCurrencyName();
  return normalizeMaterialStatementFilters({ baseCurrencyName, ...request, allMaterials });
}

type NamedMaterial = Pick<ReturnType<typeof readFilters>, 'materialId' | 'materialNumber' | 'materialName'>;

const isNamed = ({ materialId, materialNumber, materialName }: NamedMaterial): boolean =>
  Boolean(materialId || materialNumber || materialName);

// ── finished rows ────────────────────────────────────────────────────────────────────────────────────────────

/** By its id, else by its number, else by its name. */
const FIND_CARD = `SELECT TOP (1) id, material_number, material_name, unit_name, unit2_name, unit2_factor, unit3_name,
  unit3_factor FROM dbo.materials
WHERE id = $1 OR $1 IS NULL AND ($2 <> N'' AND material_number = $2 OR $3 <> N'' AND material_name = $3)
ORDER BY CASE WHEN material_number = $2 THEN 0 ELSE 1 END, id`;

const toLine = (row: SqlRow): StatementLine => {
  const quantity = storedNumber(row.signed_quantity);
  return {
    sourceId: sourceByOrder.get(Number(row.sort_order))!,
    date: toIsoDate(row.document_date),
    voucher: cleanText(row.document_number) || '-',
    documentId: String(row.document_id as string),
    lineId: String(row.source_line_id as string),
    statement: cleanText(row.statement),
    warehouseName: cleanText(row.warehouse_name),
    unit: cleanText(row.unit_name),
    price: readPrice(row),
    averageCostBase: row.average_cost_base == null ? null : storedNumber(row.average_cost_base),
    quantityIn: Math.max(quantity, 0),
    quantityOut: Math.max(-quantity, 0),
    currencyName: normalizeCurrencyCode(row.currency_name, ''),
    rates: {
      equivalentRate: storedNumber(row.equivalent_rate),
      exchangeRate: storedNumber(row.exchange_rate),
    },
  };
};

const sourceByOrder = new Map<number, MaterialStatementSourceId>(
  Object.entries(MATERIAL_STATEMENT_SOURCES).map(([id, { order }]) => [
    order,
    id as MaterialStatementSourceId,
  ]),
);

/** The page gets what it shows: all movements and their costs since the beginning would be several times as much. */
export async function readFinishedMaterialStatement(
  databaseName: string,
  request: MaterialStatementFilters,
): Promise<Required<FinishedMaterialStatement> & { baseCurrencyName: string }> {
  const filters = readFilters(databaseName, request);
  const { materialNumber, materialName, baseCurrencyName } = filters;
  const fromDate = toIsoDate(request.fromDate);
  if (!isNamed(filters)) {
    return { rows: [], material: { materialNumber, materialName, unitName: '' }, baseCurrencyName };
  }
  return withCompanyClient(databaseName, async (client) => {
    const { rows: cards } = await client.query(FIND_CARD, [filters.materialId, materialNumber, materialName]);
    const card = cards[0];
    const material = {
      materialNumber: cleanText(card?.material_number) || materialNumber,
      materialName: cleanText(card?.material_name) || materialName,
      unitName: cleanText(card?.unit_name),
    };
    const materialId = wholeNumber(card?.id) || filters.materialId;
    const values = [
      ...getMaterialStatementQueryValues({ ...filters, ...material, materialId }),
      ...getMaterialStatementPeriodValues(request),
    ];
    const { rows: lines } = await client.query(MATERIAL_STATEMENT_ROWS_QUERY, values);
    const { rows: sums } = fromDate
      ? await client.query(MATERIAL_STATEMENT_OPENINGS_QUERY, values)
      : { rows: [] };
    const unitFactors = readUnitFactors(card ?? {});
    const rows = buildMaterialStatementRows(
      lines.map(toLine),
      sums.map((row) => ({ unit: cleanText(row.unit_name), quantity: storedNumber(row.quantity) })),
      { fromDate, unitName: cleanText(request.unitName), ownUnitName: material.unitName, unitFactors },
    );
    const openingCost =
      rows.at(-1)?.sourceId === 'opening-balance' && materialId
        ? await readAverageCost(client, addDays(fromDate, -1), materialId, cleanText(request.warehouseName))
        : null;
    const base = normalizeCurrencyCode(baseCurrencyName);
    const shown = normalizeCurrencyCode(request.currencyName, base);
    const shownOn = ({ date }: { date: string }) => ({ currencyName: shown, date });
    const rates = await readDayRates(client, rows.map(shownOn), base);
    const priced = costByUnit(attachOpeningCost(rows, openingCost), unitFactors);
    return {
      rows: convertStatementRowsToDisplayCurrency(priced, base, shown, (date) =>
        rates.find(shownOn({ date })),
      ),
      material,
      baseCurrencyName,
    };
  });
}

/** Over all warehouses, or in one. */
async function readAverageCost(
  client: SqlServerClient,
  day: string,
  materialId: number,
  warehouseName: string,
): Promise<number | null> {
  const balances = await readBalancesAt(client, day, [materialId]);
  return getAverageCost(
    balances.filter((balance) => !warehouseName || cardKey(balance.warehouseName) === cardKey(warehouseName)),
  );
}
