/**
 * Many rows in one parameter, typed as the columns of their table:
 *
 *   await client.query(
 *     `INSERT INTO dbo.notes (subject, price) SELECT subject, price FROM ${rowsFrom('$1', notes, ['subject', 'price'])} AS r`,
 *     [jsonRows(found, ['subject', 'price'])],
 *   );
 */
import { quoteSqlServerIdentifier as quote } from '../../data/dialect/text.ts';
import type { SqlRow } from '../../data/server/client.ts';
import { typeText, type Table } from './form.ts';

/**
 * Texts have no length here: SQL Server would put NULL in place of one that is too long for it, without a word, while a
 * column refuses it. Those that rows are found by (`matched`) keep that of their column, for its index.
 */
export function rowsFrom(
  parameter: string,
  { name, columns }: Table,
  names: readonly string[],
  matched: readonly string[] = [],
): string {
  const typed = names.map((column, index) => {
    const found = columns[column];
    if (!found) throw new Error(`${name} has no column ${column}`);
    const { type } = found.facts;
    const isWrittenText = type.name === 'NVARCHAR' && !matched.includes(column);
    return `${quote(column)} ${isWrittenText ? 'NVARCHAR(MAX)' : typeText(type)} '$[${index}]'`;
  });
  return `OPENJSON(${parameter}) WITH (${typed.join(', ')})`;
}

/** Ten decimals are the most that a column has. Short numbers such as 1e-7 would be refused in the usual form. */
const valueText = (value: unknown): unknown =>
  typeof value === 'number' && !Number.isInteger(value) ? value.toFixed(10) : value;

export const jsonRows = (rows: readonly object[], names: readonly string[]): string =>
  JSON.stringify(rows.map((row) => names.map((name) => valueText((row as Record<string, unknown>)[name]))));

/** A whole list in one parameter: `WHERE id IN ${listed('$1')}`, with `JSON.stringify(ids)`. */
export const listed = (parameter: string, type = 'BIGINT'): string =>
  `(SELECT value FROM OPENJSON(${parameter}) WITH (value ${type} '$'))`;

/** For a SELECT: "l.item, l.quantity". */
export const columnsOf = (alias: string, names: readonly string[]): string =>
  names.map((name) => `${alias}.${name}`).join(', ');

/** By the id of their document, in the order in which they came. */
export function groupRows(rows: readonly SqlRow[], owner: string): Map<string, SqlRow[]> {
  const groups = new Map<string, SqlRow[]>();
  for (const row of rows) {
    const key = String(row[owner]);
    const group = groups.get(key);
    if (group) group.push(row);
    else groups.set(key, [row]);
  }
  return groups;
}
