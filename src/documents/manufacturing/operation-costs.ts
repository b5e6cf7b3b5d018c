/**
 * What operations cost follows from their stock movements, which a purchase of an earlier day may move: the costs of their
 * lines, their entry in the journal, and the figures beside the plan. Only what differs is written.
 */
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { together } from '../../data/together.ts';
import { buildManufacturingCostSync } from '../../inventory/manufacturing-cost-sync.ts';
import {
  setManufacturingCosts,
  type ManufacturingCostRefreshResult,
  type ManufacturingOperationCosts,
} from '../../inventory/stock-check.ts';
import { readBaseCurrencyName } from '../../masters/currencies.ts';
import { ensureManufacturingAccounts } from '../../masters/default-chart.ts';
import { DOCUMENT_NUMBERS } from '../../schema/document-numbers.ts';
import { compareRows, writeRows, writingsOf, type Differences } from '../../schema/engine/differing-rows.ts';
import { groupRows, listed } from '../../schema/engine/json-rows.ts';
import { journalEntries, journalEntryLines } from '../../schema/journal.ts';
import { manufacturingOperationMaterials } from '../../schema/manufacturing.ts';
import { getNextDocumentNumber } from '../../settings/document-numbers.ts';
import { MANUFACTURING_ACCOUNTS } from '../../shared/accounts/stock-in-accounts.ts';
import { cardLabel } from '../../shared/lookup.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, round, splitList } from '../../shared/values.ts';
import { buildOperationEntry, type SpentCost, type StockAccounts } from './operation-entry.ts';
import { isProduct } from './operations.ts';
import { recordManufacturingActuals, type ManufacturingActual } from './production-actuals.ts';

// ── reading ──────────────────────────────────────────────────────────────────────────────────────────────────

const ofOperations = (column: string): string => `${column} IN ${listed('$1')}`;

/** Of millions each value comes with its last digit, as text. */
const READ = `SELECT source_id, source_line_id, source_type, entered_quantity,
  CAST(value_delta_base AS NVARCHAR(40)) AS value_delta_base
FROM dbo.inventory_cost_movements
WHERE source_type IN (N'manufacturing_input', N'manufacturing_output') AND ${ofOperations('source_id')};
SELECT id, operation_date, notes, bom_id, production_order_id, planned_input_quantity, planned_output_quantity, planned_cost,
  actual_cost, posting_status
FROM dbo.manufacturing_operations WHERE ${ofOperations('id')} ORDER BY id;
SELECT id, operation_id, line_type, quantity, cost, line_total FROM dbo.manufacturing_operation_materials
WHERE ${ofOperations('operation_id')} ORDER BY operation_id, line_no, id;
SELECT operation_id, description, account_id, account_label, currency_name, equivalent_rate, exchange_rate,
  COALESCE(amount_foreign, amount) AS amount_foreign, COALESCE(amount_base, amount) AS amount_base
FROM dbo.manufacturing_operation_extra_costs WHERE ${ofOperations('operation_id')} ORDER BY operation_id, line_no, id;
SELECT id, source_id, entry_number, entry_date, currency_name, description FROM dbo.journal_entries
WHERE source_type = N'manufacturing' AND ${ofOperations('source_id')};
SELECT l.id, e.source_id, l.line_no, l.account_id, l.account_name, l.currency_name, l.equivalent_rate, l.exchange_rate,
  l.description, l.debit, l.credit
FROM dbo.journal_entry_lines AS l INNER JOIN dbo.journal_entries AS e ON e.id = l.entry_id
WHERE e.source_type = N'manufacturing' AND ${ofOperations('e.source_id')};`;

/** Null where the company has never manufactured. */
async function readStockAccounts(client: SqlServerClient): Promise<StockAccounts | null> {
  const { rows } = await client.query(
    `SELECT id, account_number, account_name FROM dbo.account_cards
     WHERE account_number IN ($1, $2) ORDER BY account_number`,
    MANUFACTURING_ACCOUNTS,
  );
  const [rawMaterials, finishedGoods] = rows.map((card) => ({
    account_id: Number(card.id),
    account_name: cardLabel(card.account_number, card.account_name),
  }));
  return rawMaterials && finishedGoods ? { rawMaterials, finishedGoods } : null;
}

async function requireStockAccounts(client: SqlServerClient): Promise<StockAccounts> {
  const accounts = await readStockAccounts(client);
  if (accounts) return accounts;
  await ensureManufacturingAccounts(client, await readBaseCurrencyName(client));
  return (await readStockAccounts(client))!;
}

const toSpentCost = (row: SqlRow, baseCurrencyName: string): SpentCost => ({
  account: { account_id: storedNumber(row.account_id) || null, account_name: cleanText(row.account_label) },
  description: cleanText(row.description),
  currencyName: cleanText(row.currency_name) || baseCurrencyName,
  equivalentRate: storedNumber(row.equivalent_rate) || 1,
  exchangeRate: storedNumber(row.exchange_rate) || 1,
  amountForeign: storedNumber(row.amount_foreign),
  amountBase: storedNumber(row.amount_base),
});

