/** How every writing statement begins and ends. */
import type { TableInfo } from '../../check/catalogue.ts';
import { databaseOf, requireSource } from '../../check/names.ts';
import type { CompileContext } from '../../context.ts';
import type { ObjectName } from '../../tree/nodes.ts';
import { SqlError } from '../../types.ts';
import { writeCounters } from '../counters.ts';
import type { Writing } from './effects.ts';
import { fireTriggers } from './triggers.ts';

/**
 * Resolves the name to a table that can be written. Anything of another kind, such as a view, is
 * refused.
 */
export function writableTable(name: ObjectName, context: CompileContext): TableInfo {
  const found = requireSource(name, context);
  if (found.kind === 'table') {
    refuseImages(found, context);
    return found;
  }
  throw new SqlError(4405, `View or function '${found.name}' is not updatable here: name its table.`);
}

export function refuseImages(table: TableInfo, { changed }: CompileContext): void {
  // `changed` is undefined where there are no images, and then neither comparison can match.
  // Identity decides, so an ordinary table that happens to be called Inserted is not refused.
  if (table !== changed?.inserted && table !== changed?.deleted) return;
  throw new SqlError(286, 'The logical tables INSERTED and DELETED cannot be updated.');
}

/** Counters, triggers, then the count that the client sees. */
export function endStatement(writing: Writing, count: number): void {
  const { context, effects } = writing;
  // Cascades add several effects for one database; the set makes its counters be written once.
  const databases = new Set(effects.map(({ table }) => databaseOf(table, context)));
  for (const database of databases) writeCounters(context, database);
  // Set before the triggers, so that they see the count of this statement.
  context.rowCount = BigInt(count);
  fireTriggers(effects, context);
  // Set again, because statements inside a trigger may have left their own count.
  context.rowCount = BigInt(count);
  context.output.done(count);
}
