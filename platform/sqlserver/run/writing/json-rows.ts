/**
 * INSERT … SELECT … FROM OPENJSON(…) WITH (…), by which many rows come at once: they go straight from their text into the
 * table, where the query only names columns and says what all rows have in common.
 */
import { sameName, type ColumnInfo, type TableInfo } from '../../check/catalogue.ts';
import { convertTo } from '../../check/conversion.ts';
import { checkExpression } from '../../check/expression.ts';
import { jsonRowsRule, jsonTextSql, type JsonTable } from '../../check/json-table.ts';
import type { Scope } from '../../check/scope.ts';
import type { ExecutionContext } from '../../context.ts';
import type { Expression, Query } from '../../tree/nodes.ts';
import type { SqlType, StoredValue } from '../../types.ts';
import { converter } from '../../values/convert.ts';
import { jsonValuesReader } from '../../values/json-rows.ts';
import { isText, sameType } from '../../values/types.ts';
import { reader } from '../reader.ts';
import type { Row } from './effects.ts';
import { newRowSql } from './new-rows.ts';

/**
 * Reads rows for an INSERT directly from JSON text, without running the whole query in SQLite.
 * Planning splits the new row in two: values that all rows share become one pattern row, computed
 * by a single SELECT, and values from the JSON become places to fill in. A run parses the text,
 * copies the pattern for each JSON row and writes the converted values into their places. Any
 * query beyond a plain selection of columns and constants makes the planner return null, and the
 * caller then uses its general reader.
 */
interface Place {
  /** In the table. */
  at: number;
  /** In the text. */
  from: number;
  /**
   * Null when both types are the same and the value can be stored as it is. NULL values skip the
   * conversion.
   */
  convert: ((value: Exclude<StoredValue, null>) => StoredValue) | null;
}

/** Null: the query does more. It has been checked already. */
export function planJsonRows(
  query: Query,
  table: TableInfo,
  columns: ColumnInfo[],
  scope: Scope,
): ((context: ExecutionContext) => Row[]) | null {
  const found = plainQuery(query);
  if (!found) return null;
  const { source, values } = found;
  const given = new Map<number, string>();
  const places: Place[] = [];
  for (const [index, column] of columns.entries()) {
    const value = values[index]!;
    const from = value.kind === 'column' ? jsonColumn(value.path, source) : -1;
    // A column that the JSON source does not declare sends the whole query back to the general
    // way.
    if (value.kind === 'column' && from < 0) return null;
    if (value.kind === 'column') {
      const convert = storing(source.columns[from]!.type, column, table);
      places.push({ at: table.columns.indexOf(column), from, convert });
      // Only holds the place, so that `newRowSql` does not put in a default; each row overwrites
      // it.
      given.set(column.id, 'null');
    } else {
      const stored = { table: table.name, column: column.name };
      given.set(column.id, convertTo(checkExpression(value, scope), column.type, stored).sql);
    }
  }
  const common = newRowSql(table, given, scope.compilation.context).join(', ');
  // The pattern is computed once per run, so a sequence in it would give all rows the same number.
  if (common.includes('next_value(')) return null;
  const readCommon = reader(`select ${common}`);
  const readText = reader(`select ${jsonTextSql(source, scope)}`);
  const readValues = jsonValuesReader(jsonRowsRule(source));
  return (context) => {
    const text = readText(context)[0]![0] as string | null;
    const rows = text === null ? [] : readValues(text);
    // With no rows the common values are not computed at all, so an error in them does not arise.
    if (!rows.length) return [];
    const pattern = readCommon(context)[0]!;
    return rows.map((row) => {
      // Each row needs its own copy, or all would share the last values. Take columns a, b, c and
      // a query that gives 7 to a and JSON field x to c: the pattern is 7, b's default, null, and
      // only the third place is replaced by each x.
      const whole = [...pattern];
      for (const { at, from, convert } of places) {
        const value = row[from]!;
        whole[at] = convert && value !== null ? convert(value) : value;
      }
      return whole;
    });
  };
}

const isConstant = ({ kind }: Expression): boolean => ['variable', 'null', 'text', 'number'].includes(kind);

function plainQuery({ with: names, orderBy, body }: Query) {
  if (names.length || orderBy.length || body.kind !== 'select') return null;
  const { distinct, top, into, where, having, groupBy, from, items } = body;
  const [source] = from;
  if (distinct || top || into || where || having || groupBy.length || from.length !== 1) return null;
  if (source!.kind !== 'json') return null;
  // An unsuitable item is dropped here, which makes the lengths differ below and turns the whole
  // query down.
  const values = items.flatMap((item) =>
    item.kind === 'item' && (item.expression.kind === 'column' || isConstant(item.expression))
      ? [item.expression]
      : [],
  );
  return values.length === items.length ? { source: source!, values } : null;
}

/**
 * The last part of the path is enough because the query has a single source; -1 means no such
 * column.
 */
function jsonColumn(path: string[], source: JsonTable): number {
  return source.columns.findIndex(({ name }) => sameName(name, path.at(-1)!));
}

function storing(from: SqlType, column: ColumnInfo, table: TableInfo): Place['convert'] {
  const { type: to, name } = column;
  if (sameType(from, to)) return null;
  return converter({
    from,
    to,
    style: null,
    storing: isText(to) ? { table: table.name, column: name } : null,
    try: false,
  });
}
