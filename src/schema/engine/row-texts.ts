/**
 * Whole rows as texts, to see whether many of them are stored as they were worked out. The driver needs a while for each
 * column that it reads, and derived rows have thirty. Equal texts mean equal rows; the others have to be compared.
 */
import type { SqlRow } from '../../data/server/client.ts';
import { differs, type Row } from './differing-rows.ts';
import type { Table } from './form.ts';

/** Nobody can type these. */
const SEPARATOR = '\u001f';
const NO_TEXT = '\u001e';

const isText = ({ columns }: Table, name: string): boolean => columns[name]?.facts.type.name === 'NVARCHAR';

/** For a SELECT from that table as `s`. The `plain` columns, numbers, stand beside the text: as numbers they are quick. */
export function storedTextSql(table: Table, names: readonly string[], plain: readonly string[]): string {
  const parts = names
    .filter((name) => !plain.includes(name))
    .map((name) =>
      isText(table, name) && !table.columns[name]?.facts.required
        ? `ISNULL(s.${name}, N'${NO_TEXT}')`
        : `s.${name}`,
    );
  return [
    `CONCAT(${parts.join(`, N'${SEPARATOR}', `)}) AS row_text`,
    ...plain.map((name) => `s.${name}`),
  ].join(', ');
}

/** Numbers have the decimals of their columns, as the server writes them. */
function textWriter(table: Table, names: readonly string[]): (row: Row) => string {
  const cells = names.map((name) => {
    const { name: type, sizes } = table.columns[name]?.facts.type ?? { name: '', sizes: [] };
    const decimals = type === 'NUMERIC' ? (sizes[1] ?? 0) : null;
    return { name, decimals, nothing: isText(table, name) ? NO_TEXT : '' };
  });
  return (row) => {
    let text = '';
    for (const { name, decimals, nothing } of cells) {
      const value = row[name] ?? nothing;
      if (text) text += SEPARATOR;
      text += decimals !== null && typeof value === 'number' ? value.toFixed(decimals) : String(value);
    }
    return text;
  };
}

/** `stored` holds what `storedTextSql` answers. */
export function areStored(
  table: Table,
  names: readonly string[],
  plain: readonly string[],
  wanted: readonly Row[],
  stored: readonly SqlRow[],
): boolean {
  if (wanted.length !== stored.length) return false;
  const left = new Map(stored.map((row) => [row.row_text, row]));
  const write = textWriter(
    table,
    names.filter((name) => !plain.includes(name)),
  );
  return wanted.every((row) => {
    const text = write(row);
    const found = left.get(text);
    return found && left.delete(text) && !plain.some((name) => differs(row[name], found[name]));
  });
}
