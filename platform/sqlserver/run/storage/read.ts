/** Reads the objects of a database from its catalogue tables. */
import type Sqlite from 'better-sqlite3';
import type {
  CatalogueObject,
  ColumnInfo,
  DefaultInfo,
  ForeignKeyInfo,
  IndexInfo,
  SequenceInfo,
  TableInfo,
  TriggerInfo,
} from '../../check/catalogue.ts';
import type { ReferentialAction } from '../../tree/nodes.ts';
import type { SqlType } from '../../types.ts';
import { checkInfo, defaultInfo, indexInfo, triggerInfo, viewInfo } from './records.ts';

/**
 * `text` and `detail` are null in rows that keep none, such as that of a table, so they are read
 * only for the types that write them.
 */
interface ObjectRow {
  id: number;
  name: string;
  type: string;
  parent: number;
  text: string;
  disabled: number;
  detail: string;
}

/**
 * `default_id` is 0 for a column without a default; `seed` is null for a column without identity.
 */
interface ColumnRow {
  object: number;
  id: number;
  name: string;
  type: string;
  length: number | null;
  precision: number | null;
  scale: number | null;
  nullable: number;
  seed: number | null;
  increment: number | null;
  default_id: number | null;
}

/**
 * Reads each catalogue table once and joins the rows in memory through maps by id, instead of
 * asking anew for every table. Parsing of the kept texts is left to the records, which do it on
 * demand.
 */
export function readObjects(sqlite: Sqlite.Database, database: string): CatalogueObject[] {
  const all = <Row>(sql: string) => rowsOf<Row>(sqlite, sql);
  const objects = all<ObjectRow>('select * from "$objects" order by id');
  // Tables, views and sequences have parent 0, so group 0 holds the objects to return, and the
  // group under a table's id holds its constraints and triggers.
  const parts = groupBy(objects, (row) => row.parent);
  const columns = groupBy(
    all<ColumnRow>('select * from "$columns" order by object, id'),
    (row) => row.object,
  );
  const indexes = readIndexes(sqlite);
  // The name and the disabled flag of a foreign key stand in its `$objects` row, so the key reader
  // needs those rows by id.
  const keys = readForeignKeys(sqlite, new Map(objects.map((row) => [row.id, row])));

  return (parts.get(0) ?? []).map((row): CatalogueObject => {
    const shared = { id: row.id, database, schema: 'dbo', name: row.name };
    if (row.type === 'SO') {
      const detail = JSON.parse(row.detail) as {
        type: SqlType;
        start: string;
        increment: string;
        cached?: boolean;
      };
      // Both numbers were written as strings, since JSON has no bigint. A row without `cached`
      // counts as cached.
      const { start, increment, cached = true } = detail;
      return {
        kind: 'sequence',
        ...shared,
        type: detail.type,
        start: BigInt(start),
        increment: BigInt(increment),
        cached,
      } satisfies SequenceInfo;
    }
    const own = parts.get(row.id) ?? [];
    // Defaults are keyed by their own id, which is what a column row names in `default_id`.
    const defaults = new Map(
      own
        .filter((part) => part.type === 'D')
        .map((part) => [part.id, defaultInfo(part.id, part.name, part.text)]),
    );
    const ownColumns = (columns.get(row.id) ?? []).map((column) => columnInfo(column, defaults));
    if (row.type === 'V') return viewInfo({ ...shared, columns: ownColumns, text: row.text });
    // Whatever is neither a sequence nor a view is taken for a table. Its checks and triggers come
    // out in order of id, because the rows were read in that order and grouping keeps it.
    return {
      kind: 'table',
      ...shared,
      storedAs: row.name,
      columns: ownColumns,
      indexes: indexes.get(row.id) ?? [],
      checks: own
        .filter((part) => part.type === 'C')
        .map((part) => checkInfo(part.id, part.name, part.text, part.disabled === 1)),
      foreignKeys: keys.get(row.id) ?? [],
      triggers: own
        .filter((part) => part.type === 'TR')
        .map((part) =>
          triggerInfo(part.id, part.name, part.detail.split(' ') as TriggerInfo['events'], part.text),
        ),
    } satisfies TableInfo;
  });
}

/**
 * Plain numbers are asked for explicitly, whatever the connection's default: the ids serve as Map
 * keys and the flags are compared with === 1, and neither would match a bigint.
 */
function rowsOf<Row>(sqlite: Sqlite.Database, sql: string): Row[] {
  return sqlite.prepare(sql).safeIntegers(false).all() as Row[];
}

/**
 * Rows keep their order within a group, so the `order by` of each query decides the order of
 * columns and key parts in the result.
 */
