/**
 * The least that a server can do: this wire over prepared SQLite statements, without grammar, types or locks.
 * `npm run bench` compares the real one with it.
 */
import { createServer, type AddressInfo } from 'node:net';
import Sqlite from 'better-sqlite3';
import type { Session, SqlType, StoredValue } from '../types.ts';
import { serveConnection } from './connection.ts';

/**
 * Answers the protocol's connections from one SQLite file, whose path is the first argument. A
 * session looks up or prepares a statement for the text it gets, runs it, and hands columns, rows
 * and a count to the output in that order. The sessions share one database handle and one map of
 * statements, so a transaction belongs to the handle, while each session only keeps its own mark
 * of it. Port 0 lets the system choose a free port, which the last line prints.
 */
const sqlite = new Sqlite(process.argv[2]!);
sqlite.pragma('journal_mode = wal');
sqlite.pragma('synchronous = full');
// Integers come back as bigint, so 64-bit values keep digits that a number would lose above 2^53.
sqlite.defaultSafeIntegers(true);

/**
 * Keyed by a column's declared type in lower case; an expression has none and is sent as NVARCHAR.
 * NUMERIC values are expected as whole numbers of the last decimal: with scale 4, 123400 means
 * 12.34.
 */
const types: Record<string, SqlType> = {
  int: { name: 'int' },
  integer: { name: 'int' },
  bigint: { name: 'bigint' },
  numeric: { name: 'numeric', precision: 18, scale: 4 },
  date: { name: 'date' },
};
const statements = new Map<string, Sqlite.Statement>();

function prepare(text: string): Sqlite.Statement {
  let statement = statements.get(text);
  if (!statement) {
    statement = sqlite.prepare(text);
    // Rows then come as arrays in column order, as the row writer takes them. Only statements that
    // return rows accept this.
    if (statement.reader) statement.raw();
    statements.set(text, statement);
  }
  return statement;
}

let last = 50;

function newSession(): Session {
  let transaction = 0n;
  return {
    id: ++last,
    database: 'floor',
    get transaction() {
      return transaction;
    },
    async run(text, parameters, output) {
      // The settings that the driver sends after its login.
      if (text.startsWith('set ')) return;
      const given = Object.fromEntries((parameters ?? []).map(({ name, value }) => [name.slice(1), value]));
      const statement = prepare(text);
      if (!statement.reader) return output.done(statement.run(given).changes);
      const rows = statement.all(given) as StoredValue[][];
      output.columns(
        statement.columns().map(({ name, type }) => ({
          name,
          type: types[type?.toLowerCase() ?? ''] ?? { name: 'nvarchar', length: 255 },
          nullable: true,
        })),
      );
      for (const row of rows) output.row(row);
      output.done(rows.length);
    },
    async call() {
      return { returned: 0 };
    },
    async begin() {
      sqlite.exec('begin');
      transaction = 1n;
    },
    async commit() {
      sqlite.exec('commit');
      transaction = 0n;
    },
    async rollback() {
      sqlite.exec('rollback');
      transaction = 0n;
    },
    cancel() {},
    close() {},
  };
}

const listener = createServer((socket) => serveConnection(socket, async () => newSession()));
listener.listen(0, '127.0.0.1', () => {
  console.log(`SQL Server: 127.0.0.1:${(listener.address() as AddressInfo).port}`);
});
