/** From the words of CREATE TABLE and ALTER TABLE to the records of the catalogue. Nothing is stored here. */
import {
  columnById,
  findColumn,
  quote,
  sameName,
  type ColumnInfo,
  type IndexInfo,
  type TableInfo,
} from '../../check/catalogue.ts';
import { checkCondition } from '../../check/condition.ts';
import { convertTo } from '../../check/conversion.ts';
import { checkExpression } from '../../check/expression.ts';
import { refuseOwnName } from '../../check/names.ts';
import { newScope } from '../../check/query.ts';
import type { Scope } from '../../check/scope.ts';
import type { CompileContext } from '../../context.ts';
import type { ColumnDefinition, TableConstraint } from '../../tree/nodes.ts';
import { someNode } from '../../tree/walk.ts';
import { SqlError } from '../../types.ts';
import { checkInfo, defaultInfo, indexInfo } from '../storage/records.ts';
import { refuseSubqueries } from './allowed.ts';
import { foreignKey } from './foreign-keys.ts';
import { refusal } from './refusal.ts';

/** Where new objects get their numbers and learn which names are free. */
export interface Names {
  /**
   * Called once for each constraint, after its written name has been accepted; the number also
   * ends up in generated names.
   */
  newId(): number;
  /**
   * Answers for names outside the table being described. Names within it are compared by
   * nameTaken, because they may not be stored yet.
   */
  isTaken(name: string): boolean;
}

/**
 * Constraints written at a column stay inside its definition; `constraints` holds those written on
 * their own. describeParts joins the two lists.
 */
export interface TableParts {
  columns: ColumnDefinition[];
  constraints: TableConstraint[];
}

/**
 * What must be settled about a table before its columns are read.
 */
type TableHead = Pick<TableInfo, 'id' | 'database' | 'schema' | 'name' | 'storedAs'>;

/** Keys come first, since foreign keys to the table itself look for them. */
const constraintOrder = { 'primary-key': 0, unique: 1, default: 2, check: 3, 'foreign-key': 4 };

/**
 * Starts from an empty table and passes it through withColumn and withConstraint, each of which
 * returns a new record. Any error therefore leaves nothing half done.
 */
export function describeParts(
  head: TableHead,
  parts: TableParts,
  names: Names,
  context: CompileContext,
): TableInfo {
  let table: TableInfo = {
    kind: 'table',
    ...head,
    columns: [],
    indexes: [],
    checks: [],
    foreignKeys: [],
    triggers: [],
  };
  // All columns exist before the first key, check or foreign key is added, so a constraint may
  // name a column written after it. Defaults written at a column are already added in this step.
  for (const definition of parts.columns) table = withColumn(table, definition, names, context);
  const constraints = [...parts.columns.flatMap((column) => column.constraints), ...parts.constraints];
  for (const constraint of constraints) {
    if (constraint.kind !== 'primary-key') continue;
    // Only a written NULL is refused. A key column with nothing said about NULL is made NOT NULL
    // later by withKey.
    const isNullable = (name: string) =>
      parts.columns.some((column) => column.nullable === true && sameName(column.name, name));
    if (constraint.columns.some((column) => isNullable(column.name))) {
      throw refusal(
        8111,
        `Cannot define PRIMARY KEY constraint on nullable column in table '${table.name}'.`,
      );
    }
  }
  // The sort is stable, so constraints of one kind keep their written order: check, foreign key,
  // primary key becomes primary key, check, foreign key. The array is a fresh one, so the
  // statement's own lists keep their order.
  constraints.sort((a, b) => constraintOrder[a.kind] - constraintOrder[b.kind]);
  const creating = { ofNewTable: true };
  for (const constraint of constraints) table = withConstraint(table, constraint, names, context, creating);
  return table;
}

/** A check written at a column is about that column alone; wider ones stand behind the columns. */
function refuseWiderChecks(table: TableInfo, { name, constraints }: ColumnDefinition): void {
  // Only the last part of the path is compared, so a column written with its table's name in front
  // still counts as the column itself.
  const namesAnother = (node: { kind?: string }) =>
    node.kind === 'column' && !sameName((node as { path: string[] }).path.at(-1)!, name);
  for (const constraint of constraints) {
    if (constraint.kind !== 'check' || !someNode(constraint.condition, namesAnother)) continue;
    throw refusal(
      8141,
      `Column CHECK constraint for column '${name}' references another column, table '${table.name}'.`,
    );
  }
}

