/** Documents and their lines: written in one request, each list of rows in one parameter, and read side by side. */
import type { SqlRow } from '../data/server/client.ts';
import type { Table } from '../schema/engine/form.ts';
import { rowsFrom } from '../schema/engine/json-rows.ts';

/** The rows take the id of their document from `@written`, and theirs in the order of the lines. */
export function insertOwned(
  parameter: string,
  table: Table,
  owner: string,
  rows: readonly object[],
  fixed: Record<string, string> = {},
): string {
  if (!rows[0]) return '';
  const names = Object.keys(rows[0]);
  return `INSERT INTO dbo.${table.name} (${[owner, ...Object.keys(fixed), ...names].join(', ')})
SELECT ${['w.id', ...Object.values(fixed), ...names.map((name) => `r.${name}`)].join(', ')}
FROM @written AS w CROSS JOIN ${rowsFrom(parameter, table, names)} AS r ORDER BY r.line_no;`;
}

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
