/** Many sessions that move money between tables at once, taking their locks in any order. */
import { expect, it } from 'vitest';
import { startTestServer } from './testing.ts';
import { openConnection, type ScriptConnection } from './tests/script.ts';

const sessions = 10;
const transfers = 20;
const tables = ['cash', 'bank', 'stock'];
const any = <T>(list: readonly T[]): T => list[Math.floor(Math.random() * list.length)]!;

/** False: this transaction was ended to break a circle of waiting sessions. */
async function transfer(connection: ScriptConnection): Promise<boolean> {
  await connection.transaction('begin');
  const steps = [
    `DECLARE @r INT; EXEC @r = sp_getapplock @Resource = N'${any(['a', 'b'])}', @LockMode = N'${any(['Shared', 'Exclusive'])}'; SELECT @r`,
    `UPDATE ${any(tables)} SET amount = amount - 1`,
    `SELECT amount FROM ${any(tables)}`,
    `UPDATE ${any(tables)} SET amount = amount + 1`,
  ].sort(() => Math.random() - 0.5);
  for (const step of steps) {
    const { errors, rows } = await connection.run(step);
    if (errors.length) {
      expect(errors).toMatchObject([{ number: 1205 }]);
      return false;
    }
    if (rows[0] === '-3') {
      await connection.transaction('rollback');
      return false;
    }
  }
  await connection.transaction(Math.random() < 0.2 ? 'rollback' : 'commit');
  return true;
}

it('loses nothing and never stands still', async () => {
  const server = await startTestServer();
  const database = await server.newDatabase();
  const open = () =>
    openConnection({
      server: '127.0.0.1',
      authentication: { type: 'default', options: { userName: server.user, password: server.password } },
      options: { port: server.port, database, encrypt: false, requestTimeout: 40_000 },
    });
  const watcher = await open();
  for (const table of tables) {
    await watcher.run(`CREATE TABLE ${table} (amount INT NOT NULL); INSERT INTO ${table} VALUES (100)`);
  }
  let ended = 0;
  await Promise.all(
    Array.from({ length: sessions }, async () => {
      const connection = await open();
      for (let done = 0; done < transfers;) {
        if (await transfer(connection)) done++;
        else ended++;
      }
      connection.close();
    }),
  );
  expect(ended).toBeGreaterThan(0);
  const { rows } = await watcher.run(
    'SELECT (SELECT amount FROM cash) + (SELECT amount FROM bank) + (SELECT amount FROM stock)',
  );
  expect(rows).toEqual(['300']);
  watcher.close();
  await server.stop();
}, 60_000);
