/** OUTPUT: values of the rows that a statement wrote, to the client or into a table. */
import { findColumn, type TableInfo } from '../../check/catalogue.ts';
import { convertTo } from '../../check/conversion.ts';
import { checkExpression } from '../../check/expression.ts';
import { requireSource } from '../../check/names.ts';
import { newScope } from '../../check/query.ts';
import { missingColumn, type Checked, type ScopeTable } from '../../check/scope.ts';
import type { CompileContext, ExecutionContext } from '../../context.ts';
import type { OutputClause } from '../../tree/nodes.ts';
import { SqlError, type ResultColumn } from '../../types.ts';
import { giveIdentities, newRowSql, wrongColumnCount } from './new-rows.ts';
import { rowBinder } from './checks.ts';
import { finishWriting, startWriting, type Effect, type Row } from './effects.ts';
import { insertRows } from './rows.ts';

/**
 * Made while the statement is compiled and used once its effects are known.
 */
export interface PlannedOutput {
  /** Sends or stores what the clause asks of the changes of its own table. */
  give(effects: Effect[], context: ExecutionContext): void;
}

type Event = Effect['event'];

/**
 * Turns the clause into one SELECT without a FROM, whose parameters are the column values of a
 * written row. `give` then runs that SELECT once for each row. `events` lists what the statement
 * may do to the table, which decides the images that the clause can name.
 */
export function planOutput(
  clause: OutputClause,
  table: TableInfo,
  events: Event[],
  context: CompileContext,
): PlannedOutput {
  const items = checkItems(clause, table, events, context);
  // One trigger for one of the statement's own events is enough to refuse. With INTO the clause is
  // allowed, as no rows go to the client.
  if (
    !clause.into &&
    table.triggers.some((trigger) => trigger.events.some((event) => events.includes(event)))
  ) {
    throw new SqlError(
      334,
      `The target table '${table.name}' of the DML statement cannot have any enabled triggers if the statement contains an OUTPUT clause without INTO clause.`,
    );
  }
  const into = clause.into ? intoTable(clause.into, items, context) : null;
  // With INTO the SELECT yields a complete row of the target, defaults included, in its column
  // order, so that `insertRows` can take the result as it is.
  const sql = `select ${(into?.values ?? items.map((item) => item.sql)).join(', ')}`;
  // Raw mode returns arrays, which is the form of a `Row`, and safe integers arrive as bigint, so
  // large values keep their digits.
  const statement = context.database.sqlite.prepare(sql).raw().safeIntegers();

  // The prefixes must be those that `checkItems` writes into the SQL: the column with id 3 is
  // `@$i3` in the new image and `@$d3` in the old one. Their order is also the order of the pair
  // given to `bind`.
  const bind = rowBinder(sql, table, ['$i', '$d']);

  // New and old images are paired by index. An insert has no deleted rows and a delete no inserted
  // ones, so one half of the pair is undefined there. That is why a delete has to be counted by
  // its `deleted` list.
  const rowsOf = (effects: Effect[], running: ExecutionContext): Row[] =>
    effects.flatMap((effect) =>
      (effect.event === 'delete' ? effect.deleted : effect.inserted).map(
        (_, at) => statement.get(bind(running, [effect.inserted[at], effect.deleted[at]])) as Row,
      ),
    );

  return {
    give(effects, running) {
      // The effects also contain changes that cascades made to other tables, and these are left
      // out. Tables are compared by object identity. The values are all computed before anything
      // is stored or sent.
      const rows = rowsOf(
        effects.filter((effect) => effect.table === table && events.includes(effect.event)),
        running,
      );
      if (into) {
        // The target gets a writing of its own, so its errors speak of INSERT even when the outer
        // statement is a DELETE. Identities come before `insertRows`, which would otherwise refuse
        // the nulls still in that column.
        const writing = startWriting(running, 'INSERT');
        giveIdentities(into.table, rows, into.givesIdentity, running);
        insertRows(into.table, rows, writing);
        finishWriting(writing);
        return;
      }
      // The columns are announced even when there are no rows, so the client gets an empty result
      // instead of none. An item without a type is announced as int.
      running.output.columns(
        items.map((item): ResultColumn => ({
          name: item.name,
          type: item.type ?? { name: 'int' },
          nullable: item.nullable,
        })),
      );
      for (const row of rows) running.output.row(row);
    },
  };
}

