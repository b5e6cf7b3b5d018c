/** Which tables of which company file this process has already seen to. A mark counts only once its tables are committed. */
import type { SqlServerClient } from './server/client.ts';

interface CompanyMarks {
  ready: Set<string>;
  running: Map<string, Promise<void>>;
}

const companies = new Map<string, CompanyMarks>();

function marksOf(databaseName: string): CompanyMarks {
  const name = databaseName.trim();
  let marks = companies.get(name);
  if (!marks) companies.set(name, (marks = { ready: new Set(), running: new Map() }));
  return marks;
}

type MarkingClient = Pick<SqlServerClient, 'inTransaction' | 'preparedInTransaction' | 'afterCommit'>;

const transactionMark = (databaseName: string, name: string): string => `${databaseName.trim()}::${name}`;

export const isCompanySchemaReady = (client: MarkingClient, databaseName: string, name: string): boolean =>
  marksOf(databaseName).ready.has(name) ||
  client.preparedInTransaction.has(transactionMark(databaseName, name));

export function markCompanySchemaReady(client: MarkingClient, databaseName: string, name: string): void {
  const { ready } = marksOf(databaseName);
  if (client.inTransaction) client.preparedInTransaction.add(transactionMark(databaseName, name));
  client.afterCommit(() => ready.add(name));
}

const WHOLE_FILE = 'every table';

/** The whole file was brought up to date, so nobody needs to look at single tables any more. */
export const isCompanyFileComplete = (client: MarkingClient, databaseName: string): boolean =>
  isCompanySchemaReady(client, databaseName, WHOLE_FILE);

export const markCompanyFileComplete = (client: MarkingClient, databaseName: string): void =>
  markCompanySchemaReady(client, databaseName, WHOLE_FILE);

/**
 * Runs `prepare` once per company file and process; every time for an empty database name.
 * Outside a transaction, callers that arrive together share one run. Inside one nobody waits for others:
 * two transactions that did could wait for each other without the server seeing it.
 */
export async function prepareCompanySchema(
  client: MarkingClient,
  databaseName: string,
  name: string,
  prepare: () => Promise<unknown>,
): Promise<void> {
  if (!databaseName.trim()) {
    await prepare();
    return;
  }
  if (isCompanySchemaReady(client, databaseName, name)) return;
  if (client.inTransaction) {
    await prepare();
    markCompanySchemaReady(client, databaseName, name);
    return;
  }
  const { ready, running } = marksOf(databaseName);
  let run = running.get(name);
  if (!run) {
    run = prepare()
      .then(() => void ready.add(name))
      .finally(() => running.delete(name));
    running.set(name, run);
  }
  await run;
}

/** For a company file that was created, replaced or deleted. */
export function clearCompanySchemaState(databaseName: string): void {
  companies.delete(databaseName.trim());
}

export function clearAllSchemaState(): void {
  companies.clear();
}
