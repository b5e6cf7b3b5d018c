/** Puts the rows of a backup in place of those of a company file: all of them, in one transaction, or none. */
import { inTransaction } from '../../data/clients.ts';
import { quoteSqlServerIdentifier as quote } from '../../data/dialect/text.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { connectorTableVersions } from '../../schema/migrations/change-counters.ts';
import {
  decodeCell,
  stableStringify,
  type BackupCell,
  type BackupManifest,
  type BackupRow,
  type SnapshotForeignKey,
  type TableCount,
  type TableHead,
} from './format.ts';
import type { BackupTable, OpenBackup } from './read.ts';
import { takeBackupLock } from './snapshot.ts';

export interface RestoreResult {
  ok: true;
  encrypted: boolean;
  manifest: BackupManifest;
  restoredCounts: TableCount[];
}

type Named = Pick<TableHead, 'schema' | 'name'>;

const tableKey = ({ schema, name }: Named): string => `${schema}.${name}`;
const quoteQualified = ({ schema, name }: Named): string => `${quote(schema)}.${quote(name)}`;
/** For the names that go into texts of a statement. */
const literal = (text: string): string => `N'${text.replaceAll("'", "''")}'`;

export async function restoreDatabase(client: SqlServerClient, backup: OpenBackup): Promise<RestoreResult> {
  const { tables, foreignKeys, encrypted, manifest } = backup;
  const ordered = sortTablesForRestore(tables, foreignKeys);
  const restoredCounts = await inTransaction(client, async () => {
    await takeBackupLock(client, 'Exclusive');
    await ensureMissingRecoveryTables(client, tables);
    await validateRestoreSchema(client, tables);
    const { rows } = await client.query<{ name: string }>(
      `SELECT table_name AS name FROM information_schema.tables WHERE table_schema = N'dbo' AND table_type = N'BASE TABLE' ORDER BY table_name`,
    );
    const versions = `dbo.${connectorTableVersions.name}`;
    const { rows: seen } = await client.query(`SELECT MAX(change_version) AS version FROM ${versions}`);
    const all = rows.map(({ name }) => quoteQualified({ schema: 'dbo', name }));
    await client.query(all.map((table) => `ALTER TABLE ${table} NOCHECK CONSTRAINT ALL;`).join('\n'));
    for (const table of ordered.toReversed()) await client.query(`DELETE FROM ${quoteQualified(table)}`);
    for (const table of ordered) await insertTableRows(client, table);
    await client.query(
      all.map((table) => `ALTER TABLE ${table} WITH CHECK CHECK CONSTRAINT ALL;`).join('\n'),
    );
    // Those of the backup are older: whoever compares them has to find that everything has changed.
    await client.query(`UPDATE ${versions} SET change_version = change_version + $1`, [
      Number(seen[0]?.version) + 1,
    ]);
    return countRows(client, tables);
  });
  return { ok: true, encrypted, manifest, restoredCounts };
}

/** Parents before their children; tables that refer to each other in a circle come last. */
export function sortTablesForRestore<Table extends Named>(
  tables: readonly Table[],
  foreignKeys: readonly SnapshotForeignKey[],
): Table[] {
  const byKey = new Map(tables.map((table) => [tableKey(table), table]));
  const parentsOf = new Map([...byKey.keys()].map((key) => [key, new Set<string>()]));
  for (const { childSchema, childTable, parentSchema, parentTable } of foreignKeys) {
    const child = `${childSchema}.${childTable}`;
    const parent = `${parentSchema}.${parentTable}`;
    if (child !== parent && byKey.has(parent)) parentsOf.get(child)?.add(parent);
  }
  const sorted: Table[] = [];
  const waiting = new Set([...byKey.keys()].sort());
  for (;;) {
    const next = [...waiting].find((key) => [...parentsOf.get(key)!].every((parent) => !waiting.has(parent)));
    if (next === undefined) break;
    waiting.delete(next);
    sorted.push(byKey.get(next)!);
  }
  const circle = [...waiting].sort((one, other) => one.localeCompare(other));
  return [...sorted, ...circle.map((key) => byKey.get(key)!)];
}

