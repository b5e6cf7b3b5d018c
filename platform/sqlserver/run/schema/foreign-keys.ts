/** What a new foreign key must satisfy: its table, a key there, equal types, and one road of cascades. */
import {
  columnById,
  findColumn,
  sameName,
  type ForeignKeyInfo,
  type TableInfo,
} from '../../check/catalogue.ts';
import { findObject, settleName } from '../../check/names.ts';
import type { CompileContext } from '../../context.ts';
import type { TableConstraint } from '../../tree/nodes.ts';
import { SqlError } from '../../types.ts';
import { refusal } from './refusal.ts';

type Definition = Extract<TableConstraint, { kind: 'foreign-key' }>;

/**
 * Checks the definition and returns the record without storing anything; withConstraint appends it
 * to the table. The order of the checks decides which error a definition with several faults gets.
 */
export function foreignKey(
  table: TableInfo,
  definition: Definition,
  { id, name }: { id: number; name: string },
  context: CompileContext,
): ForeignKeyInfo {
  // The target as the user wrote it, for use in messages.
  const written = definition.target.parts.join('.');
  const target = targetTable(table, definition, context);
  if (!target) throw refusal(1767, `Foreign key '${name}' references invalid table '${written}'.`);

  const columns = definition.columns.map((column) => {
    const found = findColumn(table, column);
    if (found) return found;
    throw refusal(
      1769,
      `Foreign key '${name}' references invalid column '${column}' in referencing table '${table.name}'.`,
    );
  });
  const primary = target.indexes.find((index) => index.kind === 'primary-key');
  if (!definition.targetColumns && !primary) {
    throw refusal(
      1773,
      `Foreign key '${name}' has implicit reference to object '${written}' which does not have a primary key defined on it.`,
    );
  }
  // Without a column list the key points at the target's primary key, with columns in the order of
  // that key. The check above makes sure there is one.
  const targetColumns = definition.targetColumns
    ? definition.targetColumns.map((column) => {
        const found = findColumn(target, column);
        if (found) return found;
        throw refusal(
          1770,
          `Foreign key '${name}' references invalid column '${column}' in referenced table '${written}'.`,
        );
      })
    : primary!.columns.map(({ column }) => columnById(target, column));
  if (columns.length !== targetColumns.length) {
    throw refusal(
      8139,
      `Number of referencing columns in foreign key differs from number of referenced columns, table '${table.name}'.`,
    );
  }
  const wanted = targetColumns.map((column) => column.id);
  // The referenced columns must be exactly those of a unique index, in any order: a unique index
  // on (a, b) serves a reference to (b, a), but not one to (a) alone. A filtered index doesn't
  // count, since it says nothing about rows outside its filter.
  const hasKey = target.indexes.some(
    (index) =>
      index.unique &&
      index.filterText === null &&
      index.columns.length === wanted.length &&
      index.columns.every(({ column }) => wanted.includes(column)),
  );
  if (!hasKey) {
    throw refusal(
      1776,
      `There are no primary or candidate keys in the referenced table '${written}' that match the referencing column list in the foreign key '${name}'.`,
    );
  }
  // Columns are paired by position. Lengths may differ, so NVARCHAR(20) can refer to NVARCHAR(50),
  // but NUMERIC must agree in full: NUMERIC(10, 2) against NUMERIC(12, 2) is refused.
  columns.forEach((column, position) => {
    const other = targetColumns[position]!;
    const pair = `Column '${written}.${other.name}' is not the same`;
    const end = `as referencing column '${table.name}.${column.name}' in foreign key '${name}'.`;
    if (column.type.name !== other.type.name) throw refusal(1778, `${pair} data type ${end}`);
    if (column.type.name === 'numeric' && JSON.stringify(column.type) !== JSON.stringify(other.type)) {
      throw refusal(1753, `${pair} length or scale ${end}`);
    }
  });
  if (definition.onUpdate !== 'no action') {
    throw new SqlError(102, `Incorrect syntax near 'ON UPDATE': only NO ACTION is supported there.`, 15);
  }
  // Deleting a referenced row would write NULL into all referencing columns, so each of them must
  // take it.
  if (definition.onDelete === 'set null' && columns.some((column) => !column.nullable)) {
    throw refusal(
      1761,
      `Cannot create the foreign key "${name}" with the SET NULL referential action, because one or more referencing columns are not nullable.`,
    );
  }
  // `columns` and `targetColumns` belong together by position and must keep the same order.
  const key: ForeignKeyInfo = {
    id,
    name,
    tableId: table.id,
    targetId: target.id,
    columns: columns.map((column) => column.id),
    targetColumns: wanted,
    onDelete: definition.onDelete,
    onUpdate: definition.onUpdate,
    disabled: false,
  };
  // Only a key that changes rows on deletion can add a road, so NO ACTION skips the search.
  if (key.onDelete !== 'no action' && doublesCascade(table, key, context)) {
    throw refusal(
      1785,
      `Introducing FOREIGN KEY constraint '${name}' on table '${table.name}' may cause cycles or multiple cascade paths. Specify ON DELETE NO ACTION or ON UPDATE NO ACTION, or modify other FOREIGN KEY constraints.`,
    );
  }
  return key;
}

