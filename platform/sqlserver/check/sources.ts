/** FROM: tables, views, WITH names, derived tables, VALUES, joins and APPLY as SQLite text and names in scope. */
import { catalogueTable, type CompileContext, type OpenDatabase } from '../context.ts';
import type { Expression, Select, Source } from '../tree/nodes.ts';
import { SqlError, type SqlType } from '../types.ts';
import { sameName, type ViewInfo } from './catalogue.ts';
import { catalogueView } from './catalogue-views.ts';
import { checkCondition } from './condition.ts';
import { declaredSql, keyed, listSql, namedColumns } from './columns.ts';
import { convertTo } from './conversion.ts';
import { checkExpression } from './expression.ts';
import { checkJsonTable } from './json-table.ts';
import { requireSource, tableSql } from './names.ts';
import {
  innerScope,
  newAlias,
  noteRead,
  tableScope,
  type Checked,
  type CheckedColumn,
  type Scope,
  type ScopeColumn,
  type ScopeTable,
} from './scope.ts';
import { commonType } from '../values/types.ts';

type Of<Kind extends Source['kind']> = Extract<Source, { kind: Kind }>;

/**
 * `sql` may be empty where APPLY adds columns without adding a source; the tables then hold
 * expressions over the left side.
 */
interface FromText {
  sql: string;
  tables: ScopeTable[];
}

/** Puts the sources into the scope and answers the text that stands behind FROM, empty without sources. */
export function checkSources(sources: Source[], scope: Scope): string {
  const texts: string[] = [];
  for (const source of sources) {
    // Each source starts with no tables, so it can't read those listed before it. They meet only
    // in `scope.tables`, which addTables fills in place; the caller relies on that same array
    // afterwards.
    const checked = checkSource(source, { ...scope, tables: [], outer: scope.outer });
    addTables(checked.tables, scope.tables);
    if (checked.sql) texts.push(checked.sql);
  }
  // A comma in FROM becomes a join without ON, which SQLite runs as a cross join: `from a, b`
  // gives `a join b`, and WHERE does the matching.
  return texts.join(' join ');
}

/**
 * Two tables clash when both name and qualifiers agree, so `x.t` and `y.t` may stand side by side.
 * Without qualifiers the clash is reported as 1011, with them as 1013. Tables before the clash
 * have been added by then.
 */
function addTables(tables: ScopeTable[], to: ScopeTable[]): void {
  for (const table of tables) {
    const same = to.find(
      (other) =>
        sameName(other.name, table.name) && other.qualifiers.join('.') === table.qualifiers.join('.'),
    );
    if (same && table.qualifiers.length === 0) {
      throw new SqlError(
        1011,
        `The correlation name '${table.name}' is specified multiple times in a FROM clause.`,
        15,
      );
    }
    if (same) {
      throw new SqlError(
        1013,
        `The objects "${same.name}" and "${table.name}" in the FROM clause have the same exposed names. Use correlation names to distinguish them.`,
        15,
      );
    }
    to.push(table);
  }
}

/** `scope` holds no tables of its own yet: what a source may see of the others is put there by APPLY alone. */
function checkSource(source: Source, scope: Scope): FromText {
  switch (source.kind) {
    case 'table':
      return namedSource(source, scope);
    case 'derived': {
      const query = scope.compilation.checks.query(source.query, scope, 'derived');
      return derived(
        query.sql,
        namedColumns(query.columns, source.columns, source.alias),
        source.alias,
        scope,
      );
    }
    case 'values': {
      const { sql, columns } = checkValues(source, scope);
      return derived(sql, columns, source.alias, scope);
    }
    case 'json': {
      const { sql, columns } = checkJsonTable(source, scope);
      return derived(sql, columns, source.alias ?? '', scope);
    }
    case 'join':
      return joined(source, scope);
    case 'apply':
      return applied(source, scope);
  }
}

/**
 * The name given in the statement lives in the scope only. The SQL uses a new alias, so equal
 * names at different levels of nesting can't collide in the text.
 */
function derived(sql: string, columns: CheckedColumn[], name: string, scope: Scope): FromText {
  const alias = newAlias(scope);
  return { sql: `(${sql}) as ${alias}`, tables: [derivedTable(columns, name, alias)] };
}

/**
 * Columns are read by position as c1, c2 and so on, so the query inside must name its output that
 * way. Keys and row addresses are output columns of that query as well and get the same prefix:
 * with alias t3, row r1 becomes `t3.r1`. `row` is null because the derived table has no address of
 * its own.
 */
