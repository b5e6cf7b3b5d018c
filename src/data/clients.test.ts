/** On a local server with its reading threads, as it runs for users. */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { sharedTestServer } from '../../platform/sqlserver/testing.ts';
import { buildPrograms } from '../../platform/sqlserver/tests/process.ts';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { allowSnapshots, readReport, withActiveCompanyClient } from './clients.ts';
import type { SqlServerClient } from './server/client.ts';
import { together } from './together.ts';

let company: TestCompany;
beforeAll(async () => {
  await sharedTestServer({ program: join(await buildPrograms(), 'long-reads.worker.js'), longestHere: 5000 });
  company = await openTestCompany({ complete: true });
  await company.query('CREATE TABLE dbo.notes (id INT NOT NULL PRIMARY KEY)');
});
afterAll(() => company.close());

// The reads run inside one snapshot, while the insert between them goes ahead without it.
test('each save is in all reads of a report or in none, and waits for no report', async () => {
  const count = async (client: SqlServerClient) =>
    (await client.query('SELECT COUNT(*) AS count FROM dbo.notes')).rows[0]?.count;
  const read = (id: number) =>
    readReport(company.databaseName, async (client) => {
      const [before] = await together([count(client), client.query('SELECT id FROM dbo.notes')]);
      // Awaited inside the report: if the reads held this insert up, each would wait for the other
      // and the test would never end.
      await company.query('INSERT INTO dbo.notes (id) VALUES ($1)', [id]);
      return [before, await count(client)];
    });
  // Without this a refused first report would fall back to plain reads, and `read(1)` could give
  // [0, 1].
  await withActiveCompanyClient(allowSnapshots);
  expect([await read(1), await read(2)]).toEqual([
    [0, 0],
    [1, 1],
  ]);
  // An error without a numeric `number` is no refusal, so it reaches the caller and the read isn't
  // tried again.
  await expect(readReport(company.databaseName, () => Promise.reject(new Error('لا')))).rejects.toThrow('لا');

  await company.query('ALTER DATABASE CURRENT SET ALLOW_SNAPSHOT_ISOLATION OFF');
  // Refused now, the report falls back to reading without a snapshot and counts both rows.
  expect(await readReport(company.databaseName, count)).toBe(2);
});
