/** Puts rows into any table of a company file: what a row needs beside the given cells is read from the schema. */
import type { SqlRow } from '../../data/server/client.ts';
import { companyTables } from '../../schema/complete.ts';
import type { Column } from '../../schema/engine/form.ts';

export type Cells = Record<string, unknown>;

interface AskedCompany {
  query(statement: string, values?: unknown[]): Promise<SqlRow[]>;
}

export function rowWriter(company: AskedCompany) {
  let count = 0;
  const owners = new Map<string, Promise<number>>();

  async function needed({ facts }: Column): Promise<unknown> {
    if (typeof facts.references === 'object') {
      const { name } = facts.references;
      if (!owners.has(name)) owners.set(name, insert(name, {}));
      return owners.get(name);
    }
    if (facts.type.name === 'DATE') return '2026-01-01';
    return facts.type.name === 'NVARCHAR' ? `T${(count += 1)}` : (count += 1);
  }

  /** Answers the row's key, where it has one. */
  async function insert(table: string, given: Cells): Promise<number> {
    const { columns } = companyTables.find(({ name }) => name === table)!;
    const cells = { ...given };
    for (const [name, column] of Object.entries(columns)) {
      const { required, identity, default: byItself } = column.facts;
      if (required && !identity && byItself === undefined && !(name in cells)) {
        cells[name] = await needed(column);
      }
    }
    const names = Object.keys(cells);
    const places = names.map((_name, index) => `$${index + 1}`);
    await company.query(
      `INSERT INTO ${table} (${names.join(', ')}) VALUES (${places.join(', ')})`,
      Object.values(cells),
    );
    const key = Object.keys(columns).find((name) => columns[name]?.facts.primaryKey);
    return key ? Number((await company.query(`SELECT MAX(${key}) AS id FROM ${table}`))[0]?.id) : 0;
  }

  return insert;
}
