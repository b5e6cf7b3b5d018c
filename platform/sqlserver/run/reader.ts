/** A text that reads, prepared when it first runs: a temporary table may not be there before. */
import type Sqlite from 'better-sqlite3';
import type { ExecutionContext } from '../context.ts';
import type { StoredValue } from '../types.ts';
import { bindings } from './bindings.ts';

export function reader(sql: string): (context: ExecutionContext) => StoredValue[][] {
  let statement: Sqlite.Statement<[Record<string, StoredValue>], StoredValue[]> | null = null;
  return (context) => {
    statement ??= context.database.sqlite
      .prepare<[Record<string, StoredValue>], StoredValue[]>(sql)
      .raw()
      .safeIntegers();
    return statement.all(bindings(context));
  };
}
