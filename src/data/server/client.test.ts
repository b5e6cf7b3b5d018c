import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { withCompanyClient, withCompanyTransaction } from '../clients.ts';
import { together } from '../together.ts';
import { createSqlServerRequestQueue, type SqlServerClient } from './client.ts';
import { openInTime } from './driver.ts';
import { isOfflineNetworkError, isSqlServerDeadlockError } from './failures.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany();
  await company.query(`CREATE TABLE IF NOT EXISTS notes (
    id BIGSERIAL PRIMARY KEY, title TEXT NOT NULL, total NUMERIC(18, 4), note_date DATE, is_open BOOLEAN NOT NULL DEFAULT TRUE,
    updated_at TIMESTAMPTZ NOT NULL DEFAULT NOW(), settings JSONB NOT NULL DEFAULT '{}'::jsonb
  )`);
});
afterAll(() => company.close());

test('values travel by one rule, and come back as services expect them', async () => {
  const now = new Date('2026-03-04T05:06:07.890Z');
  const long = 'نقدي'.repeat(2000);
  const { rows } = await withCompanyClient(company.databaseName, (client) =>
    client.query(
      `INSERT INTO notes (title, total, note_date, is_open, updated_at, settings) VALUES ($1, $2, $3, $4, $5, $6)
       RETURNING id, title, total, note_date, is_open, updated_at, settings`,
      ['نقدي', 1234.5678, '2026-01-02', false, now, long],
    ),
  );
  expect(rows).toEqual([
    {
      id: '1',
      title: 'نقدي',
      total: 1234.5678,
      note_date: '2026-01-02',
      is_open: false,
      updated_at: now,
      settings: long,
    },
  ]);
  expect(
    await company.query('SELECT $1 AS a, $2 AS b, $3 AS c, $4 AS d', [7, 2 ** 40, null, undefined]),
  ).toEqual([{ a: 7, b: String(2 ** 40), c: null, d: null }]);
  expect(
    await company.query('SELECT $1 / $2 AS whole, $3::numeric / $4::numeric AS exact', [5, 2, 5, 2]),
  ).toEqual([{ whole: 2, exact: 5 / 2 }]);
  await expect(company.query('SELECT $1 AS a', [Number.NaN])).rejects.toThrow('must be finite');
  await expect(company.query('SELECT $1 AS a', [[1]])).rejects.toThrow('Only numbers, texts');
});

test('a statement tells how many rows it returned or changed', async () => {
  await withCompanyClient(company.databaseName, async (client) => {
    await client.query('INSERT INTO notes (title) VALUES ($1)', ['second']);
    expect(await client.query('UPDATE notes SET total = 5')).toMatchObject({ rows: [], rowCount: 2 });
    expect(
      await client.query('SELECT id FROM notes WHERE title = ANY($1::text[])', [['second']]),
    ).toMatchObject({
      rows: [{ id: '2' }],
      rowCount: 1,
    });
    expect(await client.query('SELECT 1 AS a; SELECT 2 AS b')).toMatchObject({
      recordsets: [[{ a: 1 }], [{ b: 2 }]],
    });
    expect((await client.query('SELECT 1 AS a, 2 AS b, 3 AS a')).rows).toEqual([{ a: [1, 3], b: 2 }]);
  });
});

test('a report that the server sacrificed to a save is read again; a change is not repeated by itself', async () => {
  const victim = Object.assign(new Error('deadlocked'), { number: 1205 });
  await withCompanyClient(company.databaseName, async (client) => {
    const sent = vi.spyOn(client, 'executeQuery').mockRejectedValueOnce(victim);
    expect((await client.query('SELECT 1 AS a')).rows).toEqual([{ a: 1 }]);
    sent.mockRejectedValueOnce(victim);
    await expect(client.query('DELETE FROM notes')).rejects.toBe(victim);
  });
});

