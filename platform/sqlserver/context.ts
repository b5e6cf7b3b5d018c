/**
 * What a statement is compiled against and what it runs in. Compiling knows types and names, never values;
 * running is synchronous: the flow of the batch has taken every lock before it calls `run`.
 */
import type Sqlite from 'better-sqlite3';
import type { Catalogue, TableInfo } from './check/catalogue.ts';
import type { Statement } from './tree/nodes.ts';
import type { Output, ResultColumn, SqlType, StoredValue } from './types.ts';

/** In `Plan.reads`, all of a database's catalogue: who reads it waits for open changes of the schema. */
export const catalogueTable = '$objects';

/** One database file. A single SQLite connection serves all sessions whose current database it is. */
export interface OpenDatabase {
  readonly id: number;
  readonly name: string;
  readonly path: string;
  readonly sqlite: Sqlite.Database;
  /** Different for each time a file was opened. */
  readonly opening: number;
  readonly catalogue: Catalogue;
}

/** A variable or parameter. Maps hold them under their name with @ in small letters. */
export interface Variable {
  name: string;
  type: SqlType;
  value: StoredValue;
}

/** Options and temporary things of one connection; `sp_executesql` and EXEC run in a copy that ends with them. */
export interface SessionState {
  readonly id: number;
  readonly login: string;
  nocount: boolean;
  /** Table whose identity column takes given values, as `database.table` in small letters. */
  identityInsert: string | null;
  lockTimeout: number;
  /** SET options that are on, in capitals: ANSI_NULLS, QUOTED_IDENTIFIER … */
  options: Set<string>;
  /** Temporary tables by name with # in small letters. */
  temporary: Map<string, TableInfo>;
}

export interface CompileContext {
  readonly session: SessionState;
  readonly database: OpenDatabase;
  /** Another database of the server, or null. */
  findDatabase(name: string): OpenDatabase | null;
  /** The name that statements on this database's connection use for `database`: `main`, or attached at need. */
  schemaOf(database: OpenDatabase): string;
  readonly variables: Map<string, Variable>;
  /** Table variables of the batch by name with @ in small letters. */
  readonly tables: Map<string, TableInfo>;
  /** Inside a trigger: what INSERTED and DELETED are. */
  readonly changed: { inserted: TableInfo; deleted: TableInfo } | null;
}

export interface ExecutionContext extends CompileContext {
  readonly output: Output;
  /** @@ROWCOUNT; every statement sets it. */
  rowCount: bigint;
  /** @@TRANCOUNT */
  readonly transactionCount: 0 | 1;
  /** 0 outside triggers. */
  readonly triggerLevel: number;
  /** Runs a trigger's body in a context of its own variables, at once: the writer has all locks. */
  runBody(body: Statement[], changed: { inserted: TableInfo; deleted: TableInfo }): void;
  /** Closes a table that this transaction changes, creates or drops to other sessions until it ends. */
  markChanged(database: OpenDatabase, table: string): void;
}

/** A compiled statement, kept with its batch and run by any session on the same database and schema version. */
export interface Plan {
  /** Tables whose open changes by others hold this statement up. */
  reads: { database: string; table: string }[];
  /** Takes the write turn first. */
  writes: boolean;
  run(context: ExecutionContext): void;
  /** The same, for a thread to read when it takes long. */
  long?: LongRead;
}

export interface LongRead {
  sql: string;
  /** Null: its rows aren't for the client. */
  columns: ResultColumn[] | null;
  finish(context: ExecutionContext, count: number, last: StoredValue[] | undefined): void;
}

/** A value or condition compiled apart from a query: SET, IF, PRINT, EXEC, defaults. */
export interface PlannedValue {
  type: SqlType;
  reads: Plan['reads'];
  value(context: ExecutionContext): StoredValue;
}
