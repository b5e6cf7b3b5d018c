/** What SQL texts ask about the objects of a database. */
import type Sqlite from 'better-sqlite3';
import { findColumn, sameName, type CatalogueObject } from '../check/catalogue.ts';
import { findObject, nameParts } from '../check/names.ts';
import { bytesOf } from '../values/types.ts';
import type { CompileContext } from '../context.ts';
import { runningContext } from './bindings.ts';

/**
 * Each function asks runningContext() when it is called, not when it is registered, so one
 * registration serves whichever statement is running. With safeIntegers set, ids arrive as bigint
 * and leave as BigInt, while the catalogue works with plain numbers in between.
 */
export function registerSessionFunctions(sqlite: Sqlite.Database): void {
  // Asked once for a statement, so that the catalogue's indexes serve.
  const options = { safeIntegers: true, deterministic: true };
  // The type filter is trimmed and put in capitals, so ' u ' matches 'U'. A null type means no
  // filter, but a null name gives null at once.
  sqlite.function('object_id', options, (name: string | null, type: string | null) => {
    const id = name === null ? null : objectId(name, type?.trim().toUpperCase() ?? null, runningContext());
    return id === null ? null : BigInt(id);
  });
  sqlite.function('object_name', options, (id: bigint | null) => {
    return id === null ? null : objectName(Number(id), runningContext());
  });
  // A sequence, an unknown table, an unknown column and a null argument all give null rather than
  // an error.
  sqlite.function('col_length', options, (table: string | null, column: string | null) => {
    const found = table === null || column === null ? null : findByText(table, runningContext());
    if (!found || found.kind === 'sequence') return null;
    const type = findColumn(found, column!.trim())?.type;
    if (!type) return null;
    const bytes = bytesOf(type);
    // BigInt(Infinity) would throw, so a type without a bound on its bytes is answered with -1.
    return bytes === Infinity ? -1n : BigInt(bytes);
  });
}

/**
 * The same codes stand in `$objects.type`. Constraints and triggers get theirs in partsOf.
 */
const typeCodes: Record<CatalogueObject['kind'], string> = { table: 'U', view: 'V', sequence: 'SO' };

function objectId(text: string, type: string | null, context: CompileContext): number | null {
  const found = findByText(text, context);
  // An object found under the name settles the answer: when its type differs from the one asked
  // for, the result is null and the constraints aren't searched.
  if (found) return type === null || typeCodes[found.kind] === type ? found.id : null;
  // Constraints and triggers are looked up by the last part of the name alone, in the running
  // database. holderOf leads to the table that holds the name, and partsOf then gives the id and
  // type of the part itself.
  const name = nameParts(text).at(-1)!;
  const holder = context.database.catalogue.holderOf(name);
  const part = holder && partsOf(holder).find((each) => sameName(each.name, name));
  return part && (type === null || part.type === type) ? part.id : null;
}

function objectName(id: number, context: CompileContext): string | null {
  const { catalogue } = context.database;
  // Kept as a function because it lists the parts of every object; it runs only when no table,
  // view or sequence has the id.
  const part = () =>
    catalogue
      .objects()
      .flatMap(partsOf)
      .find((each) => each.id === id);
  return catalogue.byId(id)?.name ?? part()?.name ?? null;
}

/** Constraints and triggers: objects of their own by name and id. */
function partsOf(table: CatalogueObject): { id: number; name: string; type: string }[] {
  if (table.kind !== 'table') return [];
  const as = (type: string) => (part: { id: number; name: string }) => ({
    id: part.id,
    name: part.name,
    type,
  });
  // Indexes with constraintId 0 are plain ones: they have no object id, so neither their id nor
  // their name can be asked for here.
  return [
    ...table.triggers.map(as('TR')),
    ...table.foreignKeys.map(as('F')),
    ...table.checks.map(as('C')),
    ...table.columns.flatMap((column) => (column.default ? [column.default] : [])).map(as('D')),
    ...table.indexes
      .filter((index) => index.constraintId !== 0)
      .map(({ constraintId: id, name, kind }) => ({ id, name, type: kind === 'primary-key' ? 'PK' : 'UQ' })),
  ];
}

function findByText(text: string, context: CompileContext): CatalogueObject | null {
  const parts = nameParts(text);
  // A name of four parts or more is answered as not found, without reaching findObject.
  return parts.length > 3 ? null : findObject({ at: 0, parts }, context);
}
