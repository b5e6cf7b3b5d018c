/** INSERT from values, from a query or of defaults alone. */
import type { ColumnInfo, TableInfo } from '../../check/catalogue.ts';
import { convertTo } from '../../check/conversion.ts';
import { checkExpression } from '../../check/expression.ts';
import { addCommonTables, checkQuery, newScope } from '../../check/query.ts';
import type { Checked, Scope } from '../../check/scope.ts';
import { commonType } from '../../values/types.ts';
import type { CompileContext, ExecutionContext, Plan } from '../../context.ts';
import type { Expression, Insert } from '../../tree/nodes.ts';
import { SqlError } from '../../types.ts';
import { assertWritable } from './options.ts';
import { giveIdentities, identityColumn, namedColumns, newRowSql, wrongColumnCount } from './new-rows.ts';
import { planOutput } from './output.ts';
import { reader } from '../reader.ts';
import { planJsonRows } from './json-rows.ts';
import { finishWriting, startWriting } from './effects.ts';
import { insertRows } from './rows.ts';
import { endStatement, writableTable } from './statement.ts';

/**
 * Plans an INSERT by building one SQL text that yields whole rows in the table's column order,
 * whatever the source is. Columns that the statement leaves out are filled in by that same text.
 * Suitable JSON queries get a faster reader in its place, with the same shape of result. On each
 * run the rows are read completely, given identities, stored and checked, and only then shown to
 * OUTPUT and closed; all these steps share one Writing.
 */
export function planInsert(statement: Insert, context: CompileContext): Plan {
  const scope = addCommonTables(statement.with, newScope(context));
  const table = writableTable(statement.target, context);
  // Without a list the identity column is left out, so the source must supply one value fewer than
  // such a table has columns.
  const columns = statement.columns
    ? namedColumns(table, statement.columns)
    : table.columns.filter((column) => !column.identity);
  const sql = sourceSql(statement, table, columns, scope);
  const output = statement.output && planOutput(statement.output, table, ['insert'], context);
  const { source } = statement;
  // `sourceSql` has already checked the query and matched its column count, which `planJsonRows`
  // relies on when it pairs values with columns. When that returns null, the general reader
  // serves.
  const read = (source.kind === 'query' && planJsonRows(source.query, table, columns, scope)) || reader(sql);
  // True only if the column list names the identity column, because the unlisted form has dropped
  // it above.
  const givesIdentity =
    statement.source.kind !== 'default-values' && columns.some((column) => column.identity);

  return {
    reads: scope.compilation.reads,
    writes: true,
    run(running) {
      assertWritable(table, 'INSERT', running);
      if (!statement.columns) refuseUnlisted(table, running);
      // All rows are in memory before the first is stored, so an INSERT that selects from its own
      // target does not meet its new rows.
      const rows = read(running);
      const writing = startWriting(running, 'INSERT');
      // Works on the same row arrays that `insertRows` stores next, so it has to come first.
      giveIdentities(table, rows, givesIdentity, running);
      insertRows(table, rows, writing);
      finishWriting(writing);
      // OUTPUT reads the effects gathered while storing, and gives nothing if a check at the end
      // has thrown.
      output?.give(writing.effects, running);
      endStatement(writing, rows.length);
    },
  };
}

/** Without a column list the identity column can't be given, also while IDENTITY_INSERT is on. */
function refuseUnlisted(table: TableInfo, { session, database }: ExecutionContext): void {
  // Only a table with an identity column has anything to refuse.
  if (!identityColumn(table)) return;
  if (session.identityInsert !== `${database.name}.${table.name}`.toLowerCase()) return;
  throw new SqlError(
    8101,
    `An explicit value for the identity column in table '${table.name}' can only be specified when a column list is used and IDENTITY_INSERT is ON.`,
  );
}

function sourceSql(statement: Insert, table: TableInfo, columns: ColumnInfo[], scope: Scope): string {
  const { source } = statement;
  const { context } = scope.compilation;
  // Brings a value to the column's type; the table and column names go along for the conversion to
  // use.
  const stored = (value: Checked, column: ColumnInfo) =>
    convertTo(value, column.type, { table: table.name, column: column.name }).sql;

  if (source.kind === 'default-values') return `select ${newRowSql(table, new Map(), context).join(', ')}`;

  if (source.kind === 'query') {
    const query = checkQuery(source.query, scope);
    if (query.columns.length !== columns.length) {
      if (!statement.columns) {
        throw wrongColumnCount();
      }
      throw query.columns.length < columns.length
        ? new SqlError(
            120,
            'The select list for the INSERT statement contains fewer items than the insert list. The number of SELECT values must match the number of INSERT columns.',
            15,
          )
        : new SqlError(
            121,
            'The select list for the INSERT statement contains more items than the insert list. The number of SELECT values must match the number of INSERT columns.',
            15,
          );
    }
    // The checked query is wrapped, and its columns are addressed as c1, c2 and so on. For target
    // columns with ids 4 and 2, c1 is stored under id 4 and c2 under id 2, so the order of the
    // list no longer matters.
    const given = new Map(
      columns.map((column, at) => {
        const { type, nullable } = query.columns[at]!;
        return [column.id, stored({ type, nullable, sql: `c${at + 1}` }, column)];
      }),
    );
    return `select ${newRowSql(table, given, context).join(', ')} from (${query.sql})`;
  }

  const values = checkValues(source.rows, columns, statement.columns !== null, scope);
  const rows = values.map((row) => {
    // DEFAULT arrives as null and gets no entry, so `newRowSql` treats the column like one that
    // was not listed.
    const given = new Map(
      row.flatMap((value, at): [number, string][] =>
        value ? [[columns[at]!.id, stored(value, columns[at]!)]] : [],
      ),
    );
    return `(${newRowSql(table, given, context).join(', ')})`;
  });
  return `values ${rows.join(', ')}`;
}

/** Several rows are one set: a column's values first take the type that suits them all. DEFAULT is null here. */
function checkValues(
  rows: (Expression | 'default')[][],
  columns: ColumnInfo[],
  isListed: boolean,
  scope: Scope,
): (Checked | null)[][] {
  const width = rows[0]!.length;
  if (width !== columns.length) throw wrongCount(width, columns.length, isListed);
  const values = rows.map((row) =>
    row.map((value) => (value === 'default' ? null : checkExpression(value, scope))),
  );
  // A single row has nothing to agree with, so its values go straight to the column types in
  // `sourceSql`.
  if (values.length === 1) return values;
  // DEFAULT and untyped values have no say in the common type. For the rows (1, default) and (2.5,
  // null) the first column weighs both numbers, while the second may find no type and is then left
  // unconverted.
  const types = columns.map((_, at) => {
    const given = values.flatMap((row) => (row[at]?.type ? [row[at].type] : []));
    return given.length ? commonType(given) : null;
  });
  return values.map((row) =>
    row.map((value, at) => (value && types[at] ? convertTo(value, types[at]) : value)),
  );
}

/**
 * Two values for three listed columns give 109, three values for two give 110; without a list both
 * cases share one message.
 */
function wrongCount(values: number, columns: number, isListed: boolean): SqlError {
  if (!isListed) {
    return wrongColumnCount();
  }
  return values < columns
    ? new SqlError(
        109,
        'There are more columns in the INSERT statement than values specified in the VALUES clause. The number of values in the VALUES clause must match the number of columns specified in the INSERT statement.',
        15,
      )
    : new SqlError(
        110,
        'There are fewer columns in the INSERT statement than values specified in the VALUES clause. The number of values in the VALUES clause must match the number of columns specified in the INSERT statement.',
        15,
      );
}