function derivedTable(columns: CheckedColumn[], name: string, alias: string): ScopeTable {
  return {
    name,
    qualifiers: [],
    row: null,
    columns: columns.map((column, index) => ({
      ...column,
      sql: `${alias}.c${index + 1}`,
      ...(column.key && { key: `${alias}.${column.key}` }),
      ...(column.base && { base: { ...column.base, row: `${alias}.${column.base.row}` } }),
    })),
  };
}

// ── names ────────────────────────────────────────────────────────────────────────────────────────────────────

function namedSource(source: Of<'table'>, scope: Scope): FromText {
  const { compilation } = scope;
  const { parts } = source.name;
  const last = parts[parts.length - 1]!;
  // Only a name of one part can mean a WITH query, and it is tried first, so it hides a table of
  // the same name. `dbo.t` goes past it.
  const common = parts.length === 1 ? scope.common.get(last.toLowerCase()) : undefined;
  if (common) return derived(common.sql, common.columns, source.alias ?? last, scope);

  const ofCatalogue = catalogueView(source.name, compilation.context);
  if (ofCatalogue) {
    // Only a view whose text holds `"$` is noted as a read of the catalogue table; the others
    // leave no read behind.
    if (ofCatalogue.sql.includes('"$')) noteRead(compilation.context.database.name, catalogueTable, scope);
    const alias = newAlias(scope);
    // The columns are read by their own names here, not as c1, c2. Qualifiers run from the nearest
    // outwards, so `db.sys.objects` gives sys, then db; an alias takes their place altogether.
    const table: ScopeTable = {
      name: source.alias ?? last,
      qualifiers: source.alias ? [] : parts.slice(0, -1).reverse(),
      row: null,
      columns: ofCatalogue.columns.map((column) => ({ ...column, sql: `${alias}.${column.name}` })),
    };
    return { sql: `(${ofCatalogue.sql}) as ${alias}`, tables: [table] };
  }

  const found = requireSource(source.name, compilation.context);
  // Set on the compilation, not on the scope, so that it holds for the whole statement.
  if (source.hints.includes('holdlock')) compilation.exclusive = true;
  // Must come before the read is noted, since viewSource notes the view itself and its query notes
  // what lies behind it.
  if (found.kind === 'view') return viewSource(found, source, scope);
  noteRead(found.database, found.name, scope);
  const alias = newAlias(scope);
  return {
    sql: `${tableSql(found, compilation.context)} as ${alias}`,
    tables: [tableScope(found, source.alias, alias)],
  };
}

/** A view stands for its query, whose names are those of the view's own database. */
function viewSource(view: ViewInfo, source: Of<'table'>, scope: Scope): FromText {
  const { compilation } = scope;
  const context = contextOf(view, compilation.context);
  noteRead(view.database, view.name, scope);
  // With no outer scope and no WITH names, the view's query can't pick up names of the statement
  // that uses it. The compilation is copied because its context may belong to another database.
  const inner: Scope = { ...scope, outer: null, common: new Map(), compilation: { ...compilation, context } };
  let query;
  try {
    query = scope.compilation.checks.query(view.query, inner, 'view');
  } catch (error) {
    // Only errors of the SQL itself are wrapped in 4413, with the cause placed last among the
    // preceding errors. Anything else is a failure of the program and passes through unchanged.
    if (!(error instanceof SqlError)) throw error;
    const name = source.name.parts.join('.');
    throw new SqlError(4413, `Could not use view or function '${name}' because of binding errors.`, 16, [
      ...error.preceding,
      error,
    ]);
  }
  // The copy counted on by itself. Without taking its count back, later sources would be given
  // aliases already used inside the view. An exclusive lock asked for inside must likewise hold
  // outside.
  compilation.aliases = inner.compilation.aliases;
  compilation.exclusive ||= inner.compilation.exclusive;
  // Columns beyond those the view knows are left out by the `map` below; too few would leave a
  // name without a column.
  if (query.columns.length < view.columns.length) {
    throw new SqlError(
      4502,
      `View or function '${view.name}' has more column names specified than columns defined.`,
    );
  }
  // A star keeps the number of columns that it had when the view was made.
  const columns = view.columns.map(({ name }, index) => ({ ...query.columns[index]!, name }));
  const result = derived(query.sql, columns, source.alias ?? view.name, scope);
  // Without an alias the view can be named with its schema and database, which `derived` knows
  // nothing of.
  if (!source.alias) result.tables[0]!.qualifiers = [view.schema, view.database];
  return result;
}

/**
 * A database that isn't found leaves the context as it is.
 */
