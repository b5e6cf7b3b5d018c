/** Tables made and dropped: permanent ones, #tables and table variables. */
import { quote, type ColumnInfo, type Store, type TableInfo } from '../../check/catalogue.ts';
import { databaseOf, findObject, refuseOwnName, settleName, tableSql } from '../../check/names.ts';
import type { CompileContext, ExecutionContext, OpenDatabase } from '../../context.ts';
import type { FlowStatement, ObjectName, SchemaStatement } from '../../tree/nodes.ts';
import { SqlError, type ResultColumn } from '../../types.ts';
import { isMissing, tableStatement } from '../writing/prepared.ts';
import { describeParts, type Names, type TableParts } from './definition.ts';
import { createTable } from './physical.ts';

/**
 * Makes and drops tables, each with a SQLite table and a record. Permanent tables have their
 * record in a catalogue, #tables in the session and table variables in the context of the run.
 * Creation settles the name, describes the table, has createTable build it and files the record
 * last, so a failure in SQLite leaves no record behind. Temporary tables take negative ids from
 * one counter shared by all sessions, which keeps their stored names apart. placeFor, storeOf and
 * nameTaken also serve the other schema statements.
 */
type Of<Kind extends SchemaStatement['kind']> = Extract<SchemaStatement, { kind: Kind }>;
type DeclareTable = Extract<FlowStatement, { kind: 'declare-table' }>;

export function storeOf(database: OpenDatabase, context: ExecutionContext): Store {
  // The connection is that of the current database, even when the object belongs to another one;
  // the schema name tells SQLite which database is meant.
  return { sqlite: context.database.sqlite, schema: context.schemaOf(database) };
}

export function nameTaken(name: string): SqlError {
  return new SqlError(2714, `There is already an object named '${name}' in the database.`);
}

/** The database in which a new object is to stand; only the schema dbo is there. */
export function placeFor(
  name: ObjectName,
  context: CompileContext,
): { database: OpenDatabase; name: string } {
  const settled = settleName(name, context);
  // The schema is compared without regard to case, so DBO passes as well.
  if (settled.schema.toLowerCase() !== 'dbo') {
    throw new SqlError(
      2760,
      `The specified schema name "${settled.schema}" either does not exist or you do not have permission to use it.`,
    );
  }
  refuseOwnName(settled.name);
  return settled;
}

// ── temporary tables ─────────────────────────────────────────────────────────────────────────────────────────

let lastTemporary = 0;

/** Numbers below 0: nothing of a temporary table is kept in a catalogue, and its constraints take no names. */
const temporaryNames: Names = { newId: () => (lastTemporary -= 1), isTaken: () => false };

function describeTemporary(name: string, parts: TableParts, context: CompileContext): TableInfo {
  // The id becomes part of the stored name: a table #t with id -3 is stored as "#t 3". Two
  // sessions can thus each have a #t without meeting in SQLite.
  const id = temporaryNames.newId();
  const head = { id, database: 'tempdb', schema: 'dbo', name, storedAs: `${name} ${-id}` };
  return describeParts(head, parts, temporaryNames, context);
}

/**
 * Keyed by the statement object itself, so that compiling and running the same DECLARE agree on
 * one id and one stored table. Being weak, the map does not keep a discarded batch alive.
 */
const described = new WeakMap<DeclareTable, TableInfo>();

/** The table of a variable: one record for as long as the compiled batch lives. */
export function describeTable(statement: DeclareTable, context: CompileContext): TableInfo {
  let table = described.get(statement);
  if (!table) described.set(statement, (table = describeTemporary(statement.name, statement, context)));
  return table;
}

/** Runs the DECLARE: the variable starts empty, also when its batch has run before. */
export function declareTable(statement: DeclareTable, context: ExecutionContext): void {
  const table = describeTable(statement, context);
  try {
    // Emptying is tried first, as the table is there whenever the batch has run before on this
    // connection. Only the error for a missing table leads to its creation; others are passed on.
    tableStatement(table, 'empty', context, () => `delete from ${tableSql(table, context)}`).run();
  } catch (error) {
    if (!isMissing(error)) throw error;
    createTable(table, context);
  }
  // Forgets the last identity value, so that numbering begins again along with the empty table.
  context.database.catalogue.counters.delete(table.id);
  context.tables.set(statement.name.toLowerCase(), table);
}

// ── CREATE TABLE ─────────────────────────────────────────────────────────────────────────────────────────────

