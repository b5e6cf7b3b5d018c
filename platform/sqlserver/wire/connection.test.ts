/** What clients may do to the wire: give up, time out, lie, flood. Nobody else's session notices. */
import { connect, type Socket } from 'node:net';
import sql from 'mssql';
import { Connection, Request, TYPES } from 'tedious';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestServer, type TestServer } from '../testing.ts';

/**
 * Shared by all tests. Each must leave `notes` with its one row of id 1, as later ones read it
 * again.
 */
let server: TestServer;
let database: string;
let pool: sql.ConnectionPool;

beforeAll(async () => {
  server = await startTestServer();
  database = await server.newDatabase();
  pool = await new sql.ConnectionPool(server.config(database)).connect();
  await pool
    .request()
    .batch('CREATE TABLE notes (id INT NOT NULL, text NVARCHAR(50)); INSERT INTO notes VALUES (1, NULL)');
});
afterAll(async () => {
  // The clients leave before the server stops.
  await pool.close();
  await server.stop();
});

/**
 * A function, because the port and password exist only after `beforeAll`; the default is read at
 * each call.
 */
const config = (password = server.password) => ({
  server: '127.0.0.1',
  authentication: { type: 'default' as const, options: { userName: server.user, password } },
  options: {
    port: server.port,
    database,
    encrypt: false,
    trustServerCertificate: true,
    connectTimeout: 60_000,
  },
});

function signIn(settings = config()): Promise<Connection> {
  const connection = new Connection(settings);
  return new Promise((resolve, reject) => {
    connection.connect((error) => (error ? reject(error) : resolve(connection)));
  });
}

const raw = (): Promise<Socket> =>
  new Promise((resolve) => {
    const socket = connect(server.port, '127.0.0.1', () => resolve(socket));
    // The server cuts these sockets on purpose, and an 'error' event without a listener would end
    // the test run.
    socket.on('error', () => {});
  });
/**
 * Call it before the bytes that provoke the end are written, or the event may pass unheard.
 */
const closed = (socket: Socket) =>
  new Promise<boolean>((resolve) => socket.once('close', () => resolve(true)));
/**
 * Run over the pool, so it shows that other sessions are still served.
 */
const works = async () => expect((await pool.request().query('SELECT 1 AS n')).recordset).toEqual([{ n: 1 }]);

it('stops a waiting statement when its client runs out of time', async () => {
  const writer = new sql.Transaction(pool);
  await writer.begin();
  // The open transaction holds the changed row, so the readers below have to wait.
  await new sql.Request(writer).query('UPDATE notes SET id = 2');

  const hasty = await new sql.ConnectionPool({
    ...server.config(database),
    requestTimeout: 200,
    pool: { max: 1 },
  }).connect();
  const start = performance.now();
  await expect(hasty.request().query('SELECT * FROM notes')).rejects.toMatchObject({ code: 'ETIMEOUT' });
  // The writer still holds its lock here, so a quick end can only come from the client's own time
  // limit of 200 ms.
  expect(performance.now() - start).toBeLessThan(2000);
  expect(hasty.size, 'the connection goes on').toBe(1);

  const waiting = pool.request();
  const answer = waiting.query('SELECT * FROM notes');
  // The delay lets the query reach the server and start waiting before it is cancelled.
  setTimeout(() => waiting.cancel(), 20);
  await expect(answer).rejects.toMatchObject({ code: 'ECANCEL' });
  await writer.rollback();
  // The id is 1 again after the rollback, and the cancelled readers no longer stand in the way.
  expect((await pool.request().query('SELECT id FROM notes')).recordset).toEqual([{ id: 1 }]);
  await hasty.close();
});

it('does not run a request whose parameter failed half-way', async () => {
  const connection = await signIn();
  const failure = await new Promise<Error | null | undefined>((resolve) => {
    const request = new Request('INSERT INTO notes (id) VALUES (99)', resolve);
    request.addParameter('first', TYPES.Int, 1);
    // The type knows scales up to 7, so the driver fails on the second parameter, after accepting
    // the first.
    request.addParameter('second', TYPES.DateTime2, new Date(), { scale: 9 });
    connection.execSql(request);
  });
  expect(failure).toBeInstanceOf(Error);
  connection.close();
  // Asked over another connection: the row would be there if the server had run what it got.
  const { recordset } = await pool.request().query('SELECT COUNT(*) AS n FROM notes WHERE id = 99');
  expect(recordset).toEqual([{ n: 0 }]);
});