function contextOf(view: ViewInfo, context: CompileContext): CompileContext {
  const database: OpenDatabase | null = sameName(view.database, context.database.name)
    ? context.database
    : context.findDatabase(view.database);
  if (!database || database === context.database) return context;
  // Only `database` is replaced. Everything else is inherited, so variables and other state are
  // still those of the statement and not a copy.
  return Object.create(context, { database: { value: database } }) as CompileContext;
}

// ── VALUES ───────────────────────────────────────────────────────────────────────────────────────────────────

function checkValues(source: Of<'values'>, scope: Scope): { sql: string; columns: CheckedColumn[] } {
  const inner = innerScope(scope);
  const rows = source.rows.map((row) => row.map((value) => checkExpression(value, inner)));
  // A column has one type over all rows, and null stands for a value without a type, such as a
  // bare NULL. The column stays without a type only if every row has none; otherwise commonType
  // decides over all of them.
  const types = rows[0]!.map((_, index): SqlType | null => {
    const own = rows.map((row) => row[index]!.type);
    return own.every((type) => type === null) ? null : commonType(own);
  });
  const columns = keyed(
    types.map((type, index) => ({ name: '', type, nullable: rows.some((row) => row[index]!.nullable) })),
  );
  // Every value is converted to the type of its column, so that rows with an int and a text don't
  // give mixed values in SQLite.
  const texts = rows.map((row) =>
    row.map((value, index) => (types[index] ? convertTo(value, types[index]) : value)),
  );
  return { sql: rowsSql(texts, columns), columns: namedColumns(columns, source.columns, source.alias) };
}

function rowsSql(rows: Checked[][], columns: CheckedColumn[]): string {
  // A single row needs no VALUES at all and can stay a plain select.
  if (rows.length === 1) return `select ${listSql(rows[0]!, columns)}`;
  // With the plus a value gives its column no name of its own instead of column1.
  const list = rows.map((row) => `(${row.map(({ sql }) => `+${sql}`).join(', ')})`).join(', ');
  // SQLite calls the columns of VALUES column1, column2 and so on. The type is declared again,
  // since the outer select sees only those names.
  const values = columns.map(({ type }, index): Checked => {
    return { type, nullable: true, sql: declaredSql(`column${index + 1}`, type) };
  });
  // The limit tells SQLite how few they are, so that it looks each up in the table beside them.
  return `select ${listSql(values, columns)} from (values ${list}) limit ${rows.length}`;
}

// ── joins ────────────────────────────────────────────────────────────────────────────────────────────────────

function joined(source: Of<'join'>, scope: Scope): FromText {
  // Both sides are checked with the same empty scope, so neither can read the other; only ON sees
  // the two together.
  const left = checkSource(source.left, scope);
  const right = checkSource(source.right, scope);
  const tables: ScopeTable[] = [];
  // Goes through addTables so that a name used on both sides is refused.
  addTables(left.tables, tables);
  addTables(source.join === 'left' ? right.tables.map(optional) : right.tables, tables);
  // SQLite reads joins from left to right. Without brackets, `a join (b left join c on …) on …`
  // would join b to a first and c to the result.
  const rightSql =
    source.right.kind === 'join' || source.right.kind === 'apply' ? `(${right.sql})` : right.sql;
  // ON is checked against the tables as they were before `optional`: it decides on rows that
  // exist, and the NULLs of a LEFT JOIN are filled in afterwards.
  const on = source.on
    ? ` on ${checkCondition(source.on, { ...scope, tables: [...left.tables, ...right.tables], clause: 'on' })}`
    : '';
  return { sql: `${left.sql} ${source.join === 'left' ? 'left join' : 'join'} ${rightSql}${on}`, tables };
}

/** The tables behind LEFT JOIN and OUTER APPLY may give NULL in every column. */
function optional(table: ScopeTable): ScopeTable {
  // Makes copies, because the ON condition still needs the tables with their own nullability.
  return { ...table, columns: table.columns.map((column) => ({ ...column, nullable: true })) };
}

// ── APPLY ────────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * SQLite joins no subquery that reads the tables beside it, except as the argument of a table function. So the rows
 * travel as one JSON text per row on the left. Values without a FROM of their own need no join at all.
 */
function applied(source: Of<'apply'>, scope: Scope): FromText {
  const left = checkSource(source.left, scope);
  // This is what lets the right side of APPLY read the left one, unlike the right side of a join.
  const beside: Scope = { ...scope, tables: left.tables };
  // Tried first, as it costs no join. Null means that the right side isn't one plain row, and it
  // is then checked again from the start by appliedRows.
  const values = appliedValues(source.right, beside);
  const right = values ? { sql: '', tables: [values] } : appliedRows(source.right, beside);
  const tables: ScopeTable[] = [];
  addTables(left.tables, tables);
  addTables(source.apply === 'outer' ? right.tables.map(optional) : right.tables, tables);
  const join = source.apply === 'outer' ? 'left join' : 'join';
  return { sql: right.sql ? `${left.sql} ${join} ${right.sql}` : left.sql, tables };
}

