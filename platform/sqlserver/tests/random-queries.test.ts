import sql from 'mssql';
import { expect, test } from 'vitest';
import { sharedTestServer } from '../testing.ts';
import { evaluate, keyOf, readNumber, type Row, type Tables } from './evaluator.ts';
import { columnNames, columns, RandomQueries, tableNames } from './random-queries.ts';

const seed = 1;
const count = 250;

/** Numbers as text, since the driver would round them. */
function exactly(query: string, names: string[]): string {
  const items = names.map((name) => `CAST(${name} AS NVARCHAR(60)) AS ${name}`);
  return `SELECT ${items.join(', ')} FROM (${query}) AS q (${names.join(', ')})`;
}

function readValue(text: string): Row[string] {
  if (text === 'NULL') return null;
  return /^N?'/.test(text) ? text.replace(/^N?'|'$/g, '') : readNumber(text);
}

test('random queries give what a plain look at every row gives, with indexes and without', async () => {
  const server = await sharedTestServer();
  const random = new RandomQueries(seed);
  const tables: Tables = {};
  const schema: string[] = [];
  const indexes: string[] = [];
  for (const table of tableNames) {
    const rows = random.rows(9);
    tables[table] = rows
      .slice(1, -1)
      .split('), (')
      .map((row) =>
        Object.fromEntries(row.split(', ').map((text, at) => [columnNames[at]!, readValue(text)])),
      );
    const definitions = columnNames.map((name) => `${name} ${columns[name].type} NULL`);
    schema.push(`CREATE TABLE ${table} (${definitions.join(', ')}); INSERT INTO ${table} VALUES ${rows};`);
    indexes.push(...columnNames.map((name) => `CREATE INDEX by_${name} ON ${table} (${name});`));
  }
  const pools = await Promise.all(
    [schema, [...schema, ...indexes]].map(async (texts) => {
      const pool = await new sql.ConnectionPool(server.config(await server.newDatabase())).connect();
      for (const text of texts) await pool.request().batch(text);
      return pool;
    }),
  );

  for (let done = 0; done < count; done += 1) {
    const query = random.query();
    const expected = evaluate(query, tables);
    const names = (expected[0] ?? []).map((_, at) => `c${at}`);
    const wanted = expected.map((row) => row.map(keyOf).join(' | ')).sort();
    for (const pool of pools) {
      const { recordset } = await pool
        .request()
        .batch<Record<string, string | null>>(names.length > 0 ? exactly(query, names) : query);
      const found = recordset.map((row) =>
        names.map((name) => keyOf(isNumber(row[name]!) ? readNumber(row[name]!) : row[name]!)).join(' | '),
      );
      expect(found.sort(), query).toEqual(wanted);
    }
  }
  for (const pool of pools) await pool.close();
});

function isNumber(text: string | null): boolean {
  return text !== null && /^-?\d+(\.\d+)?$/.test(text);
}
