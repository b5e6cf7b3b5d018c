/** Reads all tables of a company file as they stand at one moment, into the text that a backup keeps of them. */
import { createHash } from 'node:crypto';
import type { TableCount } from '../../contract/backups.ts';
import { allowSnapshots, inTransaction, readOneMoment } from '../../data/clients.ts';
import { quoteSqlServerIdentifier as quote } from '../../data/dialect/text.ts';
import { takeFileTurn } from '../../data/saving/file-turn.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { tableExists } from '../../data/server/probes.ts';
import { connectorTableVersions } from '../../schema/migrations/change-counters.ts';
import {
  encodeCell,
  stableStringify,
  type SnapshotColumn,
  type SnapshotForeignKey,
  type TableHead,
} from './format.ts';
import { chunksOf, type Spool } from './storage.ts';

/**
 * Turns the tables of schema dbo into one JSON text with a checksum and row counts. Outside a
 * transaction it first tries to read while others save; inside one, or when that try gives null,
 * it reads under table locks. Either way the rows go to the spool as text, table after table, and
 * memory keeps only where each table starts and ends. Each call of read() puts the text together
 * anew from heads and spool ranges, so the spool must stay open as long as the snapshot is used.
 */
export interface Snapshot {
  /** The text of the snapshot, in pieces; as often as it is wanted. */
  read(): Iterable<Buffer>;
  /**
   * SHA-256 in hex over the bytes that read() yields, in their order.
   */
  checksum: string;
  tableCounts: TableCount[];
}

interface FoundRows {
  tables: TableHead[];
  /** Of the tables, in their order. */
  rows: TableRows[];
  foreignKeys: SnapshotForeignKey[];
}

/** Within a transaction nobody changes what was read until it ends. */
export async function snapshotSqlServerDatabase(client: SqlServerClient, spool: Spool): Promise<Snapshot> {
  // Bytes that a first try may have left in the spool do no harm: only the ranges in rows are ever
  // read back.
  const { tables, foreignKeys, rows } =
    (!client.inTransaction && (await readWhileOthersSave(client, spool))) ||
    (await readUnderLocks(client, spool));

  function* read(): Generator<Buffer> {
    // The keys are written by hand in alphabetical order, here and for each table. The checksum
    // covers every byte, so a moved key or an added space changes it.
    yield Buffer.from(`{"foreignKeys":${stableStringify(foreignKeys)},"sequences":[],"tables":[`);
    for (const [index, { columns, name, rowCount, schema }] of tables.entries()) {
      yield Buffer.from(
        `${index ? ',' : ''}{"columns":${stableStringify(columns)},"name":${JSON.stringify(name)},"rowCount":${rowCount},"rows":[`,
      );
      // Heads and ranges are paired by index. A table without rows has start equal to end, so
      // nothing comes between its brackets.
      const { start, end } = rows[index]!;
      yield* chunksOf(spool, start, end);
      yield Buffer.from(`],"schema":${JSON.stringify(schema)}}`);
    }
    yield Buffer.from(']}');
  }
  const hash = createHash('sha256');
  // This pass has a generator of its own, so whoever writes the backup can still read from the
  // beginning.
  for (const bytes of read()) hash.update(bytes);
  return {
    read,
    checksum: hash.digest('hex'),
    tableCounts: tables.map(({ rowCount, name, schema }) => ({ count: rowCount, name, schema })),
  };
}

async function readWhileOthersSave(client: SqlServerClient, spool: Spool): Promise<FoundRows | null> {
  await allowSnapshots(client);
  // Columns, rows and foreign keys are all read within this one step, so they belong to the same
  // moment. The row count is taken from the rows as they arrive and needs no comparison.
  return readOneMoment(client, async () => {
    await takeFileTurn(client, 'Shared');
    const tables: TableHead[] = [];
    const rows: TableRows[] = [];
    for (const [name, columns] of await readColumns(client)) {
      // A table whose columns are all computed has nothing to select, so its rows are only
      // counted.
      const found = columns.length
        ? await readRows(client, name, columns, spool)
        : writeEmptyRows(await countRows(client, name), spool);
      tables.push({ columns, name, rowCount: found.count, schema: 'dbo' });
      rows.push(found);
    }
    return { tables, rows, foreignKeys: await readForeignKeys(client) };
  });
}

async function countRows(client: SqlServerClient, name: string): Promise<number> {
  const { rows } = await client.query(`SELECT COUNT(*) AS count FROM [dbo].${quote(name)}`);
  return Number(rows[0]?.count);
}

/**
 * Nobody can save while all tables are held, so most rows are read before that. Whatever has changed in the meantime is
 * read again: the counters that the triggers keep tell which tables those are.
 */
