import sql from 'mssql';
import { startTestServer } from '../../../platform/sqlserver/testing.ts';
import { SqlServerPool } from './client.ts';
import { setLocalSignIn } from './driver.ts';

const ROUNDS = 1500;

async function time(read: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  for (let round = 0; round < ROUNDS; round += 1) await read();
  return (performance.now() - start) / ROUNDS;
}

const median = (values: number[]): number => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const server = await startTestServer();
  setLocalSignIn(() => server);
  const database = await server.newDatabase();
  const pool = new SqlServerPool(`mssql://localhost/${database}?server=127.0.0.1,${server.port}`);
  const driver = await new sql.ConnectionPool({
    ...server.config(database),
    validateConnection: 'socket',
  }).connect();
  try {
    await pool.query('CREATE TABLE IF NOT EXISTS warehouses (id BIGSERIAL PRIMARY KEY, name TEXT NOT NULL)');
    await pool.query('INSERT INTO warehouses (name) VALUES ($1)', ['main']);
    const bare = () =>
      driver.request().input('id', sql.Int, 1).query('SELECT id, name FROM warehouses WHERE id = @id');
    const ours = () => pool.query('SELECT id, name FROM warehouses WHERE id = $1', [1]);
    await time(bare);
    await time(ours);
    const ratios: number[] = [];
    const times: number[] = [];
    for (let run = 0; run < 5; run += 1) {
      const floor = await time(bare);
      times.push(await time(ours));
      ratios.push(times[run]! / floor);
    }
    row(
      'keyed read through the pool',
      `${median(times).toFixed(2)} ms, ${median(ratios).toFixed(2)} × the bare driver`,
      '1.5 ×',
    );
  } finally {
    await pool.end();
    await driver.close();
    await server.stop();
  }
}
