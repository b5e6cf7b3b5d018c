/** What a row must satisfy by itself: NOT NULL and the checks of its table. */
import type Sqlite from 'better-sqlite3';
import type { ColumnInfo, TableInfo } from '../../check/catalogue.ts';
import { checkCondition } from '../../check/condition.ts';
import { databaseOf } from '../../check/names.ts';
import type { ExecutionContext } from '../../context.ts';
import { SqlError, type StoredValue } from '../../types.ts';
import { bindings } from '../bindings.ts';
import { columnScope } from '../schema/definition.ts';
import type { Row, Verb, Writing } from './effects.ts';
import { place } from './references.ts';
import { tableStatement } from './prepared.ts';

export function refuseNulls(
  table: TableInfo,
  columns: ColumnInfo[],
  values: StoredValue[],
  verb: Verb,
  { context }: Writing,
): void {
  for (let at = 0; at < columns.length; at += 1) {
    if (values[at] !== null || columns[at]!.nullable) continue;
    const name =
      table.database === 'tempdb'
        ? table.name
        : `${databaseOf(table, context).name}.${table.schema}.${table.name}`;
    throw new SqlError(
      515,
      `Cannot insert the value NULL into column '${columns[at]!.name}', table '${name}'; column does not allow nulls. ${verb} fails.`,
    );
  }
}

const checkBinders = new WeakMap<Sqlite.Statement, ReturnType<typeof rowBinder>>();

/** All checks of a table in one SQLite statement that answers the place of the first one broken. */
export function checkRow(table: TableInfo, row: Row, writing: Writing): void {
  if (table.checks.length === 0) return;
  const { context } = writing;
  const checks = table.checks.filter((check) => !check.disabled);
  if (checks.length === 0) return;
  const statement = tableStatement(table, 'check', context, () => {
    const scope = columnScope(table, context, (column) => `@$c${column.id}`);
    const branches = checks.map(
      (check, at) => `when not (${checkCondition(check.condition, scope)}) then ${at}`,
    );
    return `select case ${branches.join(' ')} end`;
  });
  let bind = checkBinders.get(statement);
  if (!bind) checkBinders.set(statement, (bind = rowBinder(statement.source, table, ['$c'])));
  const [broken] = statement.get(bind(context, [row])) as [bigint | null];
  if (broken === null) return;
  const check = checks[Number(broken)]!;
  throw new SqlError(
    547,
    `The ${writing.verb} statement conflicted with the CHECK constraint "${check.name}". ${place(table, [], context)}`,
  );
}

/**
 * Values for the named parameters of a text: those of rows, called by a prefix and the column's id, and those of the
 * batch where the text names any.
 */
export function rowBinder(
  sql: string,
  table: TableInfo,
  prefixes: string[],
): (context: ExecutionContext, rows: (Row | null | undefined)[]) => Record<string, StoredValue> {
  const named = new Set(sql.match(/(?<=@)\$[a-z]\d+\b/g));
  const used = prefixes.flatMap((prefix, row) =>
    table.columns.flatMap((column, at) => {
      const name = `${prefix}${column.id}`;
      return named.has(name) ? [{ name, row, at }] : [];
    }),
  );
  const namesOthers = /@(?!\$[a-z]\d+\b)/.test(sql);
  return (context, rows) => {
    const values = namesOthers ? bindings(context) : {};
    for (const { name, row, at } of used) values[name] = rows[row]?.[at] ?? null;
    return values;
  };
}
