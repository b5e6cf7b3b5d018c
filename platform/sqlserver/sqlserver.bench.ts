/** What the local server costs, as ratios to the same driver and wire over bare SQLite. */
import { spawn, type ChildProcess } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import sql from 'mssql';

const programs = join(dirname(fileURLToPath(import.meta.url)), '../../build');
const runs = 5;

async function median(work: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) times.push(await work());
  return times.sort((a, b) => a - b)[Math.floor(runs / 2)]!;
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

const shown = (milliseconds: number): string =>
  milliseconds < 10 ? `${milliseconds.toFixed(2)} ms` : `${Math.round(milliseconds)} ms`;

function startProcess(
  program: string,
  folder: string,
  ...more: string[]
): Promise<{ child: ChildProcess; port: number }> {
  const child = spawn(process.execPath, [join(programs, program), ...more], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: { ...process.env, MSSQL_TCP_PORT: '0', MSSQL_DATA_DIR: folder },
  });
  return new Promise((resolve, reject) => {
    child.once('exit', () => reject(new Error(`${program} ended.`)));
    child.stdout!.once('data', (chunk) => resolve({ child, port: Number(/:(\d+)/.exec(String(chunk))![1]) }));
  });
}

const columns = [
  'a INT',
  'b INT',
  'c BIGINT',
  'd NUMERIC',
  'e NUMERIC',
  'f DATE',
  'g TEXT',
  'h TEXT',
  'i TEXT',
];
const values = "5, 6, 7, 12500, 990000, '2026-01-02', 'نقدي', 'Cash', 'JV-2026-000123'";

interface Side {
  pool: sql.ConnectionPool;
  create: string;
  fill: string[];
}

/** In turns, so that a busy machine slows both alike. */
async function compare(
  sides: Side[],
  work: (side: Side, index: number) => Promise<number>,
): Promise<number[]> {
  const times: number[][] = sides.map(() => []);
  for (let run = -1; run < runs; run++) {
    for (const [index, side] of sides.entries()) {
      const time = await work(side, index);
      if (run >= 0) times[index]!.push(time);
    }
  }
  return times.map((list) => list.sort((x, y) => x - y)[Math.floor(runs / 2)]!);
}

/** A report of all movements, and a third of them row by row. */
const longReads = `
  SELECT material, SUM(amount * 2), MAX(text) FROM movements GROUP BY material ORDER BY 2 DESC
  GO
  SELECT TOP (100000) * FROM movements`;

async function readKeyed({ pool }: Side, times = 400): Promise<number> {
  const total = await timed(async () => {
    for (let i = 1; i <= times; i++) {
      await pool.request().input('id', sql.Int, i).query('SELECT * FROM facts WHERE id = @id');
    }
  });
  return total / times;
}

const readAll = ({ pool }: Side): Promise<number> => timed(() => pool.request().query('SELECT * FROM facts'));

