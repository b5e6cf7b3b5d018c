/** A company file as a database, and this desktop's own store: indexes, size, relations, physical damage. */
import type { SqlRow, SqlServerClient, SqlServerPool } from '../data/server/client.ts';
import { isReferenceError } from '../data/server/failures.ts';
import { writeTogether, type LocalDatabase } from '../local/tables.ts';
import {
  currentDatabaseName,
  numberFromResult,
  quoteSqlServerIdentifier as quote,
  withCompanyClient,
  type FileMaintenanceContext,
} from './context.ts';

/**
 * Looks after the company database on SQL Server and the local SQLite store: rebuilds indexes,
 * shrinks files, checks foreign keys again, looks for damaged pages and deletes finished local
 * rows. Each server operation works on one client from withCompanyClient and asks for no
 * transaction, so what is done before a failure stays done. Findings are returned as a full count
 * with a limited list of rows as JSON.
 */
type Pool = SqlServerPool | null | undefined;

// ── indexes ──────────────────────────────────────────────────────────────────────────────────────────────────

const TABLES = `SELECT s.name AS schema_name, t.name AS table_name
FROM sys.tables AS t INNER JOIN sys.schemas AS s ON s.schema_id = t.schema_id WHERE t.is_ms_shipped = 0`;

export const reindexSqlServerDatabase = (
  pool: Pool,
): Promise<{ databaseName: string; rebuiltTableCount: number }> =>
  withCompanyClient(pool, async (client) => {
    const databaseName = await currentDatabaseName(client);
    const { rows } = await client.query(TABLES);
    for (const { schema_name: schema, table_name: table } of rows) {
      // The first table that fails ends the run; tables before it keep their rebuilt indexes.
      await client.query(`ALTER INDEX ALL ON ${quote(schema)}.${quote(table)} REBUILD`);
    }
    // A rebuild renews only the statistics that belong to indexes; this also reaches those on
    // other columns.
    await client.query('EXEC sp_updatestats');
    return { databaseName, rebuiltTableCount: rows.length };
  });

export function reindexSqliteDatabase(store: LocalDatabase | null | undefined): void {
  if (typeof store?.exec !== 'function') throw new Error('Local database is unavailable');
  store.exec('REINDEX');
  store.exec('PRAGMA optimize');
}

export async function runReindexFilesMaintenance({
  companyPool,
  localDatabase,
}: Pick<FileMaintenanceContext, 'companyPool' | 'localDatabase'>) {
  // The server comes first: if it fails, the local store is left untouched.
  const rebuilt = await reindexSqlServerDatabase(companyPool);
  reindexSqliteDatabase(localDatabase);
  return { ...rebuilt, completedAt: new Date().toISOString() };
}

// ── size ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** Files are counted in pages of 8 KB. */
const readSizeMb = async (client: SqlServerClient): Promise<number> =>
  numberFromResult(
    await client.query(
      'SELECT CAST(SUM(CAST(size AS BIGINT)) * 8.0 / 1024 AS DECIMAL(18, 2)) AS size_mb FROM sys.database_files',
    ),
    'size_mb',
  );

/**
 * The share of free space, in percent, to be left in the files after shrinking, so that new rows
 * do not make them grow again at once.
 */
const FREE_PERCENT = 10;

export const compactSqlServerDatabase = (pool: Pool) =>
  withCompanyClient(pool, async (client) => {
    const databaseName = await currentDatabaseName(client);
    // Data and log files are added together: 12,800 pages make 100 MB. The size is read again
    // after shrinking, on the same client, so the two can be compared.
    const beforeSizeMb = await readSizeMb(client);
    await client.query(`DBCC SHRINKDATABASE (${quote(databaseName)}, ${FREE_PERCENT}) WITH NO_INFOMSGS`);
    return { databaseName, beforeSizeMb, afterSizeMb: await readSizeMb(client) };
  });

// ── relations ────────────────────────────────────────────────────────────────────────────────────────────────

