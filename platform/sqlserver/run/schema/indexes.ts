/** CREATE, DROP and rebuilding of indexes. */
import { columnById, findColumn, sameName, type TableInfo } from '../../check/catalogue.ts';
import { checkCondition } from '../../check/condition.ts';
import { databaseOf, findObject, tableSql } from '../../check/names.ts';
import type { ExecutionContext } from '../../context.ts';
import type { ObjectName, SchemaStatement } from '../../tree/nodes.ts';
import { SqlError } from '../../types.ts';
import { assertIndexOptions } from '../writing/options.ts';
import { isIndexFilter } from './allowed.ts';
import { columnScope, normalText, withIndex } from './definition.ts';
import { createIndex, dropIndex } from './physical.ts';
import { storeOf } from './tables.ts';

/**
 * Carries out the index statements of a table in two places, the SQLite index and the table's
 * record. The statement is first checked against the record, then SQLite is changed through
 * createIndex or dropIndex, and the changed record goes to keepTable last, so an error from SQLite
 * leaves the record as it was. A rebuild touches SQLite alone. keepTable also serves the trigger
 * statements, because triggers are part of the same record.
 */
type Of<Kind extends SchemaStatement['kind']> = Extract<SchemaStatement, { kind: Kind }>;

/** Writes the changed record of a table, or keeps it with the session where the table is temporary. */
export function keepTable(table: TableInfo, context: ExecutionContext): void {
  // Session tables are filed under their lower-case name, the key that their creation uses too, so
  // the new record replaces the old one. No catalogue is written and nothing is marked as changed.
  if (table.database === 'tempdb') {
    context.session.temporary.set(table.name.toLowerCase(), table);
    return;
  }
  const database = databaseOf(table, context);
  database.catalogue.put(table, storeOf(database, context));
  context.markChanged(database, table.name);
}

export function createNamedIndex(statement: Of<'create-index'>, context: ExecutionContext): void {
  const written = statement.table.parts.join('.');
  const table = findObject(statement.table, context);
  if (table?.kind !== 'table') {
    throw new SqlError(
      1088,
      `Cannot find the object "${written}" because it does not exist or you do not have permissions.`,
    );
  }
  // An index name has to be unique only within its table; the same name on two tables is no
  // conflict.
  if (table.indexes.some((index) => sameName(index.name, statement.name))) {
    throw new SqlError(
      1913,
      `The operation failed because an index or statistics with name '${statement.name}' already exists on table '${written}'.`,
    );
  }
  const idOf = (name: string) => {
    const column = findColumn(table, name);
    if (column) return column.id;
    throw new SqlError(1911, `Column name '${name}' does not exist in the target table or view.`);
  };
  const columns = statement.columns.map((item) => ({ column: idOf(item.name), descending: item.descending }));
  // Compares column ids, not written names. With keys a, b, a the ids may be 1, 2, 1: the third
  // finds its first match at 0 instead of 2 and is refused.
  columns.forEach(({ column }, at) => {
    if (columns.findIndex((other) => other.column === column) === at) return;
    const { name } = columnById(table, column);
    throw new SqlError(
      1909,
      `Cannot use duplicate column names in index. Column name '${name}' listed more than once.`,
    );
  });
  // The form of the filter is tested first, then the session's options, then its columns and
  // types. The result of checkCondition goes unused: the call is there for the errors it throws,
  // and createIndex derives the SQL again.
  if (statement.where) {
    if (!isIndexFilter(statement.where)) {
      throw new SqlError(
        10735,
        `Incorrect WHERE clause for filtered index '${statement.name}' on table '${written}'.`,
      );
    }
    assertIndexOptions('CREATE INDEX', context);
    checkCondition(statement.where, columnScope(table, context));
  }
  // A constraintId of 0 marks an index that belongs to no constraint; dropNamedIndex and sp_rename
  // both go by it. With rowAddress false, createIndex does build an index in SQLite.
  const changed = withIndex(table, {
    name: statement.name,
    kind: 'index',
    constraintId: 0,
    unique: statement.unique,
    clustered: statement.clustered,
    rowAddress: false,
    columns,
    include: statement.include.map(idOf),
    filterText: statement.whereText === null ? null : normalText(statement.whereText),
  });
  // Relies on withIndex adding the new index at the end. Duplicate rows under a unique index make
  // this throw, which is why the record is kept only afterwards.
  createIndex(changed, changed.indexes[changed.indexes.length - 1]!, context);
  keepTable(changed, context);
}

export function dropNamedIndex(statement: Of<'drop-index'>, context: ExecutionContext): void {
  const written = `${statement.table.parts.join('.')}.${statement.name}`;
  const table = findObject(statement.table, context);
  const index =
    table?.kind === 'table' ? table.indexes.find((each) => sameName(each.name, statement.name)) : undefined;
  if (table?.kind !== 'table' || !index) {
    // IF EXISTS covers a missing table, an object of another kind and a missing index alike.
    if (statement.ifExists) return;
    throw new SqlError(
      3701,
      `Cannot drop the index '${written}', because it does not exist or you do not have permission.`,
      11,
    );
  }
  // An index with a constraint behind it must not go alone, or the constraint would stay in the
  // record with nothing to enforce it.
  if (index.constraintId) {
    const kind = index.kind === 'primary-key' ? 'PRIMARY KEY' : 'UNIQUE KEY';
    throw new SqlError(
      3723,
      `An explicit DROP INDEX is not allowed on index '${written}'. It is being used for ${kind} constraint enforcement.`,
    );
  }
  dropIndex(table, index, context);
  keepTable({ ...table, indexes: table.indexes.filter((each) => each !== index) }, context);
}

export function rebuildIndexes(statement: Of<'rebuild-indexes'>, context: ExecutionContext): void {
  const table = requireTable(statement.table, context);
  // A named index only has to exist: the reindex below is given the table and so rebuilds all its
  // indexes.
  if (statement.index !== null && !table.indexes.some((index) => sameName(index.name, statement.index!))) {
    throw new SqlError(2727, `Cannot find index '${statement.index}'.`, 11);
  }
  context.database.sqlite.exec(`reindex ${tableSql(table, context)}`);
}

export function requireTable(name: ObjectName, context: ExecutionContext): TableInfo {
  const table = findObject(name, context);
  if (table?.kind === 'table') return table;
  throw new SqlError(
    4902,
    `Cannot find the object "${name.parts.join('.')}" because it does not exist or you do not have permissions.`,
  );
}