export function columnTwice(column: string, table: string): SqlError {
  return new SqlError(
    2705,
    `Column names in each table must be unique. Column name '${column}' in table '${table}' is specified more than once.`,
  );
}

/** The table with one more column; its constraints come after it. */
export function withColumn(
  table: TableInfo,
  definition: ColumnDefinition,
  names: Names,
  context: CompileContext,
): TableInfo {
  // Adds the column and its default only. Keys, checks and foreign keys written at the column are
  // left to the caller, who adds them through withConstraint.
  const { name, type, identity } = definition;
  refuseOwnName(name);
  if (findColumn(table, name)) throw columnTwice(name, table.name);
  if (type.name === 'varchar') {
    throw new SqlError(
      102,
      `Incorrect syntax near '${name}': VARCHAR loses every letter outside its code page; write NVARCHAR.`,
      15,
    );
  }
  if (identity) refuseIdentity(table, definition);
  refuseWiderChecks(table, definition);
  // Sees only a primary key written at this column; one written on its own is handled by withKey.
  const isKey = definition.constraints.some((constraint) => constraint.kind === 'primary-key');
  // The id is one above the highest in the table, not the count: columns 1, 2 and 4 are followed
  // by 5, and an empty table starts at 1. Without a word on NULL, the column is nullable unless it
  // is a key or an identity.
  const column: ColumnInfo = {
    id: Math.max(0, ...table.columns.map((each) => each.id)) + 1,
    name,
    type,
    nullable: definition.nullable ?? !(isKey || identity),
    identity: identity && { seed: BigInt(identity.seed), increment: BigInt(identity.increment) },
    default: null,
  };
  // The default is added to the wider table, since withConstraint looks the column up by name and
  // would not find it in the old one.
  const wider = { ...table, columns: [...table.columns, column] };
  if (!definition.default) return wider;
  const constraint = {
    ...definition.default,
    kind: 'default' as const,
    at: definition.at,
    column: name,
    withValues: false,
  };
  return withConstraint(wider, constraint, names, context);
}

function refuseIdentity(table: TableInfo, definition: ColumnDefinition): void {
  const { name, type } = definition;
  if (table.columns.some((column) => column.identity)) {
    throw new SqlError(
      2744,
      `Multiple identity columns specified for table '${table.name}'. Only one identity column per table is allowed.`,
    );
  }
  const whole =
    ['smallint', 'int', 'bigint'].includes(type.name) || (type.name === 'numeric' && type.scale === 0);
  // Only a written NULL is refused here; with nothing written, withColumn makes an identity column
  // NOT NULL.
  if (!whole || definition.nullable) {
    throw new SqlError(
      2749,
      `Identity column '${name}' must be of data type int, bigint, smallint, tinyint, or decimal or numeric with a scale of 0, unencrypted, and constrained to be nonnullable.`,
    );
  }
  if (definition.default) {
    throw new SqlError(
      1754,
      `Defaults cannot be created on columns with an IDENTITY attribute. Table '${table.name}', column '${name}'.`,
    );
  }
}

