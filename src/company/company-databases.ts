/** Databases of company files: choosing a name, creating, dropping, and clearing away what a killed creation left. */
import { inTransaction, withCatalogClient, withCompanyClient } from '../data/clients.ts';
import { quoteSqlServerIdentifier } from '../data/dialect/text.ts';
import { clearCompanySchemaState } from '../data/prepared.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { createDatabaseText } from '../data/server/create-database.ts';
import { tableExists } from '../data/server/probes.ts';
import { closeCompanyPool } from '../data/server/runtime.ts';
import { isCompanyDatabaseName } from '../shared/company-files.ts';
import { getNextCompanyDatabaseName } from './database-names.ts';

const takeLock = (client: SqlServerClient, name: string, timeout = -1) =>
  client.query(
    `EXEC sp_getapplock @Resource=$1, @LockMode='Exclusive', @LockOwner='Transaction', @LockTimeout=${timeout}`,
    [name],
  );

/** Files of one name can't be told apart in the list. Until the transaction ends nobody else takes it. */
export async function takeDescriptiveName(client: SqlServerClient, name: string): Promise<boolean> {
  await takeLock(client, `morvane-company-name:${name.toLowerCase()}`.slice(0, LONGEST_LOCK_NAME));
  const { rows } = await client.query(
    'SELECT TOP (1) id FROM dbo.morvane_companies WHERE LTRIM(descriptive_name) = $1',
    [name],
  );
  return rows.length === 0;
}

const LONGEST_LOCK_NAME = 255;

/** The name itself, or with a number behind it where it is taken. */
export async function takeFreeDescriptiveName(client: SqlServerClient, name: string): Promise<string> {
  for (let count = 1; ; count += 1) {
    const numbered = count === 1 ? name : `${name} (${count})`;
    if (await takeDescriptiveName(client, numbered)) return numbered;
  }
}

/** Whoever chooses a name for a database and creates it. */
const NAMING_LOCK = 'morvane-company-database-create';
const RELEASE_NAMING_LOCK = `EXEC sp_releaseapplock @Resource=N'${NAMING_LOCK}', @LockOwner='Transaction'`;

/** Held for as long as a file is being made; free again when its maker has finished, failed or been killed. */
const makingLock = (databaseName: string): string => `morvane-company-being-made:${databaseName}`;

/** A number is taken by a company that the catalog lists or has listed, by any database and by a data file left behind. */
export async function getNextDatabaseName(
  client: SqlServerClient,
  refused: readonly string[] = [],
): Promise<string> {
  const { recordsets } = await client.query(`SELECT database_name AS name FROM dbo.morvane_companies
UNION SELECT database_name FROM dbo.morvane_deleted_companies
SELECT name FROM sys.databases WHERE name LIKE N'MorDb%'
SELECT physical_name AS name FROM sys.master_files WHERE type_desc = N'ROWS'`);
  const [listed = [], databases = [], files = []] = recordsets.map((rows) =>
    rows.map((row) => String(row.name)),
  );
  return getNextCompanyDatabaseName([...listed, ...databases, ...refused], files);
}

const ALREADY_EXISTS = [1801, 5170];

/** False when the server had a database or a file of that name. The server alone can tell without a gap. */
export async function createPhysicalCompanyDatabase(
  client: SqlServerClient,
  databaseName: string,
): Promise<boolean> {
  try {
    await client.query(createDatabaseText(databaseName));
    return true;
  } catch (error) {
    const { number, precedingErrors = [] } = error as {
      number?: number;
      precedingErrors?: { number?: number }[];
    };
    const numbers = [number, ...precedingErrors.map((other) => other.number)];
    if (numbers.some((given) => ALREADY_EXISTS.includes(Number(given)))) return false;
    throw error;
  }
}

/** Cuts off everybody who uses it. Other databases than those of companies are left alone. */
export async function dropPhysicalCompanyDatabase(
  client: SqlServerClient,
  databaseName: string,
): Promise<void> {
  const name = databaseName.trim();
  if (!isCompanyDatabaseName(name)) return;
  const quoted = quoteSqlServerIdentifier(name);
  await client.query(`IF DB_ID(N'${name}') IS NOT NULL
BEGIN
  -- Nobody can use one whose restore was broken off, nor may its state be changed.
  IF NOT EXISTS (SELECT 1 FROM sys.databases WHERE name = N'${name}' AND state_desc = N'RESTORING')
    ALTER DATABASE ${quoted} SET SINGLE_USER WITH ROLLBACK IMMEDIATE;
  DROP DATABASE ${quoted};
END`);
}

const forgetUnfinished = (client: SqlServerClient, databaseName: string) =>
  client.query('DELETE FROM morvane_unfinished_companies WHERE database_name = $1', [databaseName]);