type Item = Checked & { name: string };

function checkItems(
  clause: OutputClause,
  table: TableInfo,
  events: Event[],
  context: CompileContext,
): Item[] {
  const scope = newScope(context);
  // Builds a table for the scope whose columns are parameters instead of stored columns, which is
  // how INSERTED.x becomes a bound value.
  const image = (name: string, prefix: string): ScopeTable => ({
    name,
    qualifiers: [],
    row: null,
    columns: table.columns.map((column) => ({
      name: column.name,
      type: column.type,
      // INSERTED is empty for a deleted row of MERGE, and the other way round.
      nullable: column.nullable || events.length > 1,
      sql: `@${prefix}${column.id}`,
    })),
  });
  // An insert sees only INSERTED, a delete only DELETED, an update both. A mix of insert and
  // delete also brings in both, and then their columns count as nullable.
  if (events.some((event) => event !== 'delete')) scope.tables.push(image('INSERTED', '$i'));
  if (events.some((event) => event !== 'insert')) scope.tables.push(image('DELETED', '$d'));

  return clause.items.flatMap((item): Item[] => {
    if (item.kind === 'assign') throw new SqlError(102, "Incorrect syntax near '='.", 15);
    if (item.kind === 'item') {
      const { expression } = item;
      if (expression.kind === 'column' && expression.path.length === 1) {
        throw missingColumn(expression.path[0]!); // only INSERTED and DELETED have columns here
      }
      // The result column takes the alias, else the last part of the path, so INSERTED.Id is
      // called Id. Other expressions without an alias have an empty name.
      const named = expression.kind === 'column' ? expression.path[expression.path.length - 1]! : '';
      return [{ ...checkExpression(expression, scope), name: item.alias ?? named }];
    }
    // Only the last part of the prefix counts, in whatever case. A bare star has no prefix,
    // matches neither image and is refused below with '*' in the message.
    const of = item.of?.[item.of.length - 1]?.toLowerCase();
    const source = scope.tables.find((each) => each.name.toLowerCase() === of);
    if (!source) {
      throw new SqlError(
        107,
        `The column prefix '${item.of?.join('.') ?? '*'}' does not match with a table name or alias name used in the query.`,
        15,
      );
    }
    // The star gives the image's columns in table order, each already a checked item with type and
    // SQL.
    return source.columns.map((column) => ({ ...column, name: column.name }));
  });
}

/**
 * Settles which target column each item goes to and builds the texts of a whole target row from
 * that. Targets that cannot take the rows are refused at compile time, before anything is written.
 */
function intoTable(into: NonNullable<OutputClause['into']>, items: Item[], context: CompileContext) {
  const table = requireSource(into.target, context);
  if (table.kind === 'view') {
    throw new SqlError(330, `The target '${table.name}' of the OUTPUT INTO clause cannot be a view.`);
  }
  if (table.triggers.length) {
    throw new SqlError(
      331,
      `The target table '${table.name}' of the OUTPUT INTO clause cannot have any enabled triggers.`,
    );
  }
  if (table.foreignKeys.length) {
    throw new SqlError(
      332,
      `The target table '${table.name}' of the OUTPUT INTO clause cannot be on either side of a (primary key, foreign key) relationship. Found reference constraint '${table.foreignKeys[0]!.name}'.`,
    );
  }
  // Without a column list the identity column is skipped, so a table of three columns with one
  // identity expects two items.
  const columns = into.columns
    ? into.columns.map((name) => {
        const column = findColumn(table, name);
        if (!column) throw missingColumn(name);
        return column;
      })
    : table.columns.filter((column) => !column.identity);
  // Has to precede the pairing below, which takes for granted that there is a column for every
  // item.
  if (columns.length !== items.length) {
    throw wrongColumnCount();
  }
  // Items and columns are paired by position, then stored by column id as `newRowSql` expects.
  const given = new Map(
    items.map((item, at) => {
      const column = columns[at]!;
      return [column.id, convertTo(item, column.type, { table: table.name, column: column.name }).sql];
    }),
  );
  // `givesIdentity` can only be true with a column list, and later tells `giveIdentities` whether
  // to draw numbers or accept them.
  return {
    table,
    values: newRowSql(table, given, context),
    givesIdentity: columns.some((column) => column.identity),
  };
}