/** The table with one more constraint. Errors that a real server reports in pairs come as the second with the first. */
export function withConstraint(
  table: TableInfo,
  constraint: TableConstraint,
  names: Names,
  context: CompileContext,
  { ofNewTable = false } = {},
): TableInfo {
  // A clash of names is found before a number is drawn, so this refusal uses up no id.
  if (constraint.name !== null && nameTaken(table, constraint.name, names)) {
    throw refusal(2714, `There is already an object named '${constraint.name}' in the database.`);
  }
  const id = names.newId();
  // Eight hexadecimal digits at least: id 1000 is 3E8 and becomes 000003E8.
  const hex = id.toString(16).toUpperCase().padStart(8, '0');
  // A generated name looks like `DF__orders__state__000003E8`. If it is too long, its last 128
  // characters are kept, so the part from the id, which tells such names apart, survives. A
  // written name is taken as it is.
  const named = (kind: string, column = '') =>
    constraint.name ?? `${kind}__${table.name}__${column ? `${column}__` : ''}${hex}`.slice(-128);

  switch (constraint.kind) {
    case 'primary-key':
    case 'unique': {
      const name = named(constraint.kind === 'unique' ? 'UQ' : 'PK');
      return withKey(table, constraint, { id, name, ofNewTable });
    }
    case 'check': {
      refuseSubqueries(constraint.condition);
      // Called for its errors alone: the condition must make sense against this table's columns.
      // What is stored is the text.
      checkCondition(constraint.condition, columnScope(table, context));
      const check = checkInfo(id, named('CK'), normalText(constraint.text), false);
      return { ...table, checks: [...table.checks, check] };
    }
    case 'default': {
      const column = requireColumn(table, constraint.column);
      if (column.default) {
        throw refusal(1781, 'Column already has a DEFAULT bound to it.');
      }
      // The value is checked in a scope with no table in it, so a default can't read a column, and
      // it must convert to the column's type. The results are dropped, since only the text is
      // kept.
      refuseSubqueries(constraint.value);
      convertTo(checkExpression(constraint.value, newScope(context)), column.type);
      const value = defaultInfo(id, named('DF', column.name), defaultText(constraint));
      return replaceColumn(table, { ...column, default: value });
    }
    case 'foreign-key': {
      // A generated name carries the first referencing column only, even if the key has several.
      const name = named('FK', constraint.columns[0]);
      return {
        ...table,
        foreignKeys: [...table.foreignKeys, foreignKey(table, constraint, { id, name }, context)],
      };
    }
  }
}

/**
 * Constraints share one set of names with the table itself and other objects. An index without a
 * constraint id is left out, so its name doesn't block a constraint.
 */
function nameTaken(table: TableInfo, name: string, names: Names): boolean {
  return (
    names.isTaken(name) ||
    sameName(table.name, name) ||
    [...table.checks, ...table.foreignKeys, ...table.indexes.filter((index) => index.constraintId)].some(
      (each) => sameName(each.name, name),
    ) ||
    table.columns.some((column) => column.default && sameName(column.default.name, name))
  );
}

function requireColumn(table: TableInfo, name: string): ColumnInfo {
  const column = findColumn(table, name);
  if (!column) {
    throw refusal(1911, `Column name '${name}' does not exist in the target table or view.`);
  }
  return column;
}

/**
 * Matches by id, so the column keeps its place, and the new record may differ from the old one in
 * anything else.
 */
export function replaceColumn(table: TableInfo, column: ColumnInfo): TableInfo {
  return { ...table, columns: table.columns.map((each) => (each.id === column.id ? column : each)) };
}

function withKey(
  table: TableInfo,
  constraint: Extract<TableConstraint, { kind: 'primary-key' | 'unique' }>,
  { id, name, ofNewTable }: { id: number; name: string; ofNewTable: boolean },
): TableInfo {
  // A second primary key gets another error number depending on whether the table is being created
  // or altered.
  const isPrimary = constraint.kind === 'primary-key';
  if (isPrimary && table.indexes.some((index) => index.kind === 'primary-key')) {
    throw ofNewTable
      ? new SqlError(8110, `Cannot add multiple PRIMARY KEY constraints to table '${table.name}'.`)
      : refusal(1779, `Table '${table.name}' already has a primary key defined on it.`);
  }
  // Collects the columns that the key turns to NOT NULL, so that the index is added to a table
  // that already shows them so.
  let wider = table;
  const columns = constraint.columns.map((item) => {
    const column = requireColumn(wider, item.name);
    // In a new table a nullable key column simply becomes NOT NULL, as describeParts has already
    // refused a written NULL. In an existing table it is an error, because rows may hold NULL.
    if (isPrimary && column.nullable) {
      if (!ofNewTable) {
        throw refusal(
          8111,
          `Cannot define PRIMARY KEY constraint on nullable column in table '${table.name}'.`,
        );
      }
      wider = replaceColumn(wider, { ...column, nullable: false });
    }
    return { column: column.id, descending: item.descending };
  });
  // Left unsaid, a primary key is clustered unless another index already is, and a unique
  // constraint is not.
  const clustered = constraint.clustered ?? (isPrimary && !table.indexes.some((index) => index.clustered));
  const only = columns.length === 1 ? columnById(wider, columns[0]!.column) : null;
  // The key doubles as SQLite's row address only if it is a primary key of one SMALLINT, INT or
  // BIGINT column made along with its table. A key added later gets `false`, and dropping one that
  // has it makes freeAddress rewrite the table.
  return withIndex(wider, {
    name,
    kind: constraint.kind,
    constraintId: id,
    unique: true,
    clustered,
    rowAddress:
      isPrimary && ofNewTable && only !== null && ['smallint', 'int', 'bigint'].includes(only.type.name),
    columns,
    include: [],
    filterText: null,
  });
}