function targetTable(table: TableInfo, definition: Definition, context: CompileContext): TableInfo | null {
  const { target } = definition;
  // A reference to the table itself is answered with the record at hand, because a table being
  // created isn't in the catalogue yet and its new keys are known only here.
  if (target.parts.length < 3 && sameName(target.parts[target.parts.length - 1]!, table.name)) return table;
  const found = findObject(target, context);
  // Something that isn't a table, or a table in tempdb, is reported by the caller as an invalid
  // table, like a name that isn't found.
  if (found?.kind !== 'table' || found.database === 'tempdb') return null;
  if (settleName(target, context).database.name !== table.database) {
    throw refusal(
      1763,
      `Cross-database foreign key references are not supported. Foreign key '${target.parts.join('.')}'.`,
    );
  }
  return found;
}

/**
 * Whether one deletion could then reach a table on two roads, or come back to where it began. Keys that set NULL
 * count like those that delete.
 */
function doublesCascade(table: TableInfo, added: ForeignKeyInfo, context: CompileContext): boolean {
  // Keys of other tables come from the catalogue, but those of this table from the record passed
  // in, which may hold keys added earlier in the same statement. Edges run from the referenced
  // table to the referencing one, the way a deletion travels.
  const database = context.findDatabase(table.database) ?? context.database;
  const edges = [
    ...database.catalogue
      .objects()
      .flatMap((object) => (object.kind === 'table' && object.id !== table.id ? object.foreignKeys : [])),
    ...table.foreignKeys,
  ]
    .filter((key) => key.onDelete !== 'no action')
    .map((key) => ({ from: key.targetId, to: key.tableId }));
  // The new key is not among the edges. If a table that leads to its target already reaches one
  // that lies behind its own table, the key would add a second road or close a circle. With A to B
  // and A to C in place, adding B to C is refused: A leads to B and already reaches C. A key from
  // a table to itself is refused too, as each set contains its own start.
  const above = reach(added.targetId, edges, 'to', 'from');
  const below = reach(added.tableId, edges, 'from', 'to');
  for (const start of above) {
    const reached = reach(start, edges, 'from', 'to');
    for (const end of below) if (reached.has(end)) return true;
  }
  return false;
}

function reach(
  start: number,
  edges: { from: number; to: number }[],
  along: 'from' | 'to',
  other: 'from' | 'to',
): Set<number> {
  // A Set's loop also visits members added while it runs, so this walks on until nothing new turns
  // up. Places already in the set aren't added twice, which makes it end even on circles.
  const reached = new Set([start]);
  for (const place of reached) {
    for (const edge of edges) if (edge[along] === place) reached.add(edge[other]);
  }
  return reached;
}