export function createNamedTable(statement: Of<'create-table'>, context: ExecutionContext): void {
  const last = statement.name.parts[statement.name.parts.length - 1]!;
  // The last part alone decides, so a #table is recognised whatever stands before its name. It
  // never reaches placeFor or the catalogue.
  if (last.startsWith('#')) {
    const key = last.toLowerCase();
    if (context.session.temporary.has(key)) throw nameTaken(last);
    const table = describeTemporary(last, statement, context);
    createTable(table, context);
    // Filed only once the table exists; if createTable throws, the name stays free in the session.
    context.session.temporary.set(key, table);
    return;
  }
  const { database, name } = placeFor(statement.name, context);
  const { catalogue } = database;
  if (catalogue.isTaken(name)) throw nameTaken(name);
  const head = { id: catalogue.newId(), database: database.name, schema: 'dbo', name, storedAs: name };
  // The catalogue is passed as the source of ids and names, so constraints of a permanent table
  // draw their ids from it and their names can be found taken, unlike those of a temporary one.
  storeNewTable(describeParts(head, statement, catalogue, context), context);
}

function storeNewTable(table: TableInfo, context: ExecutionContext): void {
  const database = databaseOf(table, context);
  // createTable builds the indexes as well. The record follows, so the catalogue does not list a
  // table that SQLite failed to make.
  createTable(table, context);
  database.catalogue.put(table, storeOf(database, context));
  context.markChanged(database, table.name);
}

/** The empty table of a SELECT … INTO. */
export function createTableOf(
  columns: ResultColumn[],
  into: ObjectName,
  context: ExecutionContext,
): TableInfo {
  // Column names come from the query here, not from a table definition, so they are tested before
  // anything is made.
  for (const { name } of columns) refuseOwnName(name);
  const last = into.parts[into.parts.length - 1]!;
  const isTemporary = last.startsWith('#');
  const { database, name } = isTemporary
    ? { database: context.database, name: last }
    : placeFor(into, context);
  // A #table has to be new only to its session, a permanent one to its whole database.
  const isTaken = isTemporary
    ? context.session.temporary.has(last.toLowerCase())
    : database.catalogue.isTaken(name);
  if (isTaken) throw nameTaken(name);
  const id = isTemporary ? temporaryNames.newId() : database.catalogue.newId();
  // Name, type, nullability and the identity property come over from the result. Defaults,
  // indexes, checks, foreign keys and triggers do not.
  const table: TableInfo = {
    kind: 'table',
    id,
    database: isTemporary ? 'tempdb' : database.name,
    schema: 'dbo',
    name,
    storedAs: isTemporary ? `${name} ${-id}` : name,
    columns: columns.map((column, at): ColumnInfo => ({
      id: at + 1,
      name: column.name,
      type: column.type,
      nullable: column.nullable,
      identity: column.identity ? { seed: 1n, increment: 1n } : null,
      default: null,
    })),
    indexes: [],
    checks: [],
    foreignKeys: [],
    triggers: [],
  };
  if (isTemporary) {
    createTable(table, context);
    context.session.temporary.set(last.toLowerCase(), table);
  } else {
    storeNewTable(table, context);
  }
  return table;
}

// ── DROP TABLE ───────────────────────────────────────────────────────────────────────────────────────────────

export function dropTables(statement: Of<'drop-table'>, context: ExecutionContext): void {
  for (const name of statement.names) {
    const written = name.parts.join('.');
    const table = findObject(name, context);
    // A table variable is refused even when it is found, since it cannot be dropped by a
    // statement.
    if (table?.kind !== 'table' || written.startsWith('@')) {
      // IF EXISTS excuses only a name that finds nothing. A view of that name still raises the
      // error.
      if (statement.ifExists && !table) continue;
      throw new SqlError(
        3701,
        `Cannot drop the table '${written}', because it does not exist or you do not have permission.`,
        11,
      );
    }
    if (table.database === 'tempdb') {
      context.session.temporary.delete(written.toLowerCase());
      context.database.sqlite.exec(`drop table if exists temp.${quote(table.storedAs)}`);
      continue;
    }
    const database = databaseOf(table, context);
    // A table's reference to itself is no obstacle. Names are taken in order, so "drop table
    // child, parent" works, because the child's reference is gone by the time the parent is
    // reached, while "drop table parent, child" stops at the parent.
    const reference = database.catalogue.referencesTo(table.id).find((other) => other.table.id !== table.id);
    if (reference) {
      throw new SqlError(
        3726,
        `Could not drop object '${written}' because it is referenced by a FOREIGN KEY constraint.`,
      );
    }
    // SQLite drops the table's indexes with it, so they need no statements of their own. The
    // record goes afterwards and stays if this throws.
    context.database.sqlite.exec(`drop table ${tableSql(table, context)}`);
    database.catalogue.remove(table, storeOf(database, context));
    context.markChanged(database, table.name);
  }
}