const readUnderLocks = (client: SqlServerClient, spool: Spool): Promise<FoundRows> =>
  inTransaction(client, async () => {
    await takeFileTurn(client, 'Shared');
    const columns = await readColumns(client);
    // Versions come before the rows: a change during the early reading then shows as a different
    // version later. Read afterwards, they would hide it.
    const versions = await readVersions(client);
    const early = new Map<string, TableRows>();
    // Only tables with a counter are worth reading early; for the others nothing would tell
    // whether the rows still hold.
    for (const name of versions.keys()) {
      const copied = columns.get(name);
      if (copied?.length) early.set(name, await readRows(client, name, copied, spool));
    }

    const counts = await holdTables(client, [...columns.keys()]);
    // This must follow the locks. A save that slipped in between an earlier look and the locks
    // would go unnoticed.
    const versionsNow = await readVersions(client);
    const held: TableHead[] = [];
    const heldRows: TableRows[] = [];
    for (const [name, copied] of columns) {
      const rowCount = counts.get(name) ?? 0;
      // Without a counter both versions are undefined and so equal, but early has no rows for that
      // table either, and it is read below.
      const known = versions.get(name) === versionsNow.get(name) ? early.get(name) : undefined;
      // With version 7 both times and 120 rows both times, the early range is kept. With 7 and
      // then 8, the table is read again and the old range is left unused in the spool.
      const found =
        known?.count === rowCount ? known : await readHeldRows(client, name, copied, rowCount, spool);
      held.push({ columns: copied, name, rowCount, schema: 'dbo' });
      heldRows.push(found);
    }
    return { tables: held, foreignKeys: await readForeignKeys(client), rows: heldRows };
  });

/** Where the text of a table's rows stands in the spool. */
interface TableRows {
  /**
   * The range runs from start up to, but not including, end.
   */
  start: number;
  end: number;
  count: number;
}

interface ColumnRow {
  table_name: string;
  name: string;
  type_name: string;
  is_nullable: boolean;
  is_identity: boolean;
  is_computed: boolean;
}

/** By table, in the order in which they are written. */
async function readColumns(client: SqlServerClient): Promise<Map<string, SnapshotColumn[]>> {
  // Two result sets come back: the names, which set the order of the tables, and the columns.
  // Joining types by user_type_id gives each column exactly one row.
  const { recordsets } = await client.query(`SELECT table_name AS name FROM information_schema.tables
WHERE table_schema = N'dbo' AND table_type = N'BASE TABLE' ORDER BY table_name;
SELECT t.name AS table_name, c.name, y.name AS type_name, c.is_nullable, c.is_identity, c.is_computed
FROM sys.tables AS t
  INNER JOIN sys.schemas AS s ON s.schema_id = t.schema_id
  INNER JOIN sys.columns AS c ON c.object_id = t.object_id
  INNER JOIN sys.types AS y ON y.user_type_id = c.user_type_id
WHERE s.name = N'dbo' ORDER BY t.name, c.column_id;`);
  const [names = [], columnRows = []] = recordsets;
  const columns = new Map<string, SnapshotColumn[]>(names.map((row) => [String(row.name), []]));
  for (const row of columnRows as unknown as ColumnRow[]) {
    // The server works out computed columns itself and accepts no values for them.
    if (row.is_computed) continue;
    columns.get(row.table_name)?.push({
      dataType: row.type_name,
      identity: row.is_identity,
      name: row.name,
      nullable: row.is_nullable,
      udtName: row.type_name,
    });
  }
  return columns;
}

/** Of the tables whose every change is counted. */
async function readVersions(client: SqlServerClient): Promise<Map<string, string>> {
  const counters = connectorTableVersions.name;
  // With no counters nothing is read early, and all tables are read under the locks.
  if (!(await tableExists(client, counters))) return new Map();
  // A counter whose trigger is gone would stand still while rows change, so it is left out.
  const { rows } = await client.query<{ table_name: string; change_version: unknown }>(
    `SELECT table_name, change_version FROM dbo.${counters}
WHERE OBJECT_ID(N'dbo.morvane_trg_connector_' + table_name, N'TR') IS NOT NULL`,
  );
  return new Map(rows.map((row) => [row.table_name, String(row.change_version)]));
}

/** Nobody changes the tables until the transaction ends, so that documents and their lines fit together. */
async function holdTables(client: SqlServerClient, names: readonly string[]): Promise<Map<string, number>> {
  if (names.length === 0) return new Map();
  // TABLOCK with HOLDLOCK keeps a shared lock on the whole table until the transaction ends:
  // others can read but not write. The results come in the order of the names, which is how the
  // counts are matched to them.
  const { recordsets } = await client.query(
    names
      .map((name) => `SELECT COUNT(*) AS count FROM [dbo].${quote(name)} WITH (TABLOCK, HOLDLOCK);`)
      .join('\n'),
  );
  return new Map(names.map((name, index) => [name, Number(recordsets[index]?.[0]?.count)]));
}

