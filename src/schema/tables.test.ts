import { expect, test } from 'vitest';
import { companyTables } from './complete.ts';
import type { ColumnType, Table } from './engine/form.ts';
import { CONNECTOR_WATCHED_TABLES } from './migrations/change-counters.ts';
import { SQLSERVER_EXPECTED_SCHEMA } from './structure-audit.ts';

const fixedSizes: Record<string, number> = {
  BIT: 1,
  SMALLINT: 2,
  DATE: 3,
  INT: 4,
  BIGINT: 8,
  DATETIMEOFFSET: 10,
  NUMERIC: 17,
};

const bytesOf = ({ name, sizes }: ColumnType): number =>
  name === 'NVARCHAR' ? 2 * (sizes[0] ?? 0) : (fixedSizes[name] ?? NaN);

function keysOf(table: Table): { name: string; columns: readonly string[]; limit: number }[] {
  const { primaryKey } = table;
  const single = Object.entries(table.columns).filter(([, { facts }]) => facts.primaryKey ?? facts.unique);
  return [
    ...(primaryKey
      ? [{ name: 'primary key', columns: primaryKey.columns, limit: primaryKey.nonclustered ? 1700 : 900 }]
      : []),
    ...single.map(([name, { facts }]) => ({ name, columns: [name], limit: facts.primaryKey ? 900 : 1700 })),
    ...Object.entries(table.unique).map(([name, columns]) => ({ name, columns, limit: 1700 })),
    ...Object.entries(table.indexes).map(([name, { columns }]) => ({ name, columns, limit: 1700 })),
  ];
}

test('no value is too long for a key: the server would refuse the row, not the table', () => {
  const tooLong = companyTables.flatMap((table) =>
    keysOf(table)
      .map(({ name, columns, limit }) => {
        const types = columns.map((column) => table.columns[column.replace(/ DESC$/, '')]!.facts.type);
        return {
          key: `${table.name}.${name}`,
          bytes: types.reduce((sum, type) => sum + bytesOf(type), 0),
          limit,
        };
      })
      .filter(({ bytes, limit }) => !(bytes <= limit)),
  );
  expect(tooLong).toEqual([]);
});

test('every table that somebody counts on is written down', () => {
  const names = new Set(companyTables.map(({ name }) => name));
  const byDataLayer = ['morvane_sync_mutations', 'morvane_change_log'];
  const wanted = [...CONNECTOR_WATCHED_TABLES, ...Object.keys(SQLSERVER_EXPECTED_SCHEMA)];
  expect(wanted.filter((name) => !names.has(name))).toEqual(byDataLayer);
});
