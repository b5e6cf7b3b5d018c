/** What every maintenance operation is given, and how it reaches the company file. */
import { rebuildAccountingEngine, type EngineCompany } from '../accounting/engine.ts';
import { holdTableVersions } from '../data/proven-parts.ts';
import { refreshActiveAccountingEngine } from '../accounting/refresh.ts';
import type { AccountingEngineResult } from '../contract/engine-reports.ts';
import type { FileMaintenanceResult } from '../contract/file-maintenance.ts';
import { inTransaction, withClient } from '../data/clients.ts';
import { quoteSqlServerIdentifier as quote } from '../data/dialect/text.ts';
import { STOCK_MUTATION_LOCK_SQL } from '../data/saving/stock-safety.ts';
import type { QueryResult, SqlServerClient, SqlServerPool } from '../data/server/client.ts';
import { runWithSqlServerDeadlockRetry } from '../data/server/deadlock-retry.ts';
import type { LocalDatabase } from '../local/tables.ts';

/** In the client's transaction it answers also in how many lines of sales it has corrected the cost. */
export type RebuildAccounting = (
  client: SqlServerClient,
) => Promise<AccountingEngineResult & { updatedSalesLines?: number }>;

/**
 * For the open company. In a transaction all at once, while others who save wait. For whoever only looks some documents at a
 * time, so that nobody waits for him.
 */
export const rebuildAccountingOf =
  (company: EngineCompany): RebuildAccounting =>
  (client) =>
    client.inTransaction ? rebuildAccountingEngine(client, company) : refreshActiveAccountingEngine();

/** An operation fails with its own message when it needs a piece that is absent. */
export interface FileMaintenanceContext {
  companyPool?: SqlServerPool;
  localDatabase?: LocalDatabase;
  rebuildAccounting?: RebuildAccounting;
  /** Opens no transaction of its own. */
  ensureCompleteSchema?: (client: SqlServerClient, databaseName: string) => Promise<void>;
  createCleanFile?: () => Promise<FileMaintenanceResult>;
}

export async function withCompanyClient<Result>(
  pool: SqlServerPool | null | undefined,
  step: (client: SqlServerClient) => Promise<Result>,
  { transaction = false } = {},
): Promise<Result> {
  if (typeof pool?.connect !== 'function') throw new Error('SQL Server connection is unavailable');
  return withClient(pool, (client) =>
    transaction ? inTransaction(client, () => step(client)) : step(client),
  );
}

/**
 * All that the step changes, or nothing. Others who save documents wait meanwhile: the locks come in the order in which saves
 * take them.
 */
export const changeBooks = <Result>(
  pool: SqlServerPool | null | undefined,
  step: (client: SqlServerClient) => Promise<Result>,
): Promise<Result> =>
  runWithSqlServerDeadlockRetry(() =>
    withCompanyClient(
      pool,
      async (client) => {
        await client.query(STOCK_MUTATION_LOCK_SQL);
        await holdTableVersions(client);
        return step(client);
      },
      { transaction: true },
    ),
  );

export async function currentDatabaseName(client: Pick<SqlServerClient, 'query'>): Promise<string> {
  const { rows } = await client.query('SELECT DB_NAME() AS database_name');
  const name = String(rows[0]?.database_name ?? '').trim();
  if (!name) throw new Error('Could not identify the open company database');
  return name;
}

export const numberFromResult = ({ rows }: Pick<QueryResult, 'rows'>, column = 'count'): number =>
  Number(rows[0]?.[column] ?? 0);

export function quoteSqlServerIdentifier(name: unknown): string {
  const text = String(name ?? '').trim();
  if (!text) throw new Error('Database name is required');
  return quote(text);
}