// ── comparing ────────────────────────────────────────────────────────────────────────────────────────────────

const entryColumns = ['entry_date', 'currency_name', 'description'];
const entryLineColumns = [
  'account_id',
  'account_name',
  'currency_name',
  'equivalent_rate',
  'exchange_rate',
  'description',
  'debit',
  'credit',
];

interface ComparedOperations {
  lines: Differences;
  entries: Differences;
  entryLines: Differences;
  actuals: ManufacturingActual[];
  totals: { operationId: number; consumedTotal: number; producedTotal: number }[];
  /** Operations of which anything differs. */
  changedIds: number[];
}

interface CostedOperation {
  header: SqlRow;
  totals: ComparedOperations['totals'][number];
  notes: string;
  entry: ReturnType<typeof buildOperationEntry>;
}

function costOperation(
  header: SqlRow,
  totals: CostedOperation['totals'],
  costs: readonly SqlRow[] = [],
  accounts: StockAccounts,
  baseCurrencyName: string,
): CostedOperation {
  const notes = cleanText(header.notes);
  const spent = costs.map((row) => toSpentCost(row, baseCurrencyName));
  const value = { consumedValue: totals.consumedTotal, costs: spent, notes };
  return { header, totals, notes, entry: buildOperationEntry(value, accounts, baseCurrencyName) };
}

function compareEntries(
  operations: readonly CostedOperation[],
  storedEntries: readonly SqlRow[],
  storedLines: readonly SqlRow[],
  baseCurrencyName: string,
): Pick<ComparedOperations, 'entries' | 'entryLines'> {
  const headers = operations
    .filter(({ entry }) => entry.length)
    .map(({ header, notes }) => ({
      source_id: header.id,
      entry_date: header.operation_date,
      currency_name: baseCurrencyName,
      description: notes,
    }));
  const lines = operations.flatMap(({ header, entry }) =>
    entry.map((line) => ({ source_id: header.id, ...line })),
  );
  return {
    entries: compareRows(headers, storedEntries, ['source_id'], entryColumns),
    entryLines: compareRows(lines, storedLines, ['source_id', 'line_no'], entryLineColumns),
  };
}

/** What has no movements is none of costing's business. */
async function compareOperations(
  client: SqlServerClient,
  operationIds: readonly number[],
  readingAccounts: StockAccounts | Promise<StockAccounts>,
): Promise<ComparedOperations> {
  const [accounts, baseCurrencyName, { recordsets }] = await together([
    readingAccounts,
    // Asked of the file itself: after a restore nobody is signed in to it.
    readBaseCurrencyName(client),
    client.query(READ, [JSON.stringify(operationIds)]),
  ]);
  const [movements = [], headers = [], storedLines = [], ...others] = recordsets;
  const [costs = [], storedEntries = [], storedEntryLines = []] = others;
  const sync = buildManufacturingCostSync(movements);
  const totalsOf = new Map(sync.operations.map((totals) => [totals.operationId, totals]));
  const ofCosted = (rows: readonly SqlRow[], owner: string) =>
    rows.filter((row) => totalsOf.has(Number(row[owner])));
  const linesOf = groupRows(storedLines, 'operation_id');
  const costsOf = groupRows(costs, 'operation_id');
  const operations = ofCosted(headers, 'id').map((header) =>
    costOperation(
      header,
      totalsOf.get(Number(header.id))!,
      costsOf.get(String(header.id)),
      accounts,
      baseCurrencyName,
    ),
  );

  const lines = compareRows(
    sync.lines.map(({ operationId, lineId, unitCost, lineTotal }) => ({
      ...{ id: lineId, operation_id: operationId, cost: unitCost, line_total: round(lineTotal) },
    })),
    ofCosted(storedLines, 'operation_id'),
    ['id'],
    ['cost', 'line_total'],
  );
  const { entries, entryLines } = compareEntries(
    operations,
    ofCosted(storedEntries, 'source_id'),
    ofCosted(storedEntryLines, 'source_id'),
    baseCurrencyName,
  );
  const otherwiseCosted = operations.filter(
    ({ header, totals }) => storedNumber(header.actual_cost) !== round(Math.max(totals.producedTotal, 0)),
  );
  const differing = [
    ...lines.changed.map((row) => row.operation_id),
    ...[entries, entryLines]
      .flatMap(({ missing, changed, gone }) => [...missing, ...changed, ...gone])
      .map((row) => row.source_id),
    ...otherwiseCosted.map(({ header }) => header.id),
  ];
  return {
    ...{ lines, entries, entryLines },
    actuals: operations.map(({ header, totals }) =>
      toActual(header, linesOf.get(String(header.id)) ?? [], totals.producedTotal),
    ),
    totals: operations.map(({ totals }) => totals),
    changedIds: [...new Set(differing.map(Number))],
  };
}

