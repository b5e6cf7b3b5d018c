/** What the tables of a database look like now, read in one request. */
import type { SqlServerClient } from '../../data/server/client.ts';
import type { ColumnType } from './form.ts';

export interface StoredColumn {
  type: ColumnType;
  required: boolean;
  /** The name of its default; null without one. */
  defaultName: string | null;
}

export interface StoredTable {
  columns: Map<string, StoredColumn>;
  /** Indexes, with those behind keys; true: the rows are kept in its order. */
  indexes: Map<string, boolean>;
  primaryKey: string | null;
  checks: Set<string>;
  /** Names of the UNIQUE constraints by their columns, joined by commas: in older files the server chose the names. */
  unique: Map<string, string>;
}

export type Catalogue = Map<string, StoredTable>;

const columnsStatement = `SELECT t.name AS table_name, c.name, y.name AS type_name, c.max_length, c.precision, c.scale,
  c.is_nullable, d.name AS default_name
FROM sys.tables AS t
  INNER JOIN sys.columns AS c ON c.object_id = t.object_id
  INNER JOIN sys.types AS y ON y.user_type_id = c.user_type_id
  LEFT JOIN sys.default_constraints AS d ON d.object_id = c.default_object_id;`;

const indexesStatement = `SELECT t.name AS table_name, i.name, i.type, i.is_primary_key
FROM sys.tables AS t INNER JOIN sys.indexes AS i ON i.object_id = t.object_id WHERE i.index_id > 0;`;

const uniqueStatement = `SELECT t.name AS table_name, i.name, c.name AS column_name
FROM sys.tables AS t
  INNER JOIN sys.indexes AS i ON i.object_id = t.object_id
  INNER JOIN sys.index_columns AS p ON p.object_id = i.object_id AND p.index_id = i.index_id
  INNER JOIN sys.columns AS c ON c.object_id = p.object_id AND c.column_id = p.column_id
WHERE i.is_unique_constraint = 1 ORDER BY t.name, i.name, p.key_ordinal;`;

const checksStatement = `SELECT t.name AS table_name, k.name
FROM sys.tables AS t INNER JOIN sys.check_constraints AS k ON k.parent_object_id = t.object_id;`;

interface ColumnRow {
  table_name: string;
  name: string;
  type_name: string;
  max_length: number;
  precision: number;
  scale: number;
  is_nullable: boolean;
  default_name: string | null;
}

export async function readCatalogue(client: Pick<SqlServerClient, 'query'>): Promise<Catalogue> {
  const statements = [columnsStatement, indexesStatement, checksStatement, uniqueStatement];
  const { recordsets } = await client.query(statements.join('\n'));
  const [columns = [], indexes = [], checks = [], keyColumns = []] = recordsets;
  const catalogue: Catalogue = new Map();
  for (const row of columns as unknown as ColumnRow[]) {
    let table = catalogue.get(row.table_name);
    if (!table) {
      table = {
        columns: new Map(),
        indexes: new Map(),
        primaryKey: null,
        checks: new Set(),
        unique: new Map(),
      };
      catalogue.set(row.table_name, table);
    }
    table.columns.set(row.name, {
      type: storedType(row),
      required: !row.is_nullable,
      defaultName: row.default_name,
    });
  }
  for (const row of indexes) {
    const table = catalogue.get(String(row.table_name));
    table?.indexes.set(String(row.name), row.type === 1);
    if (table && row.is_primary_key) table.primaryKey = String(row.name);
  }
  for (const row of checks) catalogue.get(String(row.table_name))?.checks.add(String(row.name));
  const keys = new Map<string, { table: string; columns: unknown[] }>();
  for (const row of keyColumns) {
    const key = keys.get(String(row.name)) ?? { table: String(row.table_name), columns: [] };
    key.columns.push(row.column_name);
    keys.set(String(row.name), key);
  }
  for (const [name, { table, columns }] of keys) catalogue.get(table)?.unique.set(columns.join(), name);
  return catalogue;
}

function storedType(row: ColumnRow): ColumnType {
  const name = row.type_name.toUpperCase();
  if (name === 'NUMERIC' || name === 'DECIMAL') return { name, sizes: [row.precision, row.scale] };
  if (name !== 'NVARCHAR') return { name, sizes: [] };
  return { name, sizes: [row.max_length === -1 ? Infinity : row.max_length / 2] };
}
