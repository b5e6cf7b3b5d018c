/** Reads all tables of a company file as they stand at one moment, into the text that a backup keeps of them. */
import { createHash } from 'node:crypto';
import { inTransaction } from '../../data/clients.ts';
import { quoteSqlServerIdentifier as quote } from '../../data/dialect/text.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import {
  encodeCell,
  stableStringify,
  type SnapshotColumn,
  type SnapshotForeignKey,
  type TableCount,
  type TableHead,
} from './format.ts';
import type { Spool } from './storage.ts';

export const takeBackupLock = (client: SqlServerClient, mode: 'Shared' | 'Exclusive') =>
  client.query(
    `EXEC sp_getapplock @Resource=N'morvane-backup-restore', @LockMode='${mode}', @LockOwner='Transaction'`,
  );

const PIECE = 256 * 1024;

/** Answers the checksum of what it wrote, and how many rows each table has. */
export async function snapshotSqlServerDatabase(
  client: SqlServerClient,
  spool: Spool,
): Promise<{ checksum: string; tableCounts: TableCount[] }> {
  const hash = createHash('sha256');
  let text = '';
  const flush = () => {
    const bytes = Buffer.from(text);
    text = '';
    hash.update(bytes);
    spool.append(bytes);
  };
  const write = (piece: string) => {
    text += piece;
    if (text.length > PIECE) flush();
  };
  const tables = await inTransaction(client, async () => {
    await takeBackupLock(client, 'Shared');
    const heads = await holdTables(client);
    write(`{"foreignKeys":${stableStringify(await readForeignKeys(client))},"sequences":[],"tables":[`);
    for (const [index, table] of heads.entries()) {
      const { columns, name, rowCount, schema } = table;
      write(
        `${index ? ',' : ''}{"columns":${stableStringify(columns)},"name":${JSON.stringify(name)},"rowCount":${rowCount},"rows":[`,
      );
      await writeRows(client, table, write);
      write(`],"schema":${JSON.stringify(schema)}}`);
    }
    write(']}');
    return heads;
  });
  flush();
  return {
    checksum: hash.digest('hex'),
    tableCounts: tables.map(({ rowCount, name, schema }) => ({ count: rowCount, name, schema })),
  };
}

interface ColumnRow {
  table_name: string;
  name: string;
  type_name: string;
  is_nullable: boolean;
  is_identity: boolean;
  is_computed: boolean;
}

/** Nobody changes the tables until the transaction ends, so that documents and their lines fit together. */
async function holdTables(client: SqlServerClient): Promise<TableHead[]> {
  const { recordsets } = await client.query(`SELECT table_name AS name FROM information_schema.tables
WHERE table_schema = N'dbo' AND table_type = N'BASE TABLE' ORDER BY table_name;
SELECT t.name AS table_name, c.name, y.name AS type_name, c.is_nullable, c.is_identity, c.is_computed
FROM sys.tables AS t
  INNER JOIN sys.schemas AS s ON s.schema_id = t.schema_id
  INNER JOIN sys.columns AS c ON c.object_id = t.object_id
  INNER JOIN sys.types AS y ON y.user_type_id = c.user_type_id
WHERE s.name = N'dbo' ORDER BY t.name, c.column_id;`);
  const [names = [], columnRows = []] = recordsets;
  const columns = new Map<string, SnapshotColumn[]>();
  for (const row of columnRows as unknown as ColumnRow[]) {
    if (!columns.has(row.table_name)) columns.set(row.table_name, []);
    if (row.is_computed) continue;
    columns.get(row.table_name)!.push({
      dataType: row.type_name,
      identity: row.is_identity,
      name: row.name,
      nullable: row.is_nullable,
      udtName: row.type_name,
    });
  }
  const tables = names.map((row) => String(row.name));
  if (tables.length === 0) return [];
  const counts = await client.query(
    tables
      .map((name) => `SELECT COUNT(*) AS count FROM [dbo].${quote(name)} WITH (TABLOCK, HOLDLOCK);`)
      .join('\n'),
  );
  return tables.map((name, index) => ({
    columns: columns.get(name) ?? [],
    name,
    rowCount: Number(counts.recordsets[index]?.[0]?.count),
    schema: 'dbo',
  }));
}

/** As numbers their last digits would get lost on the way. */
const EXACT_NUMBERS = new Set(['numeric', 'decimal', 'money', 'smallmoney']);

async function writeRows(
  client: SqlServerClient,
  { columns, name, rowCount }: TableHead,
  write: (text: string) => void,
): Promise<void> {
  if (rowCount === 0) return;
  let count = 0;
  if (columns.length === 0) {
    for (; count < rowCount; count += 1) write(count ? ',[]' : '[]');
    return;
  }
  const fields = columns.map((column) =>
    EXACT_NUMBERS.has(column.dataType)
      ? `CAST(${quote(column.name)} AS NVARCHAR(60)) AS ${quote(column.name)}`
      : quote(column.name),
  );
  await client.readRows(`SELECT ${fields.join(', ')} FROM [dbo].${quote(name)}`, (row) => {
    write((count ? ',' : '') + JSON.stringify(row.map(encodeCell)));
    count += 1;
  });
  if (count !== rowCount) throw new Error(`The rows of dbo.${name} changed while they were read`);
}

async function readForeignKeys(client: SqlServerClient): Promise<SnapshotForeignKey[]> {
  const { rows } = await client.query<{
    child: string;
    parent: string;
  }>(`SELECT c.name AS child, p.name AS parent
FROM sys.foreign_keys AS k
  INNER JOIN sys.tables AS c ON c.object_id = k.parent_object_id
  INNER JOIN sys.schemas AS cs ON cs.schema_id = c.schema_id
  INNER JOIN sys.tables AS p ON p.object_id = k.referenced_object_id
  INNER JOIN sys.schemas AS ps ON ps.schema_id = p.schema_id
WHERE cs.name = N'dbo' AND ps.name = N'dbo' ORDER BY c.name, p.name, k.name`);
  return rows.map(({ child, parent }) => ({
    childSchema: 'dbo',
    childTable: child,
    deferrable: false,
    parentSchema: 'dbo',
    parentTable: parent,
  }));
}
