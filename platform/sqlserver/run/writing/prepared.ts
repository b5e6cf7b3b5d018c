/** Prepared SQLite statements of a table, kept until its record or the schema around it changes. */
import type Sqlite from 'better-sqlite3';
import type { TableInfo } from '../../check/catalogue.ts';
import { databaseOf } from '../../check/names.ts';
import type { CompileContext } from '../../context.ts';

interface Kept {
  version: number;
  statements: Map<string, Sqlite.Statement>;
}

const kept = new WeakMap<Sqlite.Database, WeakMap<TableInfo, Kept>>();

/** The statement called `name` of this table; `text` is asked for only when it must be prepared. */
export function tableStatement(
  table: TableInfo,
  name: string,
  context: CompileContext,
  text: () => string,
): Sqlite.Statement {
  const { sqlite } = context.database;
  const version = table.database === 'tempdb' ? 0 : databaseOf(table, context).catalogue.version;
  let ofConnection = kept.get(sqlite);
  if (!ofConnection) kept.set(sqlite, (ofConnection = new WeakMap<TableInfo, Kept>()));
  let ofTable = ofConnection.get(table);
  if (ofTable?.version !== version) {
    ofConnection.set(table, (ofTable = { version, statements: new Map() }));
  }
  let statement = ofTable.statements.get(name);
  if (!statement) {
    statement = sqlite.prepare(text()).safeIntegers();
    if (statement.reader) statement.raw();
    ofTable.statements.set(name, statement);
  }
  return statement;
}

/** Temporary tables go with the rollback of the transaction that made them. */
export function isMissing(error: unknown): boolean {
  return error instanceof Error && error.message.startsWith('no such table');
}
