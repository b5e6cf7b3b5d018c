/**
 * OPENJSON … WITH: the rows of a JSON text as one list for SQLite's jsonb_each, with every value in the stored form of
 * its column. A list of lists, or of plain values where there is one column.
 */
import { SqlError, type SqlType, type StoredValue } from '../types.ts';
import { converter } from './convert.ts';
import { findJson, findSingle, readJsonList, readPath, tooLongInJson, type Json, type Path } from './json.ts';
import { isText } from './types.ts';

export interface JsonRowsRule {
  path: string;
  columns: { path: string; type: SqlType }[];
}

/** The rows as values. */
export function jsonValuesReader({ path, columns }: JsonRowsRule): (text: string) => StoredValue[][] {
  const place = readPath(path);
  const cells = columns.map((column) => cellReader(readPath(column.path), column.type));
  return (text) => rowsAt(readJsonList(text), place).map((row) => cells.map((readCell) => readCell(row)));
}

export function jsonRowsReader(rule: JsonRowsRule): (text: string) => string {
  const readValues = jsonValuesReader(rule);
  const write =
    rule.columns.length === 1
      ? ([only]: StoredValue[]) => cellText(only!)
      : (row: StoredValue[]) => `[${row.map(cellText).join()}]`;
  return (text) => `[${readValues(text).map(write).join()}]`;
}

/** A list gives a row for each of its items, an object one row. */
function rowsAt(json: Json, path: Path): Json[] {
  const found = findJson(json, path);
  if (Array.isArray(found)) return found;
  if (found instanceof Map) return [found];
  if (!path.strict) return [];
  throw new SqlError(
    13611,
    'Value referenced by JSON path is not an array or object and cannot be opened with OPENJSON.',
  );
}

function cellReader(path: Path, type: SqlType): (row: Json) => StoredValue {
  const from: SqlType = { name: 'nvarchar', length: 'max' };
  const convert = converter({ from, to: type, style: null, storing: null, try: false });
  // Without a word: who writes such texts declares them without a length.
  const longest = isText(type) && type.length !== 'max' ? type.length : Infinity;
  return (row) => {
    const written = findSingle(row, path);
    if (written === null) return null;
    if (written.length <= longest) return convert(written);
    if (path.strict) throw tooLongInJson();
    return null;
  };
}

function cellText(value: StoredValue): string {
  return typeof value === 'bigint' ? String(value) : JSON.stringify(value);
}