it('frees the locks of a connection that is cut', async () => {
  const connection = await signIn();
  await new Promise<void>((resolve) => connection.beginTransaction(() => resolve()));
  await new Promise<void>((resolve) => {
    connection.execSqlBatch(new Request('UPDATE notes SET id = 3', () => resolve()));
  });
  // Closed without commit or rollback. The next query gets id 1 only if the server undoes the
  // change and frees the row.
  connection.close();
  expect((await pool.request().query('SELECT id FROM notes')).recordset).toEqual([{ id: 1 }]);
});

it('refuses too many parameters and keeps every type apart', async () => {
  const request = pool.request();
  // The driver adds the statement and the declarations as two parameters of its own: 2099 + 2 =
  // 2101, one above the limit of 2100.
  for (let i = 0; i < 2099; i++) request.input(`p${i}`, i);
  await expect(request.query('SELECT 1')).rejects.toMatchObject({ number: 8003 });

  // The last moment of the year that a DATETIME can hold; rounding up would show as the year 2000.
  const day = new Date('1999-12-31T23:59:59.997Z');
  const unknown = pool.request().input('moment', sql.SmallDateTime, day);
  await expect(unknown.query('SELECT @moment')).rejects.toMatchObject({ number: 8009 });
  // The big number is 2^53 + 1, which a JavaScript number can't hold, so it travels as text. The
  // other values check sign, fraction, null, raw bytes and a letter outside ASCII.
  const { recordset } = await pool
    .request()
    .input('bit', true)
    .input('big', sql.BigInt, '-9007199254740993')
    .input('float', -0.1)
    .input('exact', sql.Decimal(38, 10), -12345.0625)
    .input('none', null)
    .input('bytes', Buffer.from([0, 255]))
    .input('moment', day)
    .input('offset', sql.DateTimeOffset(7), day)
    .input('letters', sql.VarChar(10), 'café')
    .query(`SELECT @bit AS [bit], @big AS big, @float AS [float], @exact AS exact, @none AS [none], @bytes AS bytes,
                   @moment AS moment, @offset AS [offset], @letters AS letters`);
  expect(recordset).toEqual([
    {
      bit: true,
      big: '-9007199254740993',
      float: -0.1,
      exact: -12345.0625,
      none: null,
      bytes: Buffer.from([0, 255]),
      moment: day,
      offset: day,
      letters: 'café',
    },
  ]);
});

it('drops whoever breaks the protocol, alone', async () => {
  const attempts: Buffer[] = [
    Buffer.from('GET / HTTP/1.1\r\nHost: x\r\n\r\n'),
    Buffer.from([0x10, 1, 0, 4, 0, 0, 1, 0]), // shorter than its head
    Buffer.from([0x10, 1, 0, 12, 0, 0, 1, 0, 1, 2, 3, 4]), // a login of four bytes
    Buffer.from([0x01, 1, 0, 10, 0, 0, 1, 0, 0, 0]), // a statement before the login
    Buffer.alloc(200_000, Buffer.from([0x10, 0, 0x80, 0, 0, 0, 1, 0])), // a login without end
    Buffer.alloc(200_000, Buffer.from([0x12, 0, 0, 8, 0, 0, 1, 0])), // of empty packets
    Buffer.alloc(200_000, Buffer.from([0x12, 1, 0, 8, 0, 0, 1, 0])), // greetings without a login
  ];
  // One socket per attempt, each awaited, so an attempt that the server tolerates makes the test
  // hang at its own bytes.
  for (const bytes of attempts) {
    const socket = await raw();
    const gone = closed(socket);
    // Unread data would hold back the end of the stream, and with it 'close'.
    socket.resume();
    socket.write(bytes);
    // Read as a packet head, "GET " announces 0x5420 = 21536 bytes. The client ends its side
    // instead of sending them.
    if (bytes[0] === 0x47) socket.end();
    expect(await gone).toBe(true);
  }
  const half = await raw();
  // Six bytes of a head of eight: the server has to keep waiting for this client while it serves
  // the pool.
  half.write(Buffer.from([0x12, 1, 0, 50, 0, 0]));
  await works();
  half.destroy();
});

it('serves clients that ask for encryption without it', async () => {
  const settings = config();
  // The check is that `signIn` resolves; a refused connection would reject.
  const connection = await signIn({ ...settings, options: { ...settings.options, encrypt: true } });
  connection.close();
});

it('refuses wrong passwords and serves a thousand connections', async () => {
  await expect(signIn(config('wrong'))).rejects.toThrow("Login failed for user 'local'.");
  // All are open at the same time when `works` runs, and it runs again after they close.
  const connections = await Promise.all(Array.from({ length: 1000 }, () => signIn()));
  await works();
  for (const connection of connections) connection.close();
  await works();
}, 60_000);
