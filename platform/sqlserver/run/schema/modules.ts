/** Views, triggers and sequences. */
import {
  sameName,
  type ColumnInfo,
  type SequenceInfo,
  type TableInfo,
  type ViewInfo,
} from '../../check/catalogue.ts';
import { assertAllNamed } from '../../check/columns.ts';
import { databaseOf, findObject, missingObject } from '../../check/names.ts';
import { checkQuery, newScope } from '../../check/query.ts';
import type { ExecutionContext } from '../../context.ts';
import type { ObjectName, Query, SchemaStatement } from '../../tree/nodes.ts';
import { SqlError } from '../../types.ts';
import { writeCounters } from '../counters.ts';
import { triggerInfo, viewInfo } from '../storage/records.ts';
import { keepTable } from './indexes.ts';
import { nameTaken, placeFor, storeOf } from './tables.ts';

/**
 * Keeps views, triggers and sequences as records; no SQLite view or trigger is made here. Views
 * and sequences are catalogue objects of their own, which are put or removed and then marked as
 * changed. A trigger is an entry in the record of its table, so its statements find that table,
 * build a new list and pass it to keepTable. The position of a sequence lies apart from its
 * record, among the catalogue's counters under the sequence's id. A new name is settled by
 * placeFor and tested for being taken before anything is written.
 */
type Of<Kind extends SchemaStatement['kind']> = Extract<SchemaStatement, { kind: Kind }>;

function cannotDrop(kind: string, name: ObjectName): SqlError {
  return new SqlError(
    3701,
    `Cannot drop the ${kind} '${name.parts.join('.')}', because it does not exist or you do not have permission.`,
    11,
  );
}

// ── views ────────────────────────────────────────────────────────────────────────────────────────────────────

export function createView(
  statement: Of<'create-view' | 'alter-view' | 'create-or-alter-view'>,
  context: ExecutionContext,
): void {
  const { database, name } = placeFor(statement.name, context);
  const former = database.catalogue.find(name);
  if (statement.kind === 'alter-view' && former?.kind !== 'view') throw missingObject(statement.name);
  // Only a view can be replaced. CREATE OR ALTER on the name of a table or sequence falls through
  // to the test for taken names, as a plain CREATE does.
  const mayReplace = statement.kind !== 'create-view' && former?.kind === 'view';
  if (!mayReplace && database.catalogue.isTaken(name)) throw nameTaken(name);
  // A replaced view keeps its id and the spelling of its first name; columns and text are new. The
  // query is checked while the record is being built, so a faulty one throws before the catalogue
  // is touched.
  const view = viewInfo({
    id: former?.id ?? database.catalogue.newId(),
    database: database.name,
    schema: 'dbo',
    name: former?.name ?? name,
    columns: viewColumns(statement, name, context),
    text: statement.text,
  });
  database.catalogue.put(view, storeOf(database, context));
  context.markChanged(database, view.name);
}

function viewColumns(
  statement: { columns: string[] | null; query: Query },
  view: string,
  context: ExecutionContext,
): ColumnInfo[] {
  const { columns } = checkQuery(statement.query, newScope(context), 'view');
  assertAllNamed(columns, statement.columns, view);
  const names: string[] = [];
  return columns.map((column, at) => {
    // A name from the view's column list wins over the one from the query: with the list (x, y), a
    // query column named total in second place becomes y.
    const name = statement.columns?.[at] ?? column.name;
    if (!name) {
      throw new SqlError(
        4511,
        `Create View or Function failed because no column name was specified for column ${at + 1}.`,
      );
    }
    // The names passed so far are compared, so the second of two equal ones is reported, whether
    // it came from the list or the query.
    if (names.some((other) => sameName(other, name))) {
      throw new SqlError(
        4506,
        `Column names in each view or function must be unique. Column name '${name}' in view or function '${view}' is specified more than once.`,
      );
    }
    names.push(name);
    // Ids count from 1 in the order of the query. A column for which the check found no type is
    // recorded as int. Identity and default stay with the table beneath.
    return {
      id: at + 1,
      name,
      type: column.type ?? { name: 'int' },
      nullable: column.nullable,
      identity: null,
      default: null,
    };
  });
}

export function dropViews(statement: Of<'drop-view'>, context: ExecutionContext): void {
  // Names are handled in order, and nothing here restores the views already dropped when a later
  // name fails.
  for (const name of statement.names) {
    const view = findObject(name, context);
    if (view?.kind === 'view') dropObject(view, context);
    else if (view || !statement.ifExists) throw cannotDrop('view', name);
  }
}