describe('transactions', () => {
  test('control statements keep their order', async () => {
    await withCompanyClient(company.databaseName, async (client) => {
      await expect(client.query('COMMIT')).rejects.toThrow('No SQL Server transaction is active');
      expect(await client.query('ROLLBACK')).toEqual({ rows: [], rowCount: 0, recordsets: [] });
      await client.query('begin transaction;');
      await expect(client.query('BEGIN')).rejects.toThrow('A SQL Server transaction is already active');
      await client.query('ROLLBACK');
    });
  });

  test('a failure leaves nothing behind, and the first error is told', async () => {
    let committed = false;
    const work = withCompanyTransaction(company.databaseName, async (client) => {
      client.afterCommit(() => (committed = true));
      await client.query("INSERT INTO notes (title) VALUES (N'lost')");
      await client.query('INSERT INTO notes (title) VALUES ($1)', [null]);
    });
    await expect(work).rejects.toMatchObject({
      number: 515,
      failedSql: expect.stringContaining('@morvane_1'),
    });
    expect(await company.query("SELECT id FROM notes WHERE title = N'lost'")).toEqual([]);
    expect(committed).toBe(false);
  });

  test('a transaction left open is rolled back and told', async () => {
    const work = withCompanyClient(company.databaseName, async (client) => {
      await client.query('BEGIN');
      await client.query("INSERT INTO notes (title) VALUES (N'open')");
    });
    await expect(work).rejects.toThrow('The work ended without COMMIT');
    expect(await company.query("SELECT id FROM notes WHERE title = N'open'")).toEqual([]);
  });
});