/** Copies that a repair has put aside. No version of the program makes them by itself. */
export const isMorvaneRecoveryTable = ({ schema, name }: Named): boolean =>
  schema.toLowerCase() === 'dbo' && name.toLowerCase().startsWith('morvane_recovery_');

const tableColumnShape = ({ columns }: Pick<TableHead, 'columns'>): string =>
  stableStringify(
    columns.map(({ name, dataType, udtName, nullable, identity }) => ({
      name,
      dataType,
      udtName,
      nullable,
      identity,
    })),
  );

export const findRecoveryTableTemplate = <Table extends TableHead>(
  recoveryTable: TableHead,
  tables: readonly Table[],
): Table | undefined =>
  tables.find(
    (table) =>
      !isMorvaneRecoveryTable(table) &&
      table.schema === recoveryTable.schema &&
      tableColumnShape(table) === tableColumnShape(recoveryTable),
  );

export async function ensureMissingRecoveryTables(
  client: Pick<SqlServerClient, 'query'>,
  tables: readonly TableHead[],
): Promise<void> {
  for (const table of tables.filter(isMorvaneRecoveryTable)) {
    const { rows } = await client.query('SELECT OBJECT_ID($1) AS object_id', [quoteQualified(table)]);
    if (rows[0]?.object_id != null) continue;
    const template = findRecoveryTableTemplate(table, tables);
    if (!template || table.columns.length === 0) {
      throw new Error(
        `Restore target is missing recovery table ${tableKey(table)} and no matching permanent table can recreate it safely`,
      );
    }
    const columns = table.columns.map(({ name }) => quote(name)).join(', ');
    await client.query(
      `SELECT TOP (0) ${columns} INTO ${quoteQualified(table)} FROM ${quoteQualified(template)}`,
    );
  }
}

/** Whether every column of the backup has its place. Columns that the backup lacks get their defaults. */
export async function validateRestoreSchema(
  client: Pick<SqlServerClient, 'query'>,
  tables: readonly TableHead[],
): Promise<void> {
  const { rows } = await client.query<{ table_name: string; name: string; is_computed: boolean }>(
    `SELECT t.name AS table_name, c.name, c.is_computed
FROM sys.tables AS t
  INNER JOIN sys.schemas AS s ON s.schema_id = t.schema_id
  INNER JOIN sys.columns AS c ON c.object_id = t.object_id
WHERE s.name = N'dbo'`,
  );
  const target = new Map<string, Map<string, boolean>>();
  for (const { table_name, name, is_computed } of rows) {
    const key = table_name.toLowerCase();
    if (!target.has(key)) target.set(key, new Map());
    target.get(key)!.set(name.toLowerCase(), is_computed);
  }
  for (const table of tables) {
    const columns = target.get(table.name.toLowerCase());
    if (!columns) throw new Error(`Restore target is missing table ${tableKey(table)}`);
    for (const { name } of table.columns) {
      const isComputed = columns.get(name.toLowerCase());
      const key = `${tableKey(table)}.${name}`;
      if (isComputed === undefined) throw new Error(`Restore target is missing column ${key}`);
      if (isComputed) {
        throw new Error(`Restore target column is generated and cannot accept backup data: ${key}`);
      }
    }
  }
}

const MAX_INSERT_PARAMETERS = 1800;
const MAX_INSERT_ROWS = 500;