async function insertSingly({ pool }: Side, table: string): Promise<number> {
  const transaction = new sql.Transaction(pool);
  await transaction.begin();
  const time = await timed(async () => {
    for (let i = 0; i < 1000; i++) {
      const request = new sql.Request(transaction).input('n', sql.Int, i);
      await request.query(`INSERT INTO ${table} (a, b) VALUES (@n, 1)`);
    }
  });
  await transaction.rollback();
  return time;
}

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'sql-bench-'));
  const children: ChildProcess[] = [];
  const start = async (program: string, ...more: string[]) => {
    const started = await startProcess(program, folder, ...more);
    children.push(started.child);
    return started;
  };
  const pools: sql.ConnectionPool[] = [];
  const open = async (port: number, user: string, password: string, database: string) => {
    const pool = await new sql.ConnectionPool({
      server: '127.0.0.1',
      port,
      user,
      password,
      database,
      options: { encrypt: false, trustServerCertificate: true },
      validateConnection: 'socket',
      requestTimeout: 60_000,
      pool: { max: 1 },
    }).connect();
    pools.push(pool);
    return pool;
  };

  try {
    const ready = await median(async () => {
      let port = 0;
      const time = await timed(async () => ({ port } = await start('sqlserver.js')));
      const child = children.pop()!;
      child.removeAllListeners('exit');
      child.kill();
      await new Promise((resolve) => child.once('exit', resolve));
      return port && time;
    });
    row('Local server: start to ready line', shown(ready), '400 ms');

    const floorServer = await start('floor.worker.js', join(folder, 'floor.sqlite'));
    const floor: Side = {
      pool: await open(floorServer.port, 'floor', 'floor', 'floor'),
      create: `create table facts (id integer primary key, ${columns.join(', ')})`,
      fill: [
        `with recursive n (id) as (select 1 union all select id + 1 from n where id < 10000)
         insert into facts select id, ${values} from n`,
        'create table plain (id integer primary key, a int, b int)',
      ],
    };
    const { port } = await start('sqlserver.js');
    const key = readFileSync(join(folder, 'local.key'), 'utf8');
    const master = await open(port, 'local', key, 'master');
    await master.request().batch('CREATE DATABASE bench');
    const texts = (name: string) =>
      name.replace('TEXT', 'NVARCHAR(255)').replace('NUMERIC', 'NUMERIC(18, 4)');
    const real: Side = {
      pool: await open(port, 'local', key, 'bench'),
      create: `CREATE TABLE facts (id INT NOT NULL PRIMARY KEY, ${columns.map(texts).join(', ')})`,
      fill: [
        `INSERT INTO facts SELECT TOP (10000) ROW_NUMBER() OVER (ORDER BY a.object_id), ${values.replace(/'(?=[نCJ])/g, "N'")}
         FROM sys.columns a, sys.columns b, sys.columns c, sys.columns d, sys.columns e`,
        'CREATE TABLE plain (id INT IDENTITY(1,1) PRIMARY KEY, a INT, b INT)',
        `CREATE TABLE parents (id INT NOT NULL PRIMARY KEY); INSERT INTO parents VALUES (1);
         CREATE TABLE counters (name NVARCHAR(50) NOT NULL PRIMARY KEY, version BIGINT NOT NULL);
         INSERT INTO counters VALUES (N'full', 0);
         CREATE TABLE [full] (id INT IDENTITY(1,1) PRIMARY KEY, a INT NOT NULL UNIQUE, b INT NOT NULL REFERENCES parents (id))`,
        `CREATE TRIGGER full_counter ON [full] AFTER INSERT, UPDATE, DELETE AS
         BEGIN SET NOCOUNT ON; UPDATE counters SET version = version + 1 WHERE name = N'full' END`,
      ],
    };
    for (const { pool, create, fill } of [floor, real]) {
      for (const text of [create, ...fill]) await pool.request().batch(text);
    }

    const ratio = async (name: string, aim: string, work: (side: Side, index: number) => Promise<number>) => {
      const [least, measured] = await compare([floor, real], work);
      row(
        `Local server: ${name}`,
        `${shown(measured!)} = ${(measured! / least!).toFixed(2)} × bare driver`,
        aim,
      );
    };
    await ratio('one keyed SELECT', '1.5 ×', (side) => readKeyed(side));
    await ratio('10,000 rows of 10 columns', '1.5 ×', readAll);
    await ratio('1,000 single inserts', '1.5 ×', (side) => insertSingly(side, 'plain'));
    await ratio('the same with keys and a trigger', '2 ×', (side, index) =>
      insertSingly(side, index === 0 ? 'plain' : '[full]'),
    );

    const schema = await median(async () => {
      const transaction = new sql.Transaction(real.pool);
      await transaction.begin();
      const time = await timed(async () => {
        for (let n = 0; n < 200; n++) {
          const fields = Array.from({ length: 25 }, (_, i) => `field_${i} NVARCHAR(255) NULL`).join(', ');
          await new sql.Request(transaction).batch(
            `CREATE TABLE t${n} (id BIGINT IDENTITY(1,1) PRIMARY KEY, ${fields}); CREATE INDEX t${n}_index ON t${n} (field_1)`,
          );
          await new sql.Request(transaction).batch(
            `CREATE TRIGGER t${n}_trigger ON t${n} AFTER INSERT AS UPDATE counters SET version = version + 1`,
          );
        }
      });
      await transaction.rollback();
      return time;
    });
    row('Local server: 200 tables with triggers', shown(schema), '500 ms');

    await real.pool.request().batch(
      `CREATE TABLE movements (id INT IDENTITY(1,1) PRIMARY KEY, material INT, day DATE, amount NUMERIC(18, 4), text NVARCHAR(255));
       INSERT INTO movements SELECT a.id % 5000, a.f, a.d, a.i FROM facts a JOIN facts b ON b.id <= 30`,
    );
    const others = spawn(
      process.execPath,
      [join(programs, 'sqlcmd.js'), '-S', `127.0.0.1,${port}`, '-U', 'local', '-d', 'bench', '-Q', longReads],
      { stdio: 'ignore', env: { ...process.env, SQLCMDPASSWORD: key } },
    );
    children.push(others);
    let longest = 0;
    while (others.exitCode === null) {
      longest = Math.max(longest, await readKeyed(real, 1));
      await new Promise((resolve) => setTimeout(resolve, 2));
    }
    row('Local server: a one-row read, whatever others read', `${shown(longest)} at most`, '200 ms');

    await real.pool.request().batch(
      `CREATE TABLE filler (id INT NOT NULL PRIMARY KEY, text NVARCHAR(4000));
       INSERT INTO filler SELECT id, REPLICATE(N'x', 400) FROM facts`,
    );
    const backup = join(folder, 'bench.bak');
    await master.request().batch(`BACKUP DATABASE bench TO DISK = N'${backup}' WITH COPY_ONLY, INIT`);
    let copies = 0;
    const restored = await median(() =>
      timed(async () => {
        const name = `copy${++copies}`;
        await master
          .request()
          .batch(
            `RESTORE DATABASE ${name} FROM DISK = N'${backup}' WITH MOVE N'bench' TO N'${join(folder, `${name}.mdf`)}', RECOVERY`,
          );
        await (await open(port, 'local', key, name)).request().query('SELECT COUNT(*) FROM facts');
      }),
    );
    row('Local server: restore 5 MB and sign in', shown(restored), '100 ms');
  } finally {
    for (const pool of pools) await pool.close();
    for (const child of children) child.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true });
  }
}