function dropObject(object: ViewInfo | SequenceInfo, context: ExecutionContext): void {
  const database = databaseOf(object, context);
  database.catalogue.remove(object, storeOf(database, context));
  context.markChanged(database, object.name);
}

// ── triggers ─────────────────────────────────────────────────────────────────────────────────────────────────

export function createTrigger(
  statement: Of<'create-trigger' | 'create-or-alter-trigger'>,
  context: ExecutionContext,
): void {
  const { database, name } = placeFor(statement.name, context);
  const written = statement.table.parts.join('.');
  const table = findObject(statement.table, context);
  // The table must stand in the same database as the trigger, since the name is tested, and a new
  // id drawn, in that database's catalogue.
  if (table?.kind !== 'table' || table.database !== database.name) {
    throw new SqlError(8197, `The object '${written}' does not exist or is invalid for this operation.`);
  }
  // Looks among the triggers of this table only. A trigger of the same name on another table is
  // therefore not replaced, but makes the name count as taken.
  const former = table.triggers.find((trigger) => sameName(trigger.name, name));
  const mayReplace = statement.kind === 'create-or-alter-trigger' && former;
  if (!mayReplace && database.catalogue.isTaken(name)) throw nameTaken(name);
  const trigger = triggerInfo(
    former?.id ?? database.catalogue.newId(),
    former?.name ?? name,
    statement.events,
    statement.text,
  );
  // Leaves out the replaced trigger, if there is one, and puts the new one last, so replacing can
  // change the order of the list.
  const others = table.triggers.filter((each) => each !== former);
  keepTable({ ...table, triggers: [...others, trigger] }, context);
}

export function dropTriggers(statement: Of<'drop-trigger'>, context: ExecutionContext): void {
  for (const name of statement.names) {
    const { database, name: last } = placeFor(name, context);
    // The statement names no table, so every table of the database is searched. The catalogue is
    // read anew for each name: when two triggers of one table are dropped, the second search must
    // see the record that the first has written.
    const table = database.catalogue
      .objects()
      .find(
        (object): object is TableInfo =>
          object.kind === 'table' && object.triggers.some((trigger) => sameName(trigger.name, last)),
      );
    if (table) {
      const triggers = table.triggers.filter((trigger) => !sameName(trigger.name, last));
      keepTable({ ...table, triggers }, context);
    } else if (!statement.ifExists) {
      throw cannotDrop('trigger', name);
    }
  }
}

// ── sequences ────────────────────────────────────────────────────────────────────────────────────────────────

export function createSequence(statement: Of<'create-sequence'>, context: ExecutionContext): void {
  const { database, name } = placeFor(statement.name, context);
  if (database.catalogue.isTaken(name)) throw nameTaken(name);
  const { type, start, increment, cached } = statement;
  const sequence: SequenceInfo = {
    kind: 'sequence',
    id: database.catalogue.newId(),
    database: database.name,
    schema: 'dbo',
    name,
    type,
    start,
    increment,
    cached,
  };
  database.catalogue.put(sequence, storeOf(database, context));
  context.markChanged(database, name);
}

export function cacheSequence(statement: Of<'cache-sequence'>, context: ExecutionContext): void {
  const sequence = requireSequence(statement.name, context);
  const database = databaseOf(sequence, context);
  // The copy keeps the id, so the counter stored under that id still belongs to the sequence.
  database.catalogue.put({ ...sequence, cached: statement.cached }, storeOf(database, context));
  context.markChanged(database, sequence.name);
}

export function restartSequence(statement: Of<'restart-sequence'>, context: ExecutionContext): void {
  const sequence = requireSequence(statement.name, context);
  const database = databaseOf(sequence, context);
  const { counters, changedCounters } = database.catalogue;
  // The counter is set one step before the wanted value: RESTART WITH 100 and an increment of 5
  // store 95, and one step on gives 100. Without WITH, null is stored instead of a number.
  counters.set(sequence.id, statement.with === null ? null : statement.with - sequence.increment);
  // The id is noted before writeCounters runs, so that the new position is among the changes it
  // finds.
  changedCounters.add(sequence.id);
  writeCounters(context, database);
}

function requireSequence(name: ObjectName, context: ExecutionContext): SequenceInfo {
  const sequence = findObject(name, context);
  if (sequence?.kind === 'sequence') return sequence;
  throw missingObject(name);
}

export function dropSequences(statement: Of<'drop-sequence'>, context: ExecutionContext): void {
  for (const name of statement.names) {
    const sequence = findObject(name, context);
    if (sequence?.kind === 'sequence') dropObject(sequence, context);
    else if (sequence || !statement.ifExists) throw cannotDrop('sequence object', name);
  }
}
