/**
 * The databases of one data folder: `<name>.mdf` is the SQLite file of each, and master knows them all. What a
 * crash left half-made or half-dropped is cleared away at the next start.
 */
import { existsSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type Sqlite from 'better-sqlite3';
import { sameName } from '../../check/catalogue.ts';
import type { OpenDatabase } from '../../context.ts';
import { SqlError } from '../../types.ts';
import { createStorage, openCatalogue } from '../storage.ts';
import { sqliteFailure } from './failures.ts';
import { fileNameOf, makeLasting, openFile } from './files.ts';
import { openLogins, type Logins } from './logins.ts';
import { registerServer } from './sql.ts';

export interface DatabaseRow {
  id: number;
  name: string;
  path: string;
  /** What the file's data is called inside; a restored copy keeps the name of its source. */
  logical: string;
  owner: string;
  /** `making` and `dropping` last for one statement only. */
  state: 'online' | 'making' | 'dropping';
  access: 'multi_user' | 'single_user';
}

const systemDatabases = ['master', 'tempdb', 'model', 'msdb'];
const firstUserId = 5;

export type Databases = ReturnType<typeof openDatabases>;

function removeDatabaseFiles(path: string): void {
  for (const ending of ['', '-wal', '-shm']) rmSync(path + ending, { force: true });
}

export function openDatabases(folder: string) {
  const open = new Map<string, OpenDatabase>();
  const damaged = new Set<string>();
  let openings = 0;

  const masterPath = join(folder, 'master.mdf');
  // SQL functions look things up here while a statement of master's own connection runs.
  const register = openFile(masterPath, false);
  createStorage(register);
  register.exec(
    `create table if not exists "$databases" (
       id integer primary key, name text not null collate nocase unique, path text not null,
       logical text not null, owner text not null, state text not null, access text not null)`,
  );
  const logins: Logins = openLogins(register);
  const rows = register
    .prepare<[], DatabaseRow>('select * from "$databases" order by id')
    .safeIntegers(false);
  const byName = register
    .prepare<[string], DatabaseRow>('select * from "$databases" where name = ?')
    .safeIntegers(false);
  const setState = register.prepare('update "$databases" set state = ? where name = ?');
  const forget = register.prepare('delete from "$databases" where name = ?');

  const self = {
    folder,
    logins,
    openFile: open,

    /** The system's own and the users', as sys.databases lists them. */
    list(): (Pick<DatabaseRow, 'id' | 'name' | 'path' | 'logical' | 'owner'> & { state: string })[] {
      const system = systemDatabases.map((name, place) => ({
        id: place + 1,
        name,
        path: join(folder, `${name}.mdf`),
        logical: name,
        owner: 'sa',
        state: 'ONLINE',
      }));
      const users = rows.all().filter((row) => row.state === 'online');
      return [
        ...system,
        ...users.map((row) => ({
          ...row,
          state: damaged.has(row.name) ? 'SUSPECT' : existsSync(row.path) ? 'ONLINE' : 'RECOVERY_PENDING',
        })),
      ];
    },

    row(name: string): DatabaseRow | null {
      const row = byName.get(name);
      return row?.state === 'online' ? row : null;
    },

    /** The system's databases are everybody's, the others their owners' and the administrators'. */
    mayUse(login: string, name: string): boolean {
      const row = self.row(name);
      return !row || sameName(row.owner, login) || logins.isMember('sysadmin', login) === 1;
    },

    /** Opens at need. Null: no such database; 945: its file is missing or damaged. */
    find(name: string): OpenDatabase | null {
      const key = name.toLowerCase();
      const known = open.get(key);
      if (known) return known;
      const row = self.row(name);
      if (!row) return null;
      try {
        const sqlite = openFile(row.path);
        try {
          const database = keep(row.id, row.name, row.path, sqlite);
          damaged.delete(row.name);
          return database;
        } catch (error) {
          sqlite.close();
          throw error;
        }
      } catch (error) {
        if (existsSync(row.path)) damaged.add(row.name);
        console.error(
          `Database '${row.name}' (${row.path}): ${error instanceof Error ? error.message : error}`,
        );
        throw new SqlError(
          945,
          `Database '${row.name}' cannot be opened due to inaccessible files or insufficient memory or disk space. See the SQL Server errorlog for details.`,
        );
      }
    },

    create(name: string, owner: string): void {
      const path = join(folder, `${fileNameOf(name)}.mdf`);
      self.enter(name, path, name, owner);
      try {
        const sqlite = openFile(path, false);
        try {
          sqlite.transaction(() => {
            createStorage(sqlite);
            sqlite.exec('create table "$file" (logical text not null)');
            sqlite.prepare('insert into "$file" values (?)').run(name);
          })();
        } finally {
          sqlite.close();
        }
        self.confirm(name);
      } catch (error) {
        self.withdraw(name);
        throw sqliteFailure(error, name);
      }
    },

    /** Takes the name and the place of a database whose file comes next; then `confirm` or `withdraw` it. */
    enter(name: string, path: string, logical: string, owner: string): void {
      if (systemDatabases.includes(name.toLowerCase()) || byName.get(name)) {
        throw new SqlError(1801, `Database '${name}' already exists. Choose a different database name.`);
      }
      if (existsSync(path)) {
        throw new SqlError(5170, `Cannot create file '${path}' because it already exists.`);
      }
      if (!existsSync(dirname(path))) {
        throw new SqlError(
          5133,
          `Directory lookup for the file "${path}" failed with the operating system error 2(The system cannot find the path specified.).`,
        );
      }
      register
        .prepare(
          `insert into "$databases" (id, name, path, logical, owner, state, access)
           values (?, ?, ?, ?, ?, 'making', 'multi_user')`,
        )
        .run(nextId(), name, path, logical, owner);
    },

    confirm(name: string): void {
      makeLasting(byName.get(name)!.path);
      setState.run('online', name);
    },

    withdraw(name: string): void {
      self.close(name);
      removeDatabaseFiles(byName.get(name)!.path);
      forget.run(name);
    },

    /** Nobody uses it any more. */
    drop(name: string): void {
      const row = byName.get(name)!;
      self.close(name);
      setState.run('dropping', name);
      removeDatabaseFiles(row.path);
      forget.run(name);
      damaged.delete(row.name);
    },

    /** Closes the file; the next use opens it again. */
    close(name: string): void {
      const database = open.get(name.toLowerCase());
      if (!database || database.name === 'master') return;
      open.delete(name.toLowerCase());
      database.sqlite.close();
    },

    setOwner(name: string, owner: string): void {
      register.prepare('update "$databases" set owner = ? where name = ?').run(owner, name);
    },

    setAccess(name: string, access: DatabaseRow['access']): void {
      register.prepare('update "$databases" set access = ? where name = ?').run(access, name);
    },

    closeAll(): void {
      for (const { sqlite } of open.values()) {
        if (sqlite.inTransaction) sqlite.exec('rollback');
        sqlite.pragma('wal_checkpoint(truncate)');
        sqlite.close();
      }
      open.clear();
      register.close();
    },
  };

  function nextId(): number {
    const used = new Set(rows.all().map((row) => row.id));
    let id = firstUserId;
    while (used.has(id)) id++;
    return id;
  }

  function keep(id: number, name: string, path: string, sqlite: Sqlite.Database): OpenDatabase {
    registerServer(sqlite, self);
    const catalogue = openCatalogue(sqlite, name);

    const database: OpenDatabase = {
      id,
      name,
      path,
      sqlite,
      opening: ++openings,
      catalogue,
    };
    open.set(name.toLowerCase(), database);
    return database;
  }

  for (const row of rows.all()) {
    if (row.state === 'online') continue;
    removeDatabaseFiles(row.path);
    forget.run(row.name);
  }
  keep(1, 'master', masterPath, openFile(masterPath));
  return self;
}
