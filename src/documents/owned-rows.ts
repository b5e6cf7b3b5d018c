/** Documents and their lines: written in one request, each list of rows in one parameter, and read side by side. */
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

export { groupRows } from '../schema/engine/json-rows.ts';
