/** OPENJSON … WITH as a SQLite query. */
import type { Source } from '../tree/nodes.ts';
import { readPath } from '../values/json.ts';
import type { JsonRowsRule } from '../values/json-rows.ts';
import { textSql } from '../values/sql.ts';
import { declaredSql, keyed, listSql, namedColumns } from './columns.ts';
import { convertTo } from './conversion.ts';
import { checkExpression } from './expression.ts';
import { innerScope, type Checked, type CheckedColumn, type Scope } from './scope.ts';

export type JsonTable = Extract<Source, { kind: 'json' }>;

/**
 * A column without a path gets one from its name in JSON string quotes: `my note` becomes `$."my
 * note"`, so a space or dot in the name stays part of one key. Without a row path, `$` stands for
 * the whole document.
 */
export const jsonRowsRule = ({ path, columns }: JsonTable): JsonRowsRule => ({
  path: path ?? '$',
  columns: columns.map((column) => ({
    path: column.path ?? `$.${JSON.stringify(column.name)}`,
    type: column.type,
  })),
});

/**
 * The text is checked one scope further in, so it may name columns of the tables in `scope` as
 * outer ones.
 */
export const jsonTextSql = (source: JsonTable, scope: Scope): string =>
  convertTo(checkExpression(source.text, innerScope(scope)), { name: 'nvarchar', length: 'max' }).sql;

export function checkJsonTable(source: JsonTable, scope: Scope): { sql: string; columns: CheckedColumn[] } {
  const rule = jsonRowsRule(source);
  for (const { path } of [rule, ...rule.columns]) readPath(path);

  const columns = keyed(source.columns.map(({ name, type }) => ({ name, type, nullable: true })));
  const values = columns.map(({ type }, index): Checked => {
    // A lone column is read as the row's value itself. With more, each is picked by its place in
    // the rule, so the second of three is `value ->> 1`; both lists must keep the order of
    // `source.columns`.
    const cell = columns.length === 1 ? 'value' : `value ->> ${index}`;
    return { type, nullable: true, sql: declaredSql(cell, type) };
  });
  // The limit makes SQLite read the text once and keep the rows, with an index where they are looked up.
  const rows = `jsonb_each(json_rows(${jsonTextSql(source, scope)}, ${textSql(JSON.stringify(rule))})) limit -1`;
  return {
    sql: `select ${listSql(values, columns)} from ${rows}`,
    columns: namedColumns(columns, null, source.alias ?? 'OPENJSON'),
  };
}