function groupBy<Row>(rows: Row[], key: (row: Row) => number): Map<number, Row[]> {
  const groups = new Map<number, Row[]>();
  for (const row of rows) {
    const group = groups.get(key(row));
    if (group) group.push(row);
    else groups.set(key(row), [row]);
  }
  return groups;
}

function columnInfo(row: ColumnRow, defaults: Map<number, DefaultInfo>): ColumnInfo {
  const name = row.type as SqlType['name'];
  // A length wins over a precision. A length of 50 gives { name, length: 50 } and -1 gives 'max';
  // a null length with precision 10 and scale 2 gives a decimal's shape; with both null only the
  // name is left.
  const type = (
    row.length !== null
      ? { name, length: row.length === -1 ? 'max' : row.length }
      : row.precision !== null
        ? { name, precision: row.precision, scale: row.scale }
        : { name }
  ) as SqlType;
  // An identity exists exactly when there is a seed, and a null increment then counts as 1. A
  // `default_id` of 0 finds no default, since new ids are given out from above 1,000,000.
  return {
    id: row.id,
    name: row.name,
    type,
    nullable: row.nullable === 1,
    identity: row.seed === null ? null : { seed: BigInt(row.seed), increment: BigInt(row.increment ?? 1) },
    default: defaults.get(row.default_id ?? 0) ?? null,
  };
}

function readIndexes(sqlite: Sqlite.Database): Map<number, IndexInfo[]> {
  interface IndexRow {
    object: number;
    id: number;
    name: string;
    kind: IndexInfo['kind'];
    constraint_id: number;
    is_unique: number;
    clustered: number;
    row_address: number;
    filter: string | null;
  }
  interface IndexColumnRow {
    object: number;
    index_id: number;
    column_id: number;
    descending: number;
    included: number;
  }
  // Grouped by table only, as index ids are unique just within their table; the loop below then
  // picks the rows of each index.
  const columns = groupBy(
    rowsOf<IndexColumnRow>(sqlite, 'select * from "$index_columns" order by object, index_id, position'),
    (row) => row.object,
  );
  const rows = rowsOf<IndexRow>(sqlite, 'select * from "$indexes" order by object, id');
  const result = new Map<number, IndexInfo[]>();
  for (const row of rows) {
    const own = (columns.get(row.object) ?? []).filter((column) => column.index_id === row.id);
    // Key columns and included columns share one run of positions and are told apart by
    // `included`. Rows for columns 3, 1 and an included 5 become columns 3, 1 and include 5, each
    // list in its stored order.
    const index = indexInfo({
      id: row.id,
      name: row.name,
      kind: row.kind,
      constraintId: row.constraint_id,
      unique: row.is_unique === 1,
      clustered: row.clustered === 1,
      rowAddress: row.row_address === 1,
      columns: own
        .filter((column) => column.included === 0)
        .map((column) => ({ column: column.column_id, descending: column.descending === 1 })),
      include: own.filter((column) => column.included === 1).map((column) => column.column_id),
      filterText: row.filter,
    });
    result.set(row.object, [...(result.get(row.object) ?? []), index]);
  }
  return result;
}

/**
 * Puts each key together from three places: its `$foreign_keys` row, its `$objects` row and its
 * column pairs. The result is grouped by the table that holds the key, not by the one it points
 * to.
 */
function readForeignKeys(
  sqlite: Sqlite.Database,
  objects: Map<number, ObjectRow>,
): Map<number, ForeignKeyInfo[]> {
  interface KeyRow {
    id: number;
    object: number;
    target: number;
    on_delete: ReferentialAction;
    on_update: ReferentialAction;
  }
  interface KeyColumnRow {
    key_id: number;
    column_id: number;
    target_column_id: number;
  }
  const columns = groupBy(
    rowsOf<KeyColumnRow>(sqlite, 'select * from "$foreign_key_columns" order by key_id, position'),
    (row) => row.key_id,
  );
  // Every key must have an `$objects` row and at least one column row; if either is missing, this
  // throws and the catalogue isn't loaded. `columns` and `targetColumns` come from the same rows,
  // so equal places in them belong together.
  const keys = rowsOf<KeyRow>(sqlite, 'select * from "$foreign_keys" order by id').map((row) => ({
    id: row.id,
    name: objects.get(row.id)!.name,
    tableId: row.object,
    targetId: row.target,
    columns: columns.get(row.id)!.map((column) => column.column_id),
    targetColumns: columns.get(row.id)!.map((column) => column.target_column_id),
    onDelete: row.on_delete,
    onUpdate: row.on_update,
    disabled: objects.get(row.id)!.disabled === 1,
  }));
  return groupBy(keys, (key) => key.tableId);
}
