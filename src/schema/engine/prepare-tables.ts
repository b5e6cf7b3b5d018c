/** Brings the tables of a company file to what is written down here. Runs inside a save's transaction as well. */
import { isCompanyFileComplete, prepareCompanySchema } from '../../data/prepared.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { readCatalogue, type Catalogue } from './catalogue.ts';
import { findDifferences, missingIndexes, type Differences } from './differences.ts';
import { gatherTables, type Table } from './form.ts';

/** `refill`: the rows may come from an older version, so they are put right whether or not the tables change. */
export async function prepareTables(
  client: Pick<SqlServerClient, 'query'>,
  tables: readonly Table[],
  options: { refill?: boolean; catalogue?: Catalogue } = {},
): Promise<Differences> {
  const catalogue = options.catalogue ?? (await readCatalogue(client));
  const differences = findDifferences(gatherTables(tables), catalogue, options);
  for (const batch of differences.batches) await client.query(batch.join('\n'));
  return differences;
}

/** Without a look at anything else. */
export async function addMissingIndexes(
  client: Pick<SqlServerClient, 'query'>,
  tables: readonly Table[],
): Promise<void> {
  const catalogue = await readCatalogue(client);
  const missing = tables.flatMap((table) => missingIndexes(table, catalogue.get(table.name)!));
  if (missing.length) await client.query(missing.join('\n'));
}

export type EnsureSchema = (client: SqlServerClient, databaseName?: string) => Promise<void>;

/**
 * For what happens before a sign-in, which brings the whole file up to date: these tables, with those that they refer to.
 * It looks once per company file and process, without a name every time.
 */
export function ensures(...tables: Table[]): EnsureSchema {
  const mark = tables.map(({ name }) => name).join(' ');
  return async (client, databaseName = '') => {
    if (isCompanyFileComplete(client, databaseName)) return;
    await prepareCompanySchema(client, databaseName, mark, () => prepareTables(client, tables));
  };
}