/** One row of expressions over the left side: its columns stand for the expressions themselves. */
function appliedValues(source: Source, scope: Scope): ScopeTable | null {
  let row: { value: Expression; name: string }[];
  if (source.kind === 'values' && source.rows.length === 1) {
    row = source.rows[0]!.map((value) => ({ value, name: '' }));
  } else if (source.kind === 'derived' && source.query.body.kind === 'select') {
    const select = source.query.body;
    // Any clause that could remove the row, or turn it into something other than one row of
    // expressions, rules the short way out.
    if (!isPlainRow(select)) return null;
    row = select.items.flatMap((item) =>
      item.kind === 'item'
        ? [{ value: item.expression, name: item.alias ?? columnName(item.expression) }]
        : [],
    );
    // A star or an assignment was dropped above, so the counts differ, and the general way has to
    // deal with it.
    if (row.length !== select.items.length) return null;
  } else {
    return null;
  }
  const inner = innerScope(scope);
  const values = row.map(({ value, name }) => ({ ...checkExpression(value, inner), name }));
  // An aggregate put in as a bare expression would run over the rows of the select around it
  // instead of its own single row.
  if (inner.seen.aggregate) return null;
  const columns = namedColumns(values, source.columns, source.alias);
  return {
    name: source.alias,
    qualifiers: [],
    row: null,
    columns: columns.map(({ name, type, nullable }, index): ScopeColumn => {
      // The text is put wherever the column is used, so it needs brackets: with `a + 1` as v, `v *
      // 2` must become `(a + 1) * 2`.
      return { name, type, nullable, sql: `(${values[index]!.sql})` };
    }),
  };
}

function columnName(expression: Expression): string {
  return expression.kind === 'column' ? expression.path[expression.path.length - 1]! : '';
}

function isPlainRow(select: Select): boolean {
  return !select.from.length && !select.where && !select.having && !select.top && !select.groupBy.length;
}

function appliedRows(source: Source, scope: Scope): FromText {
  let query: { sql: string; columns: CheckedColumn[] };
  let name: string;
  if (source.kind === 'derived') {
    const checked = scope.compilation.checks.query(source.query, scope, 'derived');
    query = { sql: checked.sql, columns: namedColumns(checked.columns, source.columns, source.alias) };
    name = source.alias;
  } else if (source.kind === 'values') {
    query = checkValues(source, scope);
    name = source.alias;
  } else if (source.kind === 'json') {
    query = checkJsonTable(source, scope);
    name = source.alias ?? '';
  } else {
    throw new SqlError(102, 'APPLY needs a query in brackets with a name behind it.', 15);
  }
  const alias = newAlias(scope);
  // The array counts from 0 and the columns from 1: c1 is read back below with `->> 0`.
  const packed = query.columns.map((column, index) => packSql(`c${index + 1}`, column.type));
  const table = derivedTable(query.columns, name, alias);
  // Replaces the c1, c2 that derivedTable wrote, as json_each has no such columns. Keys and row
  // addresses aren't packed, so they are dropped here too.
  table.columns = table.columns.map((column, index) => {
    const { name, type, nullable } = column;
    return { name, type, nullable, sql: unpackSql(`${alias}.value ->> ${index}`, type) };
  });
  // json_each gives one row for each element. A query without rows packs to `[]` and gives none,
  // so CROSS APPLY drops the row on the left, and OUTER APPLY keeps it with NULLs.
  return {
    sql: `json_each((select json_group_array(json_array(${packed.join(', ')})) from (${query.sql}))) as ${alias}`,
    tables: [table],
  };
}

/**
 * JSON has no binary type, so the bytes x'0aff' travel as the text 0AFF. A float is written with
 * 17 significant digits, enough to give back the same double. Whatever is changed here must be
 * undone in unpackSql.
 */
function packSql(value: string, type: SqlType | null): string {
  if (type?.name === 'float') return `printf('%!.17g', ${value})`;
  return type?.name === 'varbinary' ? `hex(${value})` : value;
}

/**
 * Reverses packSql by the same type. A float arrives as text and would compare as text without the
 * cast.
 */
function unpackSql(value: string, type: SqlType | null): string {
  if (type?.name === 'float') return `cast(${value} as real)`;
  return type?.name === 'varbinary' ? `unhex(${value})` : `(${value})`;
}