describe('application locks', () => {
  const lock = (name: string) =>
    `EXEC sp_getapplock @Resource=N'${name}', @LockMode='Exclusive', @LockOwner='Transaction'`;

  test('one that takes too long fails its statement', async () => {
    await withCompanyTransaction(company.databaseName, async (holder) => {
      await holder.query(lock('one'));
      const second = withCompanyTransaction(company.databaseName, (client) =>
        client.query(`${lock('one')}, @LockTimeout=20`),
      );
      await expect(second).rejects.toMatchObject({
        number: 1222,
        message: expect.stringContaining('did not grant'),
      });
    });
  });

  test('a save takes them with its next statement, and reads that are asked for at once go along', async () => {
    await withCompanyTransaction(company.databaseName, async (client) => {
      client.sendTogether = true;
      const sent = vi.spyOn(client, 'executeTogether');
      await client.query(lock('one'));
      const count = 'SELECT COUNT(*) AS count FROM notes WHERE title = $1';
      const [written, ...read] = await together([
        client.query('INSERT INTO notes (title) VALUES ($1), ($2)', ['far', 'away']),
        client.query(count, ['far']),
        client.query(`${count}; ${count}`, ['none']),
      ]);
      expect(written).toMatchObject({ rows: [], rowCount: 2 });
      expect(read.map(({ recordsets }) => recordsets)).toEqual([
        [[{ count: 1 }]],
        [[{ count: 0 }], [{ count: 0 }]],
      ]);
      expect(sent).toHaveBeenCalledOnce();
      // More than one request can carry.
      const ids = Array.from({ length: 1100 }, (_, index) => index);
      const many = 'SELECT COUNT(*) AS count FROM notes WHERE id = ANY($1::bigint[])';
      await together([client.query(many, [ids]), client.query(many, [ids])]);
      await client.query('ROLLBACK');
      await client.query('BEGIN');
    });
  });

  describe('what nobody waits for', () => {
    const add = 'INSERT INTO notes (title) VALUES ($1)';
    const titles = async () =>
      (await company.query("SELECT title FROM notes WHERE title LIKE 'later%' ORDER BY id")).map(
        ({ title }) => title,
      );
    const save = (work: (client: SqlServerClient) => Promise<unknown>) =>
      withCompanyTransaction(company.databaseName, (client) => {
        client.sendTogether = true;
        return work(client);
      });

    test('is written before the next statement, in the same request, or before COMMIT', async () => {
      await save(async (client) => {
        const sent = vi.spyOn(client, 'executeTogether');
        await client.write(add, ['later 1']);
        await client.query(lock('one'));
        await client.write(`${add}, ($2)`, ['later 2', 'later 3']);
        const changed = await client.query("UPDATE notes SET total = 1 WHERE title = N'later 3'");
        expect(changed.rowCount).toBe(1);
        expect(sent).toHaveBeenCalledOnce();
        await client.write(add, ['later 4']);
      });
      expect(await titles()).toEqual(['later 1', 'later 2', 'later 3', 'later 4']);
    });

    test('takes everything back where it fails, also when nobody listens', async () => {
      const before = await titles();
      const failing = save(async (client) => {
        await client.write(add, ['later 5']);
        await client.write(add, [null]);
        await client.query('SELECT 1 AS one').catch(() => undefined);
        await client.query(add, ['later 6']);
      });
      await expect(failing).rejects.toMatchObject({ number: 515 });
      expect(await titles()).toEqual(before);
    });

    test('what was asked for in good faith is not sent after a failure', async () => {
      const failing = save(async (client) => {
        const sent = vi.spyOn(client, 'executeTogether');
        await together([client.query(add, [null]), client.query(add, ['later 7'])]).finally(() =>
          expect(sent).toHaveBeenCalledOnce(),
        );
      });
      await expect(failing).rejects.toMatchObject({ number: 515 });
    });
  });

  test('what follows a refused one is taken back', async () => {
    const take = (first: string, second: string) =>
      withCompanyTransaction(company.databaseName, async (client) => {
        client.sendTogether = true;
        await client.query(lock(first));
        await client.query('SELECT 1 AS held');
        await new Promise((resolve) => setTimeout(resolve, 50));
        await client.query(lock(second));
        await client.query('INSERT INTO notes (title) VALUES ($1)', [`after ${second}`]);
      });
    const results = await Promise.allSettled([take('one', 'two'), take('two', 'one')]);
    expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
    expect(await company.query("SELECT COUNT(*) AS count FROM notes WHERE title LIKE 'after%'")).toEqual([
      { count: 1 },
    ]);
  });

  test('of two that wait for each other one is a deadlock victim, and the other goes on', async () => {
    const take = (first: string, second: string) =>
      withCompanyTransaction(company.databaseName, async (client) => {
        await client.query(lock(first));
        await new Promise((resolve) => setTimeout(resolve, 50));
        await client.query(lock(second));
      });
    const results = await Promise.allSettled([take('one', 'two'), take('two', 'one')]);
    const reasons = results.flatMap((result) =>
      result.status === 'rejected' ? [result.reason as unknown] : [],
    );
    expect(reasons.map(isSqlServerDeadlockError)).toEqual([true]);
  });
});

test('the queue runs tasks one at a time, in order, and outlives a failure', async () => {
  const enqueue = createSqlServerRequestQueue();
  const steps: string[] = [];
  const task = (name: string) => async () => {
    steps.push(`${name} starts`);
    await new Promise((resolve) => setTimeout(resolve, 2));
    steps.push(`${name} ends`);
    if (name === 'second') throw new Error(name);
    return name;
  };
  const results = await Promise.allSettled(['first', 'second', 'third'].map((name) => enqueue(task(name))));
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  expect(steps).toEqual(['first', 'second', 'third'].flatMap((name) => [`${name} starts`, `${name} ends`]));
});

test('a server that never answers the call counts as out of reach, and a late connection is closed', async () => {
  const close = vi.fn(() => Promise.resolve());
  let answer: (pool: unknown) => void = () => undefined;
  const pool = { close, connect: () => new Promise((resolve) => (answer = resolve)) };
  const error: unknown = await openInTime(pool as never, 10).catch((reason: unknown) => reason);
  expect(isOfflineNetworkError(error)).toBe(true);
  answer(pool);
  await vi.waitFor(() => expect(close).toHaveBeenCalled());
});
