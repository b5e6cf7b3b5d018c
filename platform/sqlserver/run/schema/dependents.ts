/** What keeps a column as it is. */
import { sameName, type ColumnInfo, type TableInfo } from '../../check/catalogue.ts';
import { databaseOf } from '../../check/names.ts';
import type { ExecutionContext } from '../../context.ts';
import { someNode } from '../../tree/walk.ts';
import { SqlError } from '../../types.ts';

/**
 * Keys, indexes and checks that hold a column fast, as the messages name them. A text that only grows is held by
 * primary and foreign keys alone.
 */
export function dependentsOf(
  table: TableInfo,
  column: ColumnInfo,
  context: ExecutionContext,
  onlyGrows = false,
): string[] {
  // Keys and indexes refer to columns by id, whereas checks and filters are trees holding names,
  // which is why `mentions` compares names instead.
  const holds = (columns: number[]) => columns.includes(column.id);
  // Foreign keys that point at this table. None are looked up for a table in tempdb.
  const references =
    table.database === 'tempdb' ? [] : databaseOf(table, context).catalogue.referencesTo(table.id);
  // Included columns and filters hold a column just as index keys do. Defaults are not listed:
  // callers add them, as DROP COLUMN always minds them and ALTER COLUMN only sometimes.
  return [
    ...table.indexes
      .filter(
        (index) =>
          (!onlyGrows || index.kind === 'primary-key') &&
          (holds([...index.columns.map((each) => each.column), ...index.include]) ||
            mentions(index.filter, column)),
      )
      .map((index) => `The ${index.constraintId ? 'object' : 'index'} '${index.name}'`),
    ...table.checks
      .filter((check) => !onlyGrows && mentions(check.condition, column))
      .map((check) => `The object '${check.name}'`),
    ...table.foreignKeys.filter((key) => holds(key.columns)).map((key) => `The object '${key.name}'`),
    ...references.filter(({ key }) => holds(key.targetColumns)).map(({ key }) => `The object '${key.name}'`),
  ];
}

/**
 * Compares the last part of the path alone, so a prefix makes no difference. The tree must belong
 * to this table, or a namesake elsewhere would count.
 */
export function mentions(tree: unknown, column: ColumnInfo): boolean {
  return someNode(tree, (node) => {
    const { path } = node as { path?: string[] };
    return node.kind === 'column' && sameName(path!.at(-1)!, column.name);
  });
}

/**
 * Returns quietly when nothing depends on the column; otherwise one error carries a further one
 * for each dependent, so the user sees them all at once.
 */
export function refuseDependents(action: string, column: ColumnInfo, dependents: string[]): void {
  if (dependents.length === 0) return;
  throw new SqlError(
    4922,
    `ALTER TABLE ${action} ${column.name} failed because one or more objects access this column.`,
    16,
    dependents.map((each) => new SqlError(5074, `${each} is dependent on column '${column.name}'.`)),
  );
}
