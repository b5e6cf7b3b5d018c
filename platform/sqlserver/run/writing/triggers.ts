/** AFTER triggers: each runs once for a statement and sees its rows as the tables INSERTED and DELETED. */
import type Sqlite from 'better-sqlite3';
import { quote, type TableInfo, type TriggerInfo } from '../../check/catalogue.ts';
import type { ExecutionContext } from '../../context.ts';
import { someNode } from '../../tree/walk.ts';
import { SqlError } from '../../types.ts';
import { columnSql } from '../schema/physical.ts';
import type { Effect, Row } from './effects.ts';
import { isMissing } from './prepared.ts';
import { triggersReadRows } from './trigger-rows.ts';

/** INSERTED and DELETED of one table at one depth of nesting, with the statements that fill and empty them. */
interface Images {
  inserted: TableInfo;
  deleted: TableInfo;
  /** Places of the columns that the triggers name; the others stay behind. */
  copied: number[];
  create: () => void;
  statements: { fill: Record<'inserted' | 'deleted', Sqlite.Statement>; empty: Sqlite.Statement[] } | null;
}

const deepest = 32;
const images = new WeakMap<Sqlite.Database, WeakMap<TableInfo, Images[]>>();

/** Triggers that run right now, the innermost last. Running never pauses, so one list serves all sessions. */
const running: TriggerInfo[] = [];

export function fireTriggers(effects: Effect[], context: ExecutionContext): void {
  // Cascades first: the table that the statement named comes last.
  for (const effect of [...effects].reverse()) {
    const { table } = effect;
    if (table.triggers.length && table.database !== context.database.name) {
      // The names in a trigger are those of its own database, which is not the one of this statement.
      throw new SqlError(
        916,
        `The table '${table.name}' of the database '${table.database}' has triggers: write to it from its own database.`,
      );
    }
    for (const trigger of table.triggers) {
      if (trigger.events.includes(effect.event)) fire(trigger, effect, context);
    }
  }
}

function fire(trigger: TriggerInfo, effect: Effect, context: ExecutionContext): void {
  const innermost = running[running.length - 1];
  if (innermost?.id === trigger.id && innermost.name === trigger.name) return; // RECURSIVE_TRIGGERS is off
  if (running.length >= deepest) {
    throw new SqlError(
      217,
      `Maximum stored procedure, function, trigger, or view nesting level exceeded (limit ${deepest}).`,
    );
  }
  const changed = imagesOf(effect.table, running.length, context.database.sqlite);
  fill(changed, effect, context.database.sqlite);
  running.push(trigger);
  try {
    context.runBody(trigger.body, { inserted: changed.inserted, deleted: changed.deleted });
  } finally {
    running.pop();
  }
  for (const statement of changed.statements!.empty) statement.run();
}

/** What INSERTED and DELETED are for the triggers of a table; enough to compile a body before it first runs. */
export function changedTables(table: TableInfo, { database }: ExecutionContext) {
  const { inserted, deleted } = makeImages(table, 0, database.sqlite);
  return { inserted, deleted };
}

function imagesOf(table: TableInfo, level: number, sqlite: Sqlite.Database): Images {
  let ofConnection = images.get(sqlite);
  if (!ofConnection) images.set(sqlite, (ofConnection = new WeakMap<TableInfo, Images[]>()));
  let ofTable = ofConnection.get(table);
  if (!ofTable) ofConnection.set(table, (ofTable = []));
  return (ofTable[level] ??= makeImages(table, level, sqlite));
}

function makeImages(table: TableInfo, level: number, sqlite: Sqlite.Database): Images {
  const image = (name: 'inserted' | 'deleted'): TableInfo => ({
    ...table,
    database: 'tempdb',
    name,
    storedAs: `${name} ${table.database} ${table.id} ${level}`,
    columns: table.columns.map((column) => ({ ...column, identity: null, default: null })),
    indexes: [],
    checks: [],
    foreignKeys: [],
    triggers: [],
  });
  const inserted = image('inserted');
  const deleted = image('deleted');
  const copied = namedPlaces(table);
  const columns = copied.map((at) => columnSql(table.columns[at]!)).join(', ');
  return {
    inserted,
    deleted,
    copied,
    statements: null,
    create() {
      for (const { storedAs } of [inserted, deleted]) {
        sqlite.exec(`drop table if exists temp.${quote(storedAs)}`);
        sqlite.exec(`create table temp.${quote(storedAs)} (${columns})`);
      }
    },
  };
}

/** Copying whole rows costs more than most triggers do with them. A star stands for every column. */
function namedPlaces(table: TableInfo): number[] {
  const bodies = table.triggers.map((trigger) => trigger.body);
  const names = new Set<string>();
  const all = someNode(bodies, (node) => {
    const { path } = node as { path?: string[] };
    if (node.kind === 'column') names.add(path!.at(-1)!.toLowerCase());
    return node.kind === 'star';
  });
  const places = table.columns.flatMap((column, at) =>
    all || names.has(column.name.toLowerCase()) ? [at] : [],
  );
  return places.length ? places : [0];
}

function fill(changed: Images, effect: Effect, sqlite: Sqlite.Database): void {
  if (!changed.statements) {
    changed.create();
    const marks = changed.copied.map(() => '?').join(', ');
    const into = (table: TableInfo) =>
      sqlite.prepare(`insert into temp.${quote(table.storedAs)} values (${marks})`);
    changed.statements = {
      fill: { inserted: into(changed.inserted), deleted: into(changed.deleted) },
      empty: [changed.inserted, changed.deleted].map((table) =>
        sqlite.prepare(`delete from temp.${quote(table.storedAs)}`),
      ),
    };
  }
  try {
    for (const statement of changed.statements.empty) statement.run();
  } catch (error) {
    if (!isMissing(error)) throw error;
    changed.create();
  }
  const { statements, copied } = changed;
  const readsRows = triggersReadRows(effect.table, effect.event);
  const put = (rows: Row[], statement: Sqlite.Statement) => {
    if (readsRows) for (const row of rows) statement.run(copied.map((at) => row[at]!));
    else if (effect.count) statement.run(copied.map(() => null)); // One row stands for all.
  };
  if (effect.event !== 'delete') put(effect.inserted, statements.fill.inserted);
  if (effect.event !== 'insert') put(effect.deleted, statements.fill.deleted);
}
