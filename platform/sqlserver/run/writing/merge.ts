/** MERGE: a row of the source changes the row that it matches, or becomes a new one. */
import { checkCondition } from '../../check/condition.ts';
import { convertTo } from '../../check/conversion.ts';
import { checkExpression } from '../../check/expression.ts';
import { newScope } from '../../check/query.ts';
import type { Scope } from '../../check/scope.ts';
import { checkSources } from '../../check/sources.ts';
import type { TableInfo } from '../../check/catalogue.ts';
import type { CompileContext, Plan } from '../../context.ts';
import type { Condition, Merge } from '../../tree/nodes.ts';
import { SqlError, type StoredValue } from '../../types.ts';
import { giveIdentities, namedColumns, newRowSql, wrongColumnCount } from './new-rows.ts';
import { assertWritable } from './options.ts';
import { planOutput } from './output.ts';
import { reader } from '../reader.ts';
import { finishWriting, startWriting, type Effect } from './effects.ts';
import { insertRows, updateRows } from './rows.ts';
import { endStatement, writableTable } from './statement.ts';
import { checkSet } from './update.ts';

/**
 * Plans a MERGE as one query that joins the source to the target and computes, for each joined
 * row, the target's address, the values to update, the values to insert and the old row. At run
 * time the address decides the way: null means a new row, anything else a change to the row found
 * there. Each result row is cut into its parts by position, so the order of the select list and
 * the offsets must agree. Inserts and updates record into one Writing, which is finished before
 * OUTPUT and the closing step use it.
 */
export function planMerge(statement: Merge, context: CompileContext): Plan {
  const { at, source, whenMatched, whenNotMatched } = statement;
  if (!statement.terminated) {
    throw new SqlError(10713, 'A MERGE statement must be terminated by a semi-colon (;).', 15);
  }
  const table = writableTable(statement.target, context);
  const scope = newScope(context);
  const target = { kind: 'table' as const, at, name: statement.target, alias: statement.alias, hints: [] };
  // The source stands on the left, so its rows without a match survive the join with nulls for the
  // target.
  const joined = {
    kind: 'join' as const,
    at,
    join: 'left' as const,
    left: source,
    right: target,
    on: statement.on,
  };
  const from = checkSources([joined], scope);
  // The target is the right side of the join and therefore the last table in the scope. Its `row`
  // is the SQL for the row's address, null where nothing matched.
  const named = scope.tables[scope.tables.length - 1]!;
  const row = named.row!;
  // An unmatched row has no target row to refer to, so the insert action sees the source alone.
  const ofSource: Scope = { ...scope, tables: scope.tables.slice(0, -1) };

  const set = whenMatched && checkSet(whenMatched.set, named, table, { ...scope, clause: 'set' }, context);
  const updates = set?.values ?? [];
  const inserted = whenNotMatched && newValues(whenNotMatched, table, ofSource, context);
  const inserts = inserted?.texts ?? [];
  // A missing action becomes 0 and takes no rows; an action without a condition becomes 1 and
  // takes all on its side.
  const unless = (action: { condition: Condition | null } | null, place: Scope) =>
    action ? (action.condition ? checkCondition(action.condition, { ...place, clause: 'where' }) : '1') : '0';
  // With only WHEN MATCHED present, unmatched rows meet 0 and are filtered out of the result.
  const applies = `case when ${row} is null then ${unless(whenNotMatched, ofSource)} else ${unless(whenMatched, scope)} end`;
  // Only the values of the action that a row takes are worked out, so the other's errors stay away.
  const items = [
    row,
    ...updates.map((value) => `case when ${row} is not null then ${value} end`),
    ...inserts.map((value) => `case when ${row} is null then ${value} end`),
    ...named.columns.map((column) => column.sql),
  ].map((value, place) => `${value} as v${place}`);
  const read = reader(`select ${items.join(', ')} from ${from} where ${applies}`);

  const events: Effect['event'][] = [
    ...(whenNotMatched ? ['insert' as const] : []),
    ...(whenMatched ? ['update' as const] : []),
  ];
  const output = statement.output && planOutput(statement.output, table, events, context);
  // With two updated columns and a table of three columns, v0 is the address, v1 and v2 the
  // updates, v3 to v5 the new row, and the old row starts at v6. The two ends are then 3 and 6.
  const endOfUpdates = 1 + updates.length;
  const endOfInserts = endOfUpdates + inserts.length;

  return {
    reads: scope.compilation.reads,
    writes: true,
    run(running) {
      assertWritable(table, 'MERGE', running);
      // Both actions work from rows read beforehand, so a row inserted by this statement is not
      // updated by it too.
      const rows = read(running);
      const matched = rows.filter(([address]) => address !== null);
      // Stands before the first write, so a refused MERGE has changed nothing.
      refuseTwice(matched);
      const writing = startWriting(running, 'MERGE');
      if (inserted) {
        const added = rows
          .filter(([address]) => address === null)
          .map((values) => values.slice(endOfUpdates, endOfInserts));
        // Identities go into the cut-out arrays that are stored next.
        if (added.length) giveIdentities(table, added, inserted.givesIdentity, running);
        insertRows(table, added, writing);
      }
      if (set) {
        // The new values keep the order of `set.columns`, by which `updateRows` pairs them with
        // their columns.
        const changes = matched.map((values) => ({
          address: values[0] as bigint,
          values: values.slice(1, endOfUpdates),
          old: values.slice(endOfInserts),
        }));
        updateRows(table, set.columns, changes, writing);
      }
      finishWriting(writing);
      output?.give(writing.effects, running);
      // Counts inserted and updated rows together; those that no action takes were already left
      // out by the query.
      endStatement(writing, rows.length);
    },
  };
}

function newValues(
  action: NonNullable<Merge['whenNotMatched']>,
  table: TableInfo,
  scope: Scope,
  context: CompileContext,
): { texts: string[]; givesIdentity: boolean } {
  const columns = action.columns
    ? namedColumns(table, action.columns)
    : table.columns.filter((column) => !column.identity);
  if (columns.length !== action.values.length) {
    throw wrongColumnCount();
  }
  const given = new Map(
    action.values.flatMap((value, at): [number, string][] => {
      // DEFAULT gets no entry in the map, just like a column that the action does not list.
      if (value === 'default') return [];
      const column = columns[at]!;
      const checked = checkExpression(value, scope);
      return [[column.id, convertTo(checked, column.type, { table: table.name, column: column.name }).sql]];
    }),
  );
  // The texts cover the whole new row in table order, not just the listed columns, which is why
  // their number sets the offsets of the plan.
  return {
    texts: newRowSql(table, given, context),
    givesIdentity: columns.some((column) => column.identity),
  };
}

function refuseTwice(matched: StoredValue[][]): void {
  // Addresses 4, 7, 4 leave a set of two for three rows, so one target row met two source rows.
  // Unmatched rows must be filtered out beforehand, since their null addresses would count as
  // equal.
  if (new Set(matched.map(([address]) => address)).size === matched.length) return;
  throw new SqlError(
    8672,
    'The MERGE statement attempted to UPDATE or DELETE the same row more than once. This happens when a target row matches more than one source row. A MERGE statement cannot UPDATE/DELETE the same row of the target table multiple times. Refine the ON clause to ensure a target row matches at most one source row, or use the GROUP BY clause to group the source rows.',
  );
}