export async function insertTableRows(
  client: Pick<SqlServerClient, 'query'>,
  table: BackupTable,
): Promise<void> {
  const { columns, rowCount } = table;
  const name = quoteQualified(table);
  const identity = columns.findIndex((column) => column.identity);
  if (columns.length === 0) {
    for (let row = 0; row < rowCount; row += 1) await client.query(`INSERT INTO ${name} DEFAULT VALUES`);
    return;
  }
  let largest = 0;
  if (rowCount > 0) {
    const uniform = findUniformCells(table);
    // Not more for fewer parameters: a server keeps no plan of a text that is too long.
    const together = Math.min(MAX_INSERT_ROWS, Math.floor(MAX_INSERT_PARAMETERS / columns.length));
    if (identity >= 0) await client.query(`SET IDENTITY_INSERT ${name} ON`);
    try {
      for (const rows of inBatches(table.readRows(), together)) {
        await insertRows(client, table, rows, uniform);
        if (identity >= 0) {
          for (const row of rows) largest = Math.max(largest, Number(decodeCell(row[identity]!)) || 0);
        }
      }
    } finally {
      if (identity >= 0) await client.query(`SET IDENTITY_INSERT ${name} OFF`);
    }
  }
  if (identity < 0) return;
  // A table that never held a row would give its first one the very number that it is set to.
  await client.query(`IF EXISTS (
  SELECT 1 FROM sys.identity_columns WHERE object_id = OBJECT_ID(${literal(name)}) AND CAST(last_value AS BIGINT) IS NOT NULL
)
  DBCC CHECKIDENT (${literal(name)}, RESEED, ${largest})`);
}

/** By column: the cell that all rows have in common. Most columns are like that, and one parameter serves them. */
function findUniformCells({ columns, readRows }: BackupTable): (BackupCell | undefined)[] {
  let uniform: (BackupCell | undefined)[] | undefined;
  for (const rows of readRows()) {
    for (const row of rows) {
      uniform ??= columns.map((_column, index) => row[index]);
      uniform = uniform.map((cell, index) => (cell && isSameCell(cell, row[index]) ? cell : undefined));
    }
  }
  return uniform ?? [];
}

const valueOf = (cell: BackupCell): unknown => ('value' in cell ? cell.value : null);

const isSameCell = (one: BackupCell, other: BackupCell | undefined): boolean =>
  one.type === other?.type && valueOf(one) === valueOf(other);

function* inBatches(pieces: Iterable<BackupRow[]>, size: number): Generator<BackupRow[]> {
  let batch: BackupRow[] = [];
  for (const rows of pieces) {
    for (const row of rows) {
      batch.push(row);
      if (batch.length < size) continue;
      yield batch;
      batch = [];
    }
  }
  if (batch.length > 0) yield batch;
}

async function insertRows(
  client: Pick<SqlServerClient, 'query'>,
  table: TableHead,
  rows: readonly BackupRow[],
  uniform: readonly (BackupCell | undefined)[],
): Promise<void> {
  const { columns } = table;
  const values: unknown[] = [];
  const bind = (cell: BackupCell) => `$${values.push(asParameter(decodeCell(cell)))}`;
  const shared = uniform.map((cell) => cell && bind(cell));
  const places = rows.map((row) => {
    if (!Array.isArray(row) || row.length !== columns.length) {
      throw new Error(`Backup row width does not match columns for ${tableKey(table)}`);
    }
    return `(${row.map((cell, index) => shared[index] ?? bind(cell)).join(', ')})`;
  });
  const names = columns.map(({ name }) => quote(name)).join(', ');
  await client.query(`INSERT INTO ${quoteQualified(table)} (${names}) VALUES ${places.join(', ')}`, values);
}

const asParameter = (value: unknown): unknown =>
  typeof value === 'object' && value !== null && !Buffer.isBuffer(value) ? JSON.stringify(value) : value;

async function countRows(client: SqlServerClient, tables: readonly TableHead[]): Promise<TableCount[]> {
  if (tables.length === 0) return [];
  const { recordsets } = await client.query(
    tables.map((table) => `SELECT COUNT(*) AS count FROM ${quoteQualified(table)};`).join('\n'),
  );
  return tables.map((table, index) => {
    const count = Number(recordsets[index]?.[0]?.count);
    if (count !== table.rowCount) {
      throw new Error(
        `Restore validation failed for ${tableKey(table)}: expected ${table.rowCount}, found ${count}`,
      );
    }
    return { count, name: table.name, schema: table.schema };
  });
}