/**
 * Shared by constraints and plain indexes; a constraint id other than 0 decides how a column of
 * MAX length is reported. Only key columns are tested for that length, not included ones.
 */
export function withIndex(table: TableInfo, index: Omit<IndexInfo, 'id' | 'filter'>): TableInfo {
  if (index.clustered && table.indexes.some((each) => each.clustered)) {
    throw new SqlError(
      1902,
      `Cannot create more than one clustered index on table '${table.name}'. Drop the existing clustered index before creating another.`,
    );
  }
  for (const { column } of index.columns) {
    const { name, type } = columnById(table, column);
    if ('length' in type && type.length === 'max') {
      const message = `Column '${name}' in table '${table.name}' is of a type that is invalid for use as a key column in an index.`;
      throw index.constraintId ? refusal(1919, message) : new SqlError(1919, message);
    }
  }
  // Number 1 is kept for the clustered index. Others take the highest number plus one, starting at
  // 2 even when there is no clustered index.
  const id = index.clustered ? 1 : Math.max(1, ...table.indexes.map((each) => each.id)) + 1;
  return { ...table, indexes: [...table.indexes, indexInfo({ ...index, id })] };
}

/** A scope in which the table's columns stand without a prefix, or as `sqlOf` writes them. */
export function columnScope(
  table: TableInfo,
  context: CompileContext,
  sqlOf: (column: ColumnInfo) => string = (column) => quote(column.name),
): Scope {
  const columns = table.columns.map((column) => ({
    name: column.name,
    type: column.type,
    nullable: column.nullable,
    sql: sqlOf(column),
  }));
  // The scope holds this one table, so an expression checked in it can't name columns of another.
  const scope = newScope(context);
  scope.tables.push({ name: table.name, qualifiers: [table.schema, table.database], row: null, columns });
  return scope;
}

/** A default as the catalogue shows it: `((0))`, `(N'open')`, `(sysutcdatetime())`. */
function defaultText(constraint: Extract<TableConstraint, { kind: 'default' }>): string {
  // A number gets a second pair of parentheses, so `0` and `(0)` both become `((0))`. For a call,
  // only the function's name is put in lower case; its arguments stay as written.
  const text = normalText(constraint.text);
  const { kind } = constraint.value;
  if (kind === 'number' || kind === 'sign') return `(${text})`;
  return kind === 'call' ? text.replace(/^\((\w+)\(/, (start) => start.toLowerCase()) : text;
}

/**
 * Strips every pair around the whole text and puts back exactly one: `((a > 0))` becomes `(a >
 * 0)`. In `(a) or (b)` the first parenthesis closes early, so nothing is stripped and the result
 * is `((a) or (b))`.
 */
export function normalText(text: string): string {
  let inner = text.trim();
  while (inner.startsWith('(') && closesAtEnd(inner)) inner = inner.slice(1, -1).trim();
  return `(${inner})`;
}

/** Whether the first parenthesis is closed by the last character; texts in quotes don't count. */
function closesAtEnd(text: string): boolean {
  let depth = 0;
  let quoted: string | null = null;
  for (let at = 0; at < text.length; at += 1) {
    const mark = text[at]!;
    // Inside quotes or brackets only the closing mark counts, so a parenthesis in N')' doesn't
    // change the depth. A doubled quote closes the text and opens it again at once, which comes to
    // the same.
    if (quoted) {
      if (mark === quoted) quoted = null;
    } else if (mark === "'" || mark === '"') quoted = mark;
    else if (mark === '[') quoted = ']';
    else if (mark === '(') depth += 1;
    else if (mark === ')' && (depth -= 1) === 0) return at === text.length - 1;
  }
  return false;
}
