/**
 * A company file with every table and the rows that each one starts with, built once and then restored for every test
 * that needs one. It is built anew whenever the code that makes it has changed.
 */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestServer } from '../platform/sqlserver/testing.ts';
import { withCompanyClient, withCompanyTransaction } from '../src/data/clients.ts';
import { clearCompanySchemaState } from '../src/data/prepared.ts';
import { closeCompanyPool } from '../src/data/server/runtime.ts';
import { ensureDefaultAccountCards } from '../src/masters/default-chart.ts';
import { ensureCompleteCompanySchema } from '../src/schema/complete.ts';
import { ensureManagedViews } from '../src/schema/managed-views.ts';

const TEMPLATE = 'MorDb000';
const A_DAY = 24 * 60 * 60 * 1000;

export async function restorePreparedCompany(server: TestServer, databaseName: string): Promise<void> {
  const file = preparedFile();
  if (!existsSync(file)) await build(server, file);
  await server.restore(file, TEMPLATE, databaseName);
  clearCompanySchemaState(databaseName);
  await withCompanyClient(databaseName, (client) =>
    client.query('UPDATE company_profile SET database_name = $1', [databaseName]),
  );
}

/** Whatever decides what the file holds, or how the server stores it. */
const makers = [
  'platform/sqlserver/check',
  'platform/sqlserver/run',
  'platform/sqlserver/tree',
  'src/schema',
  'src/masters',
  'tests/prepared-company.ts',
];

let found = '';

function preparedFile(): string {
  if (found) return found;
  const root = join(import.meta.dirname, '..');
  const hash = createHash('sha1');
  for (const place of makers.map((maker) => join(root, maker)).filter(existsSync)) {
    const files = place.endsWith('.ts')
      ? ['']
      : readdirSync(place, { recursive: true, encoding: 'utf8' }).sort();
    for (const name of files) {
      if (join(place, name).endsWith('.ts')) hash.update(readFileSync(join(place, name)));
    }
  }
  return (found = join(tmpdir(), `prepared-company-${hash.digest('hex')}.bak`));
}

async function build(server: TestServer, file: string): Promise<void> {
  await server.newDatabase(TEMPLATE);
  await withCompanyTransaction(TEMPLATE, async (client) => {
    await ensureCompleteCompanySchema(client, TEMPLATE);
    await ensureManagedViews(client);
    await client.query('INSERT INTO company_profile (descriptive_name, database_name) VALUES ($1, $2)', [
      'شركة',
      TEMPLATE,
    ]);
    await ensureDefaultAccountCards(client);
    await client.query("INSERT INTO app_users (username, display_name) VALUES (N'admin', N'admin')");
  });
  await closeCompanyPool(TEMPLATE);
  const unfinished = `${file}.${process.pid}`;
  await server.backUp(TEMPLATE, unfinished);
  renameSync(unfinished, file);
  await server.dropDatabase(TEMPLATE);
  for (const name of readdirSync(tmpdir()).filter((other) => other.startsWith('prepared-company-'))) {
    const old = join(tmpdir(), name);
    if (Date.now() - statSync(old).mtimeMs > A_DAY) rmSync(old, { force: true });
  }
}
