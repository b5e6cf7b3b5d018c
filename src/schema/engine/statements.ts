/** The T-SQL that makes what the form describes. */
import { quoteSqlServerIdentifier as quote } from '../../data/dialect/text.ts';
import { now, typeText, type Column, type DefaultValue, type Index, type Table } from './form.ts';

export const tableName = (name: string): string => `dbo.${quote(name)}`;

/** Arabic letters survive only in a literal that says N. */
export const sqlLiteral = (value: unknown): string => `N'${String(value ?? '').replaceAll("'", "''")}'`;

/** Views, triggers and whatever names a column added just before run as a batch of their own. */
export const dynamicStatement = (statement: string): string => `EXEC(${sqlLiteral(statement)});`;

export function defaultText(value: DefaultValue): string {
  if (value === now) return 'SYSUTCDATETIME()';
  return typeof value === 'string' ? sqlLiteral(value) : String(Number(value));
}

const keyOf = (target: Table): string => {
  const key = Object.entries(target.columns).find(([, { facts }]) => facts.primaryKey)?.[0];
  if (!key) throw new Error(`${target.name} has no key of one column to refer to`);
  return key;
};

export function columnText(owner: Table, name: string, { facts }: Column): string {
  const target = facts.references === 'itself' ? owner : facts.references;
  return [
    quote(name),
    typeText(facts.type),
    facts.identity && 'IDENTITY(1,1)',
    facts.required ? 'NOT NULL' : 'NULL',
    facts.defaultName && `CONSTRAINT ${quote(facts.defaultName)}`,
    facts.default !== undefined && `DEFAULT ${defaultText(facts.default)}`,
    facts.primaryKey && 'PRIMARY KEY',
    facts.unique && 'UNIQUE',
    target &&
      `REFERENCES ${tableName(target.name)} (${quote(facts.references === 'itself' ? 'id' : keyOf(target))})`,
    facts.onDelete && `ON DELETE ${facts.onDelete}`,
  ]
    .filter(Boolean)
    .join(' ');
}

const columnList = (names: readonly string[]): string =>
  names.map((name) => quote(name.replace(/ DESC$/, '')) + (name.endsWith(' DESC') ? ' DESC' : '')).join(', ');

export const primaryKeyText = ({ columns, nonclustered }: NonNullable<Table['primaryKey']>): string =>
  `PRIMARY KEY ${nonclustered ? 'NONCLUSTERED ' : ''}(${columnList(columns)})`;

/** Constraints of the whole table, by name. */
export const namedConstraints = ({ unique, checks }: Table): [name: string, text: string][] => [
  ...Object.entries(unique).map(([name, columns]): [string, string] => [
    name,
    `UNIQUE (${columnList(columns)})`,
  ]),
  ...Object.entries(checks).map(([name, rule]): [string, string] => [name, `CHECK (${rule})`]),
];

export function createTableText(made: Table): string {
  const lines = [
    ...Object.entries(made.columns).map(([name, column]) => columnText(made, name, column)),
    ...(made.primaryKey ? [primaryKeyText(made.primaryKey)] : []),
    ...namedConstraints(made).map(([name, text]) => `CONSTRAINT ${quote(name)} ${text}`),
  ];
  return `CREATE TABLE ${tableName(made.name)} (\n  ${lines.join(',\n  ')}\n);`;
}

export function createIndexText(table: string, name: string, { columns, unique, where }: Index): string {
  const filter = where ? ` WHERE ${where}` : '';
  return `CREATE ${unique ? 'UNIQUE ' : ''}INDEX ${quote(name)} ON ${tableName(table)} (${columnList(columns)})${filter};`;
}

export const createTable = (made: Table): string =>
  `IF OBJECT_ID(${sqlLiteral(`dbo.${made.name}`)}, N'U') IS NULL\n${createTableText(made)}`;

export const addColumn = (owner: Table, name: string, column: Column): string => {
  const table = sqlLiteral(`dbo.${owner.name}`);
  return `IF OBJECT_ID(${table}, N'U') IS NOT NULL AND COL_LENGTH(${table}, ${sqlLiteral(name)}) IS NULL
  ALTER TABLE ${tableName(owner.name)} ADD ${columnText(owner, name, column)};`;
};

export const createIndex = (table: string, name: string, index: Index): string =>
  `IF NOT EXISTS (SELECT 1 FROM sys.indexes WHERE name = ${sqlLiteral(name)} AND object_id = OBJECT_ID(${sqlLiteral(`dbo.${table}`)}))
  ${createIndexText(table, name, index)}`;
