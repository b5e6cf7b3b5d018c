/** What names mean at one place of a statement, and what may stand there. */
import type { CompileContext, Plan } from '../context.ts';
import type { Condition, Query } from '../tree/nodes.ts';
import { SqlError, type SqlType } from '../types.ts';
import { keyColumn, quote, sameName, type ColumnInfo, type TableInfo } from './catalogue.ts';

/** A value whose type is settled, with its SQLite text. The bare NULL has no type of its own. */
export interface Checked {
  type: SqlType | null;
  nullable: boolean;
  sql: string;
  /** What stands for its sort key, where that is kept beside it. */
  key?: string;
  /** Text of a literal as written; some functions read it while they are compiled. */
  literal?: string;
}

export interface ScopeColumn {
  name: string;
  type: SqlType | null;
  nullable: boolean;
  /** How SQLite reaches it: `t1."price"`. */
  sql: string;
  /** The sort key of a text, where it is kept beside it. */
  key?: string;
  identity?: boolean;
  /** sql_variant on a real server: readable only inside a CAST. */
  variant?: boolean;
  /** The stored column behind it and its row's address, for statements that write through this name. */
  base?: { table: TableInfo; column: ColumnInfo; row: string };
}

export interface ScopeTable {
  /** The alias, else the table's own name. */
  name: string;
  /** Schema and database that may stand before the name; empty with an alias. */
  qualifiers: string[];
  columns: ScopeColumn[];
  /** Address of the row, for plain tables. */
  row: string | null;
}

export interface CheckedColumn {
  name: string;
  type: SqlType | null;
  nullable: boolean;
  /** Name of a further column that holds the sort key of this text. */
  key?: string;
  identity?: boolean;
  base?: ScopeColumn['base'];
}

/** Where a query stands decides what it may hold and what it hands on. */
export type QueryUse = 'statement' | 'subquery' | 'exists' | 'derived' | 'common' | 'view';

/** The columns of `sql` are called c1, c2 … in this order. */
export interface CheckedQuery {
  columns: CheckedColumn[];
  sql: string;
  /** It can't give more than one row. */
  single: boolean;
  /** Variables that the rows go to (SELECT @x = …), one for each column. */
  assigned: string[] | null;
}

/** Values hold conditions and queries, which hold values: the way back from the lower files to the higher ones. */
export interface Checks {
  condition(condition: Condition, scope: Scope): string;
  query(query: Query, scope: Scope, use: QueryUse): CheckedQuery;
}

export type Clause = 'select' | 'where' | 'on' | 'group by' | 'having' | 'order by' | 'values' | 'set';

/** Shared by all scopes of one statement. */
export interface Compilation {
  readonly checks: Checks;
  readonly context: CompileContext;
  readonly reads: Plan['reads'];
  /** Views and WITH names hand the addresses of their rows on. */
  readonly writable: boolean;
  /** The statement takes the write turn though it only reads: a hint asks for it. */
  exclusive: boolean;
  /** It takes numbers of a sequence. */
  draws: boolean;
  aliases: number;
}

export interface Scope {
  readonly compilation: Compilation;
  readonly tables: ScopeTable[];
  readonly outer: Scope | null;
  readonly common: ReadonlyMap<string, CommonSource>;
  readonly clause: Clause;
  /** Texts of the grouped expressions once a select is grouped; null while every column may be read. */
  readonly grouping: ReadonlySet<string> | null;
  /** What this select was found to hold. */
  readonly seen: { aggregate: boolean };
}

/** A name given by WITH. */
export interface CommonSource {
  sql: string;
  columns: CheckedColumn[];
}

/** The scope of a query inside another: it sees the tables outside, which don't see its own. */
export function innerScope(outer: Scope, seesOuter = true): Scope {
  return {
    ...outer,
    tables: [],
    outer: seesOuter ? outer : null,
    clause: 'select',
    grouping: null,
    seen: { aggregate: false },
  };
}

/** The statement waits while another session's open transaction has changed this table, view or its definition. */
export function noteRead(database: string, name: string, scope: Scope): void {
  const { reads } = scope.compilation;
  if (database === 'tempdb' || reads.some((read) => read.table === name && read.database === database))
    return;
  reads.push({ database, table: name });
}

export function newAlias(scope: Scope, letter = 't'): string {
  scope.compilation.aliases += 1;
  return `${letter}${scope.compilation.aliases}`;
}

export function tableScope(table: TableInfo, alias: string | null, sqlAlias: string): ScopeTable {
  const row = `${sqlAlias}._rowid_`;
  return {
    name: alias ?? table.name,
    qualifiers: alias === null ? [table.schema, table.database] : [],
    row,
    columns: table.columns.map((column) => {
      const key = keyColumn(table, column);
      return {
        name: column.name,
        type: column.type,
        nullable: column.nullable,
        sql: `${sqlAlias}.${quote(column.name)}`,
        ...(key && { key: `${sqlAlias}.${quote(key)}` }),
        identity: column.identity !== null,
        base: { table, column, row },
      };
    }),
  };
}

/** A column by the path written, looked for from the inside out. */
export function resolveColumn(path: string[], scope: Scope): ScopeColumn {
  const name = path[path.length - 1]!;
  const prefix = path.slice(0, -1);
  for (let place: Scope | null = scope; place; place = place.outer) {
    const tables = prefix.length ? place.tables.filter((table) => answersTo(table, prefix)) : place.tables;
    const found = tables.flatMap((table) => table.columns.filter((column) => sameName(column.name, name)));
    if (found.length > 1) throw ambiguousColumn(name);
    if (found[0]) {
      assertGrouped(found[0], path, place);
      return found[0];
    }
    if (prefix.length && tables.length) throw missingColumn(name);
  }
  if (prefix.length) {
    throw unboundPath(path);
  }
  throw missingColumn(name);
}

export function unboundPath(path: string[]): SqlError {
  return new SqlError(4104, `The multi-part identifier "${path.join('.')}" could not be bound.`);
}

export function ambiguousColumn(name: string): SqlError {
  return new SqlError(209, `Ambiguous column name '${name}'.`);
}

export function missingColumn(name: string): SqlError {
  return new SqlError(207, `Invalid column name '${name}'.`);
}

/** Whether a table is called by that prefix: `notes`, `dbo.notes`, `books.dbo.notes`. */
export function answersTo(table: ScopeTable, prefix: string[]): boolean {
  const [name, ...before] = [...prefix].reverse();
  return (
    sameName(table.name, name!) &&
    before.length <= table.qualifiers.length &&
    before.every((part, index) => part === '' || sameName(part, table.qualifiers[index]!))
  );
}

export function assertGrouped(column: ScopeColumn, path: string[], scope: Scope): void {
  if (!scope.grouping || scope.grouping.has(column.sql)) return;
  const table = scope.tables.find((candidate) => candidate.columns.includes(column));
  const name = `${table?.name ?? path[0]}.${column.name}`;
  const reason = 'because it is not contained in either an aggregate function or the GROUP BY clause';
  if (scope.clause === 'having') {
    throw new SqlError(8121, `Column '${name}' is invalid in the HAVING clause ${reason}.`);
  }
  if (scope.clause === 'order by') {
    throw new SqlError(8127, `Column "${name}" is invalid in the ORDER BY clause ${reason}.`);
  }
  throw new SqlError(8120, `Column '${name}' is invalid in the select list ${reason}.`);
}
