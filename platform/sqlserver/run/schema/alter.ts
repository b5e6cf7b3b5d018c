/** ALTER TABLE: most changes touch the catalogue alone; rows are read or written only where they must fit. */
import { sameName, type TableInfo } from '../../check/catalogue.ts';
import type { ExecutionContext } from '../../context.ts';
import type { AlterTableAction, SchemaStatement } from '../../tree/nodes.ts';
import { SqlError } from '../../types.ts';
import { checkInfo } from '../storage/records.ts';
import { addParts } from './add.ts';
import { alterColumn } from './alter-column.ts';
import { dropParts } from './drop.ts';
import { keepTable, requireTable } from './indexes.ts';
import { verifyConstraint } from './verify.ts';

type Action = Extract<AlterTableAction, { kind: 'switch-constraints' }>;

export function alterTable(
  statement: Extract<SchemaStatement, { kind: 'alter-table' }>,
  context: ExecutionContext,
): void {
  // The table is looked up once here, and each action then works on this record and derives
  // changed copies from it.
  const table = requireTable(statement.name, context);
  const { action } = statement;
  switch (action.kind) {
    case 'add':
      return addParts(table, action, context);
    case 'alter-column':
      return alterColumn(table, action, context);
    case 'drop':
      return dropParts(table, action, context);
    case 'switch-constraints':
      return switchConstraints(table, action, context);
  }
}

/**
 * Only checks and foreign keys can be switched. The name of a primary key, a unique constraint or
 * a default ends in error 4917.
 */
function switchConstraints(table: TableInfo, action: Action, context: ExecutionContext): void {
  const { names } = action;
  if (names !== 'all') {
    // All names are looked up before any row is read, so one unknown name stops the statement with
    // nothing switched.
    for (const name of names) {
      if ([...table.checks, ...table.foreignKeys].some((each) => sameName(each.name, name))) continue;
      throw new SqlError(4917, `Constraint '${name}' does not exist.`);
    }
  }
  const isNamed = (each: { name: string }) =>
    names === 'all' || names.some((name) => sameName(name, each.name));
  // Existing rows are read only when constraints are switched on with validation. This comes
  // before the save, so an error thrown here leaves the catalogue unchanged.
  if (action.on && action.validate) {
    for (const constraint of [...table.checks, ...table.foreignKeys]) {
      if (isNamed(constraint)) verifyConstraint(table, constraint, context);
    }
  }
  // A check is built again from its id, name and text with the new disabled flag, whereas a
  // foreign key is copied with the flag replaced. Constraints that weren't named pass through
  // untouched.
  const checks = table.checks.map((check) =>
    isNamed(check) ? checkInfo(check.id, check.name, check.text, !action.on) : check,
  );
  const foreignKeys = table.foreignKeys.map((key) => (isNamed(key) ? { ...key, disabled: !action.on } : key));
  keepTable({ ...table, checks, foreignKeys }, context);
}
