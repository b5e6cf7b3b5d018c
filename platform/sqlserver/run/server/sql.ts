/** What SQL texts can ask about the server itself: its databases, their files and its logins. */
import type Sqlite from 'better-sqlite3';
import { logFileOf, pagesOf } from './files.ts';

export interface ServerFacts {
  logins: {
    idOf(name: string): number | null;
    isMember(role: string, name: string): 0 | 1 | null;
  };
  list(): { id: number; name: string; path: string; logical: string; owner: string; state: string }[];
}

type Value = string | bigint | number | null;
/**
 * Trailing spaces don't count, as in SQL Server's own comparisons: 'books ' finds books.
 */
const text = (value: Value): string => String(value).trimEnd();

export function registerServer(sqlite: Sqlite.Database, databases: ServerFacts): void {
  const { logins } = databases;
  // Four bytes, highest first: id 257 becomes 00 00 01 01. An owner who has no login any more is
  // shown as principal 1.
  const ownerId = (owner: string): Buffer => {
    const id = Buffer.alloc(4);
    id.writeUInt32BE(logins.idOf(owner) ?? 1);
    return id;
  };

  // A table without storage: each scan calls rows and so sees the databases as they are then.
  // Values are yielded in the order of the columns.
  sqlite.table('server_databases', {
    columns: ['database_id', 'name', 'state_desc', 'owner_sid'],
    *rows() {
      for (const { id, name, state, owner } of databases.list())
        yield [BigInt(id), name, state, ownerId(owner)];
    },
  });
  sqlite.table('server_files', {
    columns: ['database_id', 'file_id', 'type', 'type_desc', 'name', 'physical_name', 'size'],
    *rows() {
      for (const { id, logical, path } of databases.list()) {
        yield [BigInt(id), 1n, 0n, 'ROWS', logical, path, BigInt(pagesOf(path))];
        // The name is the one SQL Server would show, the size is that of SQLite's log. Where that
        // log is missing, pagesOf gives 0.
        yield [BigInt(id), 2n, 1n, 'LOG', `${logical}_log`, logFileOf(path), BigInt(pagesOf(`${path}-wal`))];
      }
    },
  });

  // Not deterministic, because databases and logins change between calls. Integers arrive as
  // bigint and are returned as bigint, since better-sqlite3 would hand a plain number to SQLite as
  // a floating-point value.
  const options = { deterministic: false, safeIntegers: true };
  sqlite.function('server_database_id', options, (name: Value) => {
    if (name === null) return null;
    const wanted = text(name).toLowerCase();
    const found = databases.list().find((one) => one.name.toLowerCase() === wanted);
    return found ? BigInt(found.id) : null;
  });
  sqlite.function('server_database_name', options, (id: Value) => {
    return databases.list().find((one) => one.id === Number(id))?.name ?? null;
  });
  sqlite.function('server_login_id', options, (name: Value) => {
    const id = name === null ? null : logins.idOf(text(name));
    return id === null ? null : BigInt(id);
  });
  sqlite.function('server_role_member', options, (role: Value, login: Value) => {
    if (role === null || login === null) return null;
    const member = logins.isMember(text(role), text(login));
    // NULL for an unknown role or login stays apart from 0 for one that isn't a member.
    return member === null ? null : BigInt(member);
  });
}
