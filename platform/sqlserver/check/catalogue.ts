/**
 * What the checks and the plans may ask about a database: its tables, views, sequences and all that belongs to
 * them. Names compare without letter case. Trees of stored texts (defaults, checks, views, trigger bodies) are
 * made when first read.
 */
import type Sqlite from 'better-sqlite3';
import type { Condition, Expression, Query, ReferentialAction, Statement } from '../tree/nodes.ts';
import type { SqlType } from '../types.ts';

export interface ColumnInfo {
  /** column_id: 1 for the first. */
  id: number;
  name: string;
  type: SqlType;
  nullable: boolean;
  identity: { seed: bigint; increment: bigint } | null;
  default: DefaultInfo | null;
}

export interface DefaultInfo {
  id: number;
  name: string;
  /** As the catalogue shows it: `((0))`, `(N'open')`. */
  text: string;
  readonly value: Expression;
}

export interface IndexInfo {
  /** index_id: 1 clustered, from 2 on the others. */
  id: number;
  name: string;
  kind: 'primary-key' | 'unique' | 'index';
  /** Object of the constraint behind the index; 0 for a plain index. */
  constraintId: number;
  unique: boolean;
  clustered: boolean;
  /** The key of one whole-number column that SQLite uses as its row address; it has no index of its own. */
  rowAddress: boolean;
  /** Column ids, here as in keys: records never change, an altered table is a new record. */
  columns: { column: number; descending: boolean }[];
  include: number[];
  filterText: string | null;
  readonly filter: Condition | null;
}

export interface CheckInfo {
  id: number;
  name: string;
  text: string;
  disabled: boolean;
  readonly condition: Condition;
}

export interface ForeignKeyInfo {
  id: number;
  name: string;
  /** Object ids of the table that refers and of the one referred to. */
  tableId: number;
  targetId: number;
  columns: number[];
  targetColumns: number[];
  onDelete: ReferentialAction;
  onUpdate: ReferentialAction;
  disabled: boolean;
}

export interface TriggerInfo {
  id: number;
  name: string;
  events: ('insert' | 'update' | 'delete')[];
  text: string;
  readonly body: Statement[];
}

export interface TableInfo {
  kind: 'table';
  id: number;
  /** The database it lives in; `tempdb` for #tables, table variables, INSERTED and DELETED. */
  database: string;
  schema: string;
  name: string;
  /** Its name in SQLite, unquoted; differs from `name` for temporary tables only. See `tableSql`. */
  storedAs: string;
  columns: ColumnInfo[];
  indexes: IndexInfo[];
  checks: CheckInfo[];
  foreignKeys: ForeignKeyInfo[];
  triggers: TriggerInfo[];
}

export interface ViewInfo {
  kind: 'view';
  id: number;
  database: string;
  schema: string;
  name: string;
  /** Names and types as they were settled when the view was made. */
  columns: ColumnInfo[];
  text: string;
  readonly query: Query;
}

export interface SequenceInfo {
  kind: 'sequence';
  id: number;
  database: string;
  schema: string;
  name: string;
  type: SqlType;
  start: bigint;
  increment: bigint;
  /** After a power cut a real server has lost the numbers of its cache. */
  cached: boolean;
}

export type CatalogueObject = TableInfo | ViewInfo | SequenceInfo;

/** The objects of one database. `findObject` in names.ts finds what a name means inside a batch. */
export interface Catalogue {
  /** Raised by every change of the schema and by its undoing; part of the key of a kept plan. */
  readonly version: number;
  /** A table, view or sequence of the schema dbo, or null. */
  find(name: string): CatalogueObject | null;
  byId(id: number): CatalogueObject | null;
  objects(): CatalogueObject[];
  /** What holds the object of that name: itself, or the table of a constraint or trigger. */
  holderOf(name: string): CatalogueObject | null;
  /** Foreign keys of other tables, and of the table itself, that point to it. */
  referencesTo(tableId: number): { table: TableInfo; key: ForeignKeyInfo }[];
  /** Reads everything again after a rollback that took schema changes back. */
  reload(): void;

  /** Writing, for the schema statements: rows first, then the copy in memory. */
  newId(): number;
  /** Any object's name: tables, views, sequences, constraints and triggers share one set of names. */
  isTaken(name: string): boolean;
  put(object: CatalogueObject, store: Store): void;
  remove(object: CatalogueObject, store: Store): void;
  /** Last value given by an identity column (by table id) or a sequence; null before the first. */
  readonly counters: Map<number, bigint | null>;
  /** Counters not yet written to the file. */
  readonly changedCounters: Set<number>;
}

/** How to reach the catalogue tables of a database: its own connection, or another one that has it attached. */
export interface Store {
  sqlite: Sqlite.Database;
  schema: string;
}

export function quote(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}

export function sameName(a: string, b: string): boolean {
  return a === b || a.toLowerCase() === b.toLowerCase();
}

export function columnById(table: { columns: ColumnInfo[] }, id: number): ColumnInfo {
  const column = table.columns.find((each) => each.id === id);
  if (!column) throw new Error(`column ${id} is missing in the catalogue`);
  return column;
}

/**
 * The hidden column beside a text that holds its sort key: SQLite joins by an index of its own making, but only over
 * columns. Texts without limit and temporary tables have none.
 */
export function keyColumn(table: TableInfo, column: ColumnInfo): string | null {
  const isShortText = column.type.name === 'nvarchar' && column.type.length !== 'max';
  return isShortText && table.database !== 'tempdb' ? `~${column.id}` : null;
}

export function findColumn(table: { columns: ColumnInfo[] }, name: string): ColumnInfo | undefined {
  return table.columns.find((column) => sameName(column.name, name));
}
