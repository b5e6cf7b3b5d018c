/** What a running statement does to rows, as its parts hand it on. */
import type { TableInfo } from '../../check/catalogue.ts';
import { databaseOf } from '../../check/names.ts';
import type { ExecutionContext } from '../../context.ts';
import type { StoredValue } from '../../types.ts';

/** The values of all columns in the table's order, already of the columns' types. */
export type Row = StoredValue[];

export type Verb = 'INSERT' | 'UPDATE' | 'DELETE' | 'MERGE';

/** What one statement did to one table, for its triggers and OUTPUT. */
export interface Effect {
  table: TableInfo;
  event: 'insert' | 'update' | 'delete';
  /** All rows touched. The lists hold them only where somebody reads them. */
  count: number;
  inserted: Row[];
  deleted: Row[];
}

/** One running statement. Checks that must see its whole work wait in `atEnd`. */
export interface Writing {
  context: ExecutionContext;
  verb: Verb;
  effects: Effect[];
  atEnd: (() => void)[];
}

export interface RowChange {
  address: bigint;
  /** The whole row as it was, where triggers, OUTPUT or constraints need it. */
  old: Row | null;
  /** New values of the changed columns, in the order in which the caller names these. */
  values: StoredValue[];
}

export function startWriting(context: ExecutionContext, verb: Verb): Writing {
  return { context, verb, effects: [], atEnd: [] };
}

/** Ends the storing part of a statement; triggers come after it. */
export function finishWriting(writing: Writing): void {
  for (let next = writing.atEnd.shift(); next; next = writing.atEnd.shift()) next();
}

export function noteChange(table: TableInfo, { context }: Writing): void {
  if (table.database !== 'tempdb') context.markChanged(databaseOf(table, context), table.name);
}

export function valueIn(table: TableInfo, row: Row): (column: number) => StoredValue {
  return (id) => row[table.columns.findIndex((column) => column.id === id)]!;
}
