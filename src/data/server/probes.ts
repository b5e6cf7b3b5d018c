/** Questions about the tables of the client's database. */
import type { SqlServerClient } from './client.ts';

type AskingClient = Pick<SqlServerClient, 'query'>;

/** For a name that stands in the text of a statement. */
export const quoteIdentifier = (identifier: string): string => `"${identifier.replaceAll('"', '""')}"`;

export async function tableExists(client: AskingClient, tableName: string): Promise<boolean> {
  const { rows } = await client.query("SELECT OBJECT_ID($1, 'U') AS table_name", [`dbo.${tableName}`]);
  return rows[0]?.table_name != null;
}

/** Those of the names under which the database has a table. */
export async function getExistingSqlServerTableNames(
  client: AskingClient,
  tableNames: readonly string[],
): Promise<Set<string>> {
  if (!tableNames.length) return new Set();
  const { rows } = await client.query<{ name: string }>(
    'SELECT name FROM sys.tables WHERE schema_id = 1 AND name = ANY($1::text[])',
    [[...new Set(tableNames)]],
  );
  return new Set(rows.map((row) => row.name));
}

export async function columnExists(
  client: AskingClient,
  tableName: string,
  columnName: string,
): Promise<boolean> {
  const { rows } = await client.query('SELECT COL_LENGTH($1, $2) AS column_length', [
    `dbo.${tableName}`,
    columnName,
  ]);
  return rows[0]?.column_length != null;
}

export async function tableRowCount(client: AskingClient, tableName: string): Promise<number> {
  const { rows } = await client.query(`SELECT COUNT(*) AS count FROM ${quoteIdentifier(tableName)}`);
  return Number(rows[0]?.count ?? 0);
}
