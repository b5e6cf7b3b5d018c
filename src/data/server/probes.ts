/** Questions about the tables of the client's database. */
import type { SqlServerClient } from './client.ts';

type AskingClient = Pick<SqlServerClient, 'query'>;

/** For a name that stands in the text of a statement. */
export const quoteIdentifier = (identifier: string): string => `"${identifier.replaceAll('"', '""')}"`;

export async function tableExists(client: AskingClient, tableName: string): Promise<boolean> {
  const { rows } = await client.query("SELECT OBJECT_ID($1, 'U') AS table_name", [`dbo.${tableName}`]);
  return rows[0]?.table_name != null;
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
  const { rows } = await client.query(`SELECT COUNT(*)::int AS count FROM ${quoteIdentifier(tableName)}`);
  return Number(rows[0]?.count ?? 0);
}