function toActual(header: SqlRow, lines: readonly SqlRow[], actualCost: number): ManufacturingActual {
  const used = lines.filter((line) => !isProduct(line));
  return {
    operationId: Number(header.id),
    bomId: header.bom_id,
    productionOrderId: header.production_order_id,
    plannedInputQuantity: storedNumber(header.planned_input_quantity),
    plannedOutputQuantity: storedNumber(header.planned_output_quantity),
    actualInputQuantity: used.reduce((sum, { quantity }) => sum + storedNumber(quantity), 0),
    actualOutputQuantity: storedNumber(lines.find(isProduct)?.quantity),
    plannedCost: storedNumber(header.planned_cost),
    actualCost,
    postingStatus: cleanText(header.posting_status),
  };
}

// ── writing ──────────────────────────────────────────────────────────────────────────────────────────────────

/** Answers the numbers of the entries, by operation. A stored entry keeps its own. */
async function writeEntries(
  client: SqlServerClient,
  databaseName: string,
  operationIds: readonly number[],
  { entries, entryLines }: ComparedOperations,
): Promise<Map<number, string>> {
  const missing = [];
  for (const row of entries.missing) {
    const number = await getNextDocumentNumber(
      client,
      databaseName,
      DOCUMENT_NUMBERS['manufacturing-journal'],
    );
    missing.push({ ...row, entry_number: number, source_type: 'manufacturing' });
  }
  const columns = ['entry_number', 'source_type', 'source_id', ...entryColumns];
  await writeRows(
    client,
    writingsOf(journalEntries, ['id'], columns, { ...entries, missing }, { figures: entryColumns }),
  );

  const { rows } = await client.query(
    `SELECT id, source_id, entry_number FROM dbo.journal_entries
     WHERE source_type = N'manufacturing' AND ${ofOperations('source_id')}`,
    [JSON.stringify(operationIds)],
  );
  const idOf = new Map(rows.map((row) => [cleanText(row.source_id), row.id]));
  const lines = {
    ...entryLines,
    missing: entryLines.missing.map((row) => ({ ...row, entry_id: idOf.get(cleanText(row.source_id)) })),
  };
  const lineColumns = ['entry_id', 'line_no', ...entryLineColumns];
  await writeRows(
    client,
    writingsOf(journalEntryLines, ['id'], lineColumns, lines, { figures: entryLineColumns }),
  );
  return new Map(rows.map((row) => [Number(row.source_id), cleanText(row.entry_number)]));
}

const OPERATIONS_AT_ONCE = 1000;

const readOperationIds = async (client: SqlServerClient): Promise<number[]> => {
  const { rows } = await client.query('SELECT id FROM dbo.manufacturing_operations ORDER BY id');
  return rows.map(({ id }) => Number(id));
};

/** In the caller's transaction, after its costing. Without ids all operations are looked at. */
export async function refreshManufacturingCosts(
  client: SqlServerClient,
  databaseName: string,
  { operationIds = [] }: { operationIds?: readonly number[] },
): Promise<ManufacturingCostRefreshResult> {
  const operationResults = new Map<number, ManufacturingOperationCosts>();
  let updatedOperations = 0;
  const ids = operationIds.length ? operationIds : await readOperationIds(client);
  if (!ids.length) return { updatedOperations, operationResults };
  const accounts = requireStockAccounts(client);
  for (const some of splitList(ids, OPERATIONS_AT_ONCE)) {
    const compared = await compareOperations(client, some, accounts);
    const { lines, actuals, totals, changedIds } = compared;
    await writeRows(
      client,
      writingsOf(manufacturingOperationMaterials, ['id'], ['cost', 'line_total'], {
        ...lines,
        ...{ missing: [], gone: [] },
      }),
    );
    const [entryNumbers] = await together([
      writeEntries(client, databaseName, some, compared),
      recordManufacturingActuals(client, actuals),
    ]);
    updatedOperations += changedIds.length;
    for (const { operationId, ...costs } of totals) {
      operationResults.set(operationId, {
        ...costs,
        journalEntryNumber: entryNumbers.get(operationId) ?? '',
      });
    }
  }
  return { updatedOperations, operationResults };
}

/** Without a lock: operations that don't follow their movements, as after an upgrade. */
export async function findWrongOperations(client: SqlServerClient): Promise<number[]> {
  const ids = await readOperationIds(client);
  if (!ids.length) return [];
  const accounts = await readStockAccounts(client);
  if (!accounts) return ids;
  const wrong: number[] = [];
  for (const some of splitList(ids, OPERATIONS_AT_ONCE)) {
    wrong.push(...(await compareOperations(client, some, accounts)).changedIds);
  }
  return wrong;
}

/** For the start of the program. */
export const followManufacturingCosts = (): void =>
  setManufacturingCosts({ refresh: refreshManufacturingCosts, findWrong: findWrongOperations });