/**
 * A new database that nobody else can take: the lock keeps other desktops out, and the server refuses what exists.
 * Until the caller's transaction on the catalog ends, it counts as being made; `finishDatabase` belongs into the same
 * transaction, and without it the database is cleared away.
 */
export async function createNextDatabase(holder: SqlServerClient): Promise<string> {
  await takeLock(holder, NAMING_LOCK);
  const refused: string[] = [];
  for (;;) {
    const name = await getNextDatabaseName(holder, refused);
    await takeLock(holder, makingLock(name));
    if (await withCatalogClient((client) => createNoted(client, name))) {
      await holder.query(RELEASE_NAMING_LOCK);
      clearCompanySchemaState(name);
      return name;
    }
    refused.push(name);
  }
}

/** As `createNextDatabase`, under a name that somebody has typed. */
export async function createNamedDatabase(holder: SqlServerClient, name: string): Promise<string> {
  await takeLock(holder, NAMING_LOCK);
  const { rows } = await holder.query<{ listed: number; stands: number }>(
    `SELECT (SELECT COUNT(*) FROM dbo.morvane_companies WHERE database_name = $1)
    + (SELECT COUNT(*) FROM dbo.morvane_deleted_companies WHERE database_name = $1) AS listed,
  CASE WHEN DB_ID($1) IS NULL THEN 0 ELSE 1 END AS stands`,
    [name],
  );
  if (rows[0]?.listed) throw new Error(`قاعدة البيانات ${name} مستخدمة بالفعل`);
  const exists = new Error(`قاعدة البيانات ${name} موجودة بالفعل`);
  if (rows[0]?.stands) throw exists;
  await takeLock(holder, makingLock(name));
  if (!(await withCatalogClient((client) => createNoted(client, name)))) throw exists;
  await holder.query(RELEASE_NAMING_LOCK);
  clearCompanySchemaState(name);
  return name;
}

async function createNoted(client: SqlServerClient, name: string): Promise<boolean> {
  await forgetUnfinished(client, name);
  await client.query('INSERT INTO morvane_unfinished_companies (database_name) VALUES ($1)', [name]);
  let isCreated = false;
  try {
    return (isCreated = await createPhysicalCompanyDatabase(client, name));
  } finally {
    if (!isCreated) await forgetUnfinished(client, name);
  }
}

export const finishDatabase = (holder: SqlServerClient, databaseName: string) =>
  forgetUnfinished(holder, databaseName);

/** After a failed creation; does nothing to a file that reached the catalog or that somebody has signed in to. */
export async function discardUnfinishedDatabase(databaseName: string): Promise<void> {
  const isKept = await isInUse(databaseName);
  await closeCompanyPool(databaseName);
  clearCompanySchemaState(databaseName);
  await withCatalogClient(async (client) => {
    if (!isKept) await dropPhysicalCompanyDatabase(client, databaseName);
    await forgetUnfinished(client, databaseName);
  });
}

async function isInUse(databaseName: string): Promise<boolean> {
  const { rows } = await withCatalogClient((client) =>
    client.query<{ opens: number; listed: number; started_at: Date | null }>(
      `SELECT (SELECT COUNT(*) FROM sys.databases WHERE name = $1 AND state_desc = N'ONLINE') AS opens,
  (SELECT COUNT(*) FROM dbo.morvane_companies WHERE database_name = $1) AS listed,
  (SELECT started_at FROM dbo.morvane_unfinished_companies WHERE database_name = $1) AS started_at`,
      [databaseName],
    ),
  );
  if (rows[0]?.listed) return true;
  if (!rows[0]?.opens) return false;
  const startedAt = rows[0].started_at ?? new Date(0);
  return withCompanyClient(databaseName, async (client) => {
    if (!(await tableExists(client, 'user_sessions'))) return false;
    // Those of a copied file belong to the other one.
    const own = 'SELECT TOP (1) id FROM user_sessions WHERE signed_in_at > $1';
    return (await client.query(own, [startedAt])).rows.length > 0;
  });
}

/** What killed creations have left. One that still runs, on any desktop, holds its lock. */
export async function removeAbandonedDatabases(client: SqlServerClient): Promise<void> {
  const { rows } = await client.query<{ database_name: string }>(
    'SELECT database_name FROM morvane_unfinished_companies',
  );
  for (const { database_name: name } of rows) {
    await inTransaction(client, async () => {
      const isAbandoned = await takeLock(client, makingLock(name), 0).then(
        () => true,
        () => false,
      );
      if (!isAbandoned) return;
      await discardUnfinishedDatabase(name).catch((error: unknown) =>
        console.warn(`Could not remove the unfinished company file ${name}:`, error),
      );
    });
  }
}