const RELATIONS = `SELECT s.name AS schema_name, t.name AS table_name, k.name AS constraint_name
FROM sys.foreign_keys AS k INNER JOIN sys.tables AS t ON t.object_id = k.parent_object_id
  INNER JOIN sys.schemas AS s ON s.schema_id = t.schema_id WHERE t.is_ms_shipped = 0`;

/**
 * Cuts the list, not the count: with 35 broken rows and a limit of 20, issueCount still says 35.
 */
const asDetails = (rows: readonly SqlRow[], most: number): string[] =>
  rows.slice(0, most).map((row) => JSON.stringify(row));

export interface RelationsResult {
  relationCount: number;
  issueCount: number;
  details: string[];
}

export const rebuildRelations = (pool: Pool): Promise<RelationsResult> =>
  withCompanyClient(pool, async (client) => {
    const { rows } = await client.query(RELATIONS);
    // In WITH CHECK CHECK CONSTRAINT the first part tests the rows already there and the second
    // switches the constraint on. Each foreign key has its own statement, so a broken one does not
    // keep the rest from being done.
    for (const { schema_name: schema, table_name: table, constraint_name: name } of rows) {
      // A relation that rows break stays as it was: these rows are what the check below has to tell.
      await client
        .query(`ALTER TABLE ${quote(schema)}.${quote(table)} WITH CHECK CHECK CONSTRAINT ${quote(name)}`)
        .catch((error: unknown) => {
          // Only broken references are passed over. A lost connection or a missing right, for
          // example, still ends the operation.
          if (!isReferenceError(error)) throw error;
        });
    }
    // ALL_CONSTRAINTS includes those that are switched off. Check constraints are tested as well
    // as foreign keys, so issueCount can hold rows that belong to no relation.
    const found = await client.query('DBCC CHECKCONSTRAINTS WITH ALL_CONSTRAINTS, NO_INFOMSGS');
    return {
      relationCount: rows.length,
      issueCount: found.rows.length,
      details: asDetails(found.rows, 20),
    };
  });

// ── physical damage ──────────────────────────────────────────────────────────────────────────────────────────

/** The later kinds are pages that were restored, repaired or given up since. */
const SUSPECT_PAGES = `SELECT COUNT(*) AS count FROM msdb.dbo.suspect_pages
WHERE database_id = DB_ID() AND event_type IN (1, 2, 3)`;

export const inspectPhysicalStructure = (pool: Pool) =>
  withCompanyClient(pool, async (client) => {
    const databaseName = await currentDatabaseName(client);
    // As a table, or the first finding would end the inspection as an error.
    const { rows } = await client.query(
      `DBCC CHECKDB (${quote(databaseName)}) WITH NO_INFOMSGS, ALL_ERRORMSGS, TABLERESULTS`,
    );
    // The server notes these pages in msdb when it meets them, so they may tell of damage from
    // before this inspection.
    const suspectPageCount = numberFromResult(await client.query(SUSPECT_PAGES));
    // A page that both sources report counts twice. Only zero from both is healthy.
    const issueCount = rows.length + suspectPageCount;
    return { healthy: issueCount === 0, issueCount, suspectPageCount, details: asDetails(rows, 40) };
  });

// ── what is finished ─────────────────────────────────────────────────────────────────────────────────────────

export function clearLocalTemporaryResults(store: LocalDatabase | null | undefined): {
  deletedRowCount: number;
} {
  if (typeof store?.prepare !== 'function') throw new Error('Local database is unavailable');
  // Both deletions are handed over as one unit, and their row counts are added: 40 and 2 give 42.
  const deletedRowCount = writeTogether(store, () =>
    [
      `DELETE FROM local_sync_operations WHERE status IN ('synced', 'complete', 'completed')`,
      `DELETE FROM local_id_mappings WHERE TRIM(mapping_key) = ''`,
    ].reduce((sum, statement) => sum + store.prepare(statement).run().changes, 0),
  );
  store.exec('PRAGMA optimize');
  return { deletedRowCount };
}
