/** What a name of one to four parts means inside a batch, and how SQLite calls it there. */
import type { CompileContext, OpenDatabase } from '../context.ts';
import type { ObjectName } from '../tree/nodes.ts';
import { SqlError } from '../types.ts';
import { quote, type CatalogueObject, type TableInfo } from './catalogue.ts';

export interface ResolvedName {
  database: OpenDatabase;
  schema: string;
  name: string;
}

/** Settles database and schema. A name of four parts would be another server's: refused with 7202. */
export function settleName(name: ObjectName, context: CompileContext): ResolvedName {
  const parts = name.parts;
  if (parts.length > 3) {
    throw new SqlError(
      7202,
      `Could not find server '${parts[0]}' in sys.servers. Verify that the correct server name was specified.`,
    );
  }
  const last = parts[parts.length - 1]!;
  const schema = (parts.length > 1 ? parts[parts.length - 2] : '') || 'dbo';
  const databaseName = parts.length === 3 ? parts[0]! : '';
  const database = databaseName ? context.findDatabase(databaseName) : context.database;
  if (!database) throw missingObject(name);
  return { database, schema, name: last };
}

/**
 * The table, view or sequence that a name means, or null: table variables and #tables of the batch, INSERTED and
 * DELETED of the running trigger, else an object of the schema dbo.
 */
export function findObject(name: ObjectName, context: CompileContext): CatalogueObject | null {
  const last = name.parts[name.parts.length - 1]!;
  const key = last.toLowerCase();
  if (name.parts.length === 1) {
    if (key.startsWith('@')) return context.tables.get(key) ?? null;
    if (context.changed && key === 'inserted') return context.changed.inserted;
    if (context.changed && key === 'deleted') return context.changed.deleted;
  }
  if (key.startsWith('#')) return context.session.temporary.get(key) ?? null;
  if (name.parts.length === 3 && name.parts[0] && !context.findDatabase(name.parts[0])) return null;
  const settled = settleName(name, context);
  return settled.schema.toLowerCase() === 'dbo' ? settled.database.catalogue.find(settled.name) : null;
}

export function missingObject(name: ObjectName): SqlError {
  return new SqlError(208, `Invalid object name '${name.parts.join('.')}'.`);
}

/** A table or view that must be there: 208 without it. A table variable that was not declared is 1087. */
export function requireSource(name: ObjectName, context: CompileContext) {
  const found = findObject(name, context);
  if (found && found.kind !== 'sequence') return found;
  if (!found && name.parts.length === 1 && name.parts[0]!.startsWith('@')) {
    throw new SqlError(1087, `Must declare the table variable "${name.parts[0]}".`, 15);
  }
  throw missingObject(name);
}

/** The table's quoted name in SQLite on the connection of the batch. Columns are called quote(column.name). */
export function tableSql(table: TableInfo, context: CompileContext): string {
  return `${schemaSql(table, context)}.${quote(table.storedAs)}`;
}

/** What stands before the names of the table and its indexes. */
export function schemaSql(table: TableInfo, context: CompileContext): string {
  if (table.database === 'tempdb') return 'temp';
  return quote(context.schemaOf(databaseOf(table, context)));
}

export function databaseOf(table: { database: string }, context: CompileContext): OpenDatabase {
  if (table.database === context.database.name || table.database === 'tempdb') return context.database;
  const database = context.findDatabase(table.database);
  if (!database) throw new SqlError(911, `Database '${table.database}' does not exist.`);
  return database;
}

/** The parts of a name inside a text: `[dbo].[my notes]`, `dbo.notes`, `"notes"`. */
export function nameParts(text: string): string[] {
  const parts = text.trim().match(/\[(?:[^\]]|\]\])*\]|"(?:[^"]|"")*"|[^."[]+|(?<=\.)(?=\.)/g) ?? [''];
  return parts.map((part) => {
    if (part.startsWith('[')) return part.slice(1, -1).replaceAll(']]', ']');
    return part.startsWith('"') ? part.slice(1, -1).replaceAll('""', '"') : part.trim();
  });
}

/** SQLite and the catalogue keep some names for themselves; a column called `_rowid_` would even pass for the row. */
export function refuseOwnName(name: string): void {
  if (!/^(?:sqlite_|\$|~\d|_rowid_$)/i.test(name)) return;
  throw new SqlError(102, `Incorrect syntax near '${name}': this server keeps that name for itself.`, 15);
}

/** What is changed and waited for in place of an object's rows when only its definition counts. */
export function definitionOf(name: string): string {
  return `definition of ${name}`;
}
