/** How services reach a database: one client for one piece of work. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { getMutationContext } from './saving/mutation-context.ts';
import { saveInTransaction } from './saving/transaction.ts';
import { getCompanyPool, getDatabasePool } from './server/runtime.ts';
import type { SqlServerClient, SqlServerPool } from './server/client.ts';
import { requireActiveDatabaseName, session } from './session.ts';

type Work<Result> = (client: SqlServerClient) => Promise<Result>;

interface SharedTransaction {
  databaseName: string;
  /** Null after its end: timers that the work has set go on in the same flow. */
  client: SqlServerClient | null;
}

const sharedTransactions = new AsyncLocalStorage<SharedTransaction>();

export function withCompanyClient<Result>(databaseName: string, work: Work<Result>): Promise<Result> {
  const shared = sharedTransactions.getStore();
  if (shared?.client && shared.databaseName === databaseName) return work(shared.client);
  return withClient(getCompanyPool(databaseName), work);
}

/** Services that `work` calls write in this transaction, too, and are committed with it. */
export const withSharedTransaction = <Result>(databaseName: string, work: Work<Result>): Promise<Result> =>
  withCompanyTransaction(databaseName, (client) => {
    const shared: SharedTransaction = { databaseName, client };
    return sharedTransactions.run(shared, () => work(client)).finally(() => (shared.client = null));
  });

/** On the company that is open now, also when another one is opened meanwhile. */
export async function withActiveCompanyClient<Result>(work: Work<Result>): Promise<Result> {
  if (!session.activeDatabase) throw new Error('لا يوجد ملف شركة مفتوح');
  return withCompanyClient(requireActiveDatabaseName(), work);
}

/** The catalog lists the company files. */
export const withCatalogClient = <Result>(work: Work<Result>): Promise<Result> =>
  withClient(getDatabasePool(), work);

/** All that `work` writes is committed together, or nothing of it. */
export const withCompanyTransaction = <Result>(databaseName: string, work: Work<Result>): Promise<Result> =>
  withCompanyClient(databaseName, (client) => inTransaction(client, () => work(client)));

/** Joins the client's transaction when one is open. */
export async function inTransaction<Result>(
  client: SqlServerClient,
  work: () => Promise<Result>,
): Promise<Result> {
  if (client.inTransaction) return work();
  const context = getMutationContext();
  return commit(
    client,
    () => client.query('BEGIN'),
    () => (context ? saveInTransaction(client, context, work) : work()),
  );
}

async function commit<Result>(
  client: SqlServerClient,
  begin: () => Promise<unknown>,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    await begin();
    const result = await work();
    await client.query('COMMIT');
    return result;
  } catch (error) {
    await rollBack(client);
    throw error;
  }
}

/** The first error is the one to tell; after a deadlock the server has rolled back already. */
async function rollBack(client: SqlServerClient): Promise<void> {
  await client.query('ROLLBACK').catch(() => undefined);
}

export async function withClient<Result>(pool: SqlServerPool, work: Work<Result>): Promise<Result> {
  const client = await pool.connect();
  try {
    const result = await work(client);
    if (client.inTransaction) throw new Error('The work ended without COMMIT');
    return result;
  } finally {
    // A transaction that was left open would keep its locks, and stop every other desktop.
    if (client.inTransaction) await rollBack(client);
  }
}

// ── reading while others save ────────────────────────────────────────────────────────────────────────────────

const isRefusal = (error: unknown): boolean =>
  typeof (error as { number?: unknown } | null)?.number === 'number';

/** Before the first of such reads. It waits for all who write at that moment, and does nothing where it isn't allowed. */
export async function allowSnapshots(client: SqlServerClient): Promise<void> {
  await client
    .query('ALTER DATABASE CURRENT SET ALLOW_SNAPSHOT_ISOLATION ON')
    .catch((error: unknown) => (isRefusal(error) ? undefined : Promise.reject(error as Error)));
}

/** All that is read is of one moment. Null: the server refuses, as it does when the tables themselves change meanwhile. */
export async function readOneMoment<Result>(
  client: SqlServerClient,
  read: () => Promise<Result>,
): Promise<Result | null> {
  if (client.inTransaction) return read();
  try {
    await client.beginSnapshot();
    return await read();
  } catch (error) {
    if (isRefusal(error)) return null;
    throw error;
  } finally {
    client.endSnapshot();
  }
}

/** A server that still refuses once snapshots were allowed can't do better for now, and each refusal costs some trips. */
const PAUSE_AFTER_REFUSAL_MS = 60_000;
/** By company file: when the last one came. */
const refusals = new Map<string, number>();

/** For reports of several reads: each save is in all of them or in none. The first may have to do without that. */
export const readReport = <Result>(databaseName: string, read: Work<Result>): Promise<Result> =>
  withCompanyClient(databaseName, async (client) => {
    const refusal = refusals.get(databaseName);
    if (refusal !== undefined && performance.now() - refusal < PAUSE_AFTER_REFUSAL_MS) return read(client);
    const report = await readOneMoment(client, () => read(client));
    if (report !== null) return report;
    refusals.set(databaseName, performance.now());
    withCompanyClient(databaseName, allowSnapshots).then(
      () => refusal === undefined && refusals.set(databaseName, -Infinity),
      () => undefined,
    );
    return read(client);
  });
