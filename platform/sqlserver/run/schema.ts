/** Statements that change what a database consists of. */
import { definitionOf } from '../check/names.ts';
import type { ExecutionContext } from '../context.ts';
import type { SchemaStatement } from '../tree/nodes.ts';
import { alterTable } from './schema/alter.ts';
import { createNamedIndex, dropNamedIndex, rebuildIndexes } from './schema/indexes.ts';
import {
  createSequence,
  createTrigger,
  createView,
  dropSequences,
  dropTriggers,
  dropViews,
  restartSequence,
  cacheSequence,
} from './schema/modules.ts';
import { createNamedTable, dropTables } from './schema/tables.ts';

export { renameObject } from './schema/rename.ts';
export { declareTable, describeTable } from './schema/tables.ts';
export { constraintViolations } from './schema/verify.ts';

/**
 * The count is reset on the caller's context, not on the derived one, where the assignment would
 * stay unseen. If the change throws, neither the reset nor `done` is reached.
 */
export function runSchema(statement: SchemaStatement, context: ExecutionContext): void {
  change(statement, markingDefinitions(context));
  context.rowCount = 0n;
  context.output.done();
}

/** Who asks whether an object is there waits for its definition, not for changes of its rows. */
function markingDefinitions(context: ExecutionContext): ExecutionContext {
  // Each change is marked under two names, the table's own and that of its definition. A change of
  // rows marks the first only, and so doesn't hold up those who wait for the second.
  const markChanged: ExecutionContext['markChanged'] = (database, name) => {
    context.markChanged(database, name);
    context.markChanged(database, definitionOf(name));
  };
  // The given context is the prototype, so everything but `markChanged` is still looked up there,
  // the getter of the transaction count included. A spread copy would freeze that count at its
  // present value.
  return Object.create(context, { markChanged: { value: markChanged } }) as ExecutionContext;
}

/**
 * All handlers get the marking context. Where several kinds share one, the whole statement is
 * passed on, so the handler can still tell CREATE from ALTER by its `kind`.
 */
function change(statement: SchemaStatement, context: ExecutionContext): void {
  switch (statement.kind) {
    case 'create-table':
      return createNamedTable(statement, context);
    case 'drop-table':
      return dropTables(statement, context);
    case 'alter-table':
      return alterTable(statement, context);
    case 'create-index':
      return createNamedIndex(statement, context);
    case 'drop-index':
      return dropNamedIndex(statement, context);
    case 'rebuild-indexes':
      return rebuildIndexes(statement, context);
    case 'create-view':
    case 'alter-view':
    case 'create-or-alter-view':
      return createView(statement, context);
    case 'drop-view':
      return dropViews(statement, context);
    case 'create-trigger':
    case 'create-or-alter-trigger':
      return createTrigger(statement, context);
    case 'drop-trigger':
      return dropTriggers(statement, context);
    case 'create-sequence':
      return createSequence(statement, context);
    case 'cache-sequence':
      return cacheSequence(statement, context);
    case 'restart-sequence':
      return restartSequence(statement, context);
    case 'drop-sequence':
      return dropSequences(statement, context);
  }
}