async function readHeldRows(
  client: SqlServerClient,
  name: string,
  columns: readonly SnapshotColumn[],
  rowCount: number,
  spool: Spool,
): Promise<TableRows> {
  if (rowCount > 0 && columns.length > 0) {
    const found = await readRows(client, name, columns, spool);
    // The count was taken when the table was locked and goes into the backup, so rows that
    // disagree with it end the backup.
    if (found.count === rowCount) return found;
    throw new Error(`The rows of dbo.${name} changed while they were read`);
  }
  return writeEmptyRows(rowCount, spool);
}

/**
 * Three rows become [],[],[] and none become nothing, so the number of rows survives without any
 * cells.
 */
function writeEmptyRows(count: number, spool: Spool): TableRows {
  const start = spool.size;
  spool.append(Buffer.from(Array<string>(count).fill('[]').join(',')));
  return { start, end: spool.size, count };
}

/** As numbers their last digits would get lost on the way. */
const EXACT_NUMBERS = new Set(['numeric', 'decimal', 'money', 'smallmoney']);

async function readRows(
  client: SqlServerClient,
  name: string,
  columns: readonly SnapshotColumn[],
  spool: Spool,
): Promise<TableRows> {
  const fields = columns.map((column) =>
    EXACT_NUMBERS.has(column.dataType)
      ? `CAST(${quote(column.name)} AS NVARCHAR(60)) AS ${quote(column.name)}`
      : quote(column.name),
  );
  const start = spool.size;
  let count = 0;
  const write = rowWriter(columns.length, spool);
  // Rows go to the spool as they arrive, so one table must be finished before the next begins, or
  // their ranges would mix.
  await client.readRows(`SELECT ${fields.join(', ')} FROM [dbo].${quote(name)}`, (row) => {
    write.row(row);
    count += 1;
  });
  // The last piece has to reach the spool before its size is taken as the end.
  write.end();
  return { start, end: spool.size, count };
}

const PIECE = 256 * 1024;
const [COMMA, OPEN, CLOSE] = [0x2c, 0x5b, 0x5d];

/** Most cells are like the one above them, so their bytes are kept. To join texts and encode them takes ten times as long. */
function rowWriter(width: number, spool: Spool) {
  // One buffer serves all pieces. That works because the spool encrypts and writes the bytes
  // before append returns.
  const piece = Buffer.allocUnsafe(PIECE);
  // One remembered cell for each column, starting as null together with the bytes of null, so
  // value and bytes agree from the first row on.
  const above = Array.from({ length: width }, () => ({ value: null as unknown, bytes: cellBytes(null) }));
  let at = 0;
  let isFirst = true;
  const end = (): void => {
    spool.append(piece.subarray(0, at));
    at = 0;
  };
  return {
    end,
    // Needs at least one column, since the opening bracket is written with the first cell.
    row(values: readonly unknown[]): void {
      if (!isFirst) piece[at++] = COMMA;
      isFirst = false;
      for (let place = 0; place < width; place += 1) {
        const cell = above[place]!;
        // Equal texts and numbers reuse their bytes. Dates and other objects are compared by
        // identity, so a new object is encoded again.
        if (values[place] !== cell.value) {
          cell.value = values[place];
          cell.bytes = cellBytes(cell.value);
        }
        // There is room without a check: each cell leaves three bytes free, enough for a closing
        // bracket, a comma and an opening bracket.
        piece[at++] = place ? COMMA : OPEN;
        // Three bytes more: what may stand before the next cell.
        if (at + cell.bytes.length + 3 > PIECE) end();
        // A cell too large for the buffer goes straight to the spool. The line above has just
        // emptied the buffer, so the order holds.
        if (cell.bytes.length + 3 > PIECE) spool.append(cell.bytes);
        else {
          piece.set(cell.bytes, at);
          at += cell.bytes.length;
        }
      }
      piece[at++] = CLOSE;
    },
  };
}

/** The most frequent kinds are written out: it takes half as long, and a company has millions of cells. */
function cellBytes(value: unknown): Buffer {
  if (typeof value === 'string') return Buffer.from(`{"type":"string","value":${JSON.stringify(value)}}`);
  // Number.isFinite converts nothing, so NaN, infinities and bigints go on to encodeCell. 12.5
  // becomes {"type":"number","value":12.5}, which is plain ASCII, so latin1 gives the same bytes
  // as UTF-8.
  if (Number.isFinite(value)) return Buffer.from(`{"type":"number","value":${String(value)}}`, 'latin1');
  if (value instanceof Date) return Buffer.from(`{"type":"date","value":"${value.toISOString()}"}`, 'latin1');
  return Buffer.from(JSON.stringify(encodeCell(value)));
}

/**
 * A key over several columns gives one entry, and two keys between the same tables give two. The
 * fixed order keeps the text, and so the checksum, the same for the same keys. SQL Server has no
 * deferrable keys.
 */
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
