/** What others have changed in a company. Every change of a table raises its counter, whoever makes it. */
import type { SqlServerClient } from './server/client.ts';

/** Each watched table with its counter. */
export const TABLE_VERSIONS = `(
  SELECT table_name, change_version FROM dbo.morvane_connector_table_versions
  UNION ALL SELECT table_name, change_version FROM dbo.morvane_derived_table_versions
)`;

export type TableVersions = ReadonlyMap<string, number>;

interface VersionRow {
  table_name: string;
  change_version: string;
}

export const toTableVersions = (rows: readonly unknown[]): TableVersions =>
  new Map((rows as VersionRow[]).map((row) => [row.table_name, Number(row.change_version)]));

/** By company: as this desktop knows the counters. */
const known = new Map<string, Map<string, number>>();

/** Saves that hold the counters tell by how much they have raised them: nobody here has to hear of that again. */
export function noteOwnChanges(databaseName: string, before: TableVersions, after: TableVersions): void {
  const versions = known.get(databaseName);
  if (!versions) return;
  for (const [table, version] of after) {
    const own = version - (before.get(table) ?? version);
    if (own) versions.set(table, (versions.get(table) ?? 0) + own);
  }
}

const READ = `IF OBJECT_ID(N'dbo.morvane_derived_table_versions', N'U') IS NOT NULL
  SELECT v.table_name, v.change_version FROM ${TABLE_VERSIONS} AS v`;

/** Tables that have changed since the last call, but for what this desktop has told. The first call answers none. */
export async function findForeignChanges(
  client: Pick<SqlServerClient, 'query'>,
  databaseName: string,
): Promise<string[]> {
  const { rows } = await client.query(READ);
  const versions = toTableVersions(rows);
  const before = known.get(databaseName);
  known.set(databaseName, new Map(versions));
  return before ? [...versions.keys()].filter((table) => versions.get(table) !== before.get(table)) : [];
}
