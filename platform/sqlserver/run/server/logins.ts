/** Logins of the server. Passwords are kept as salted scrypt only. */
import { createHmac, randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import type Sqlite from 'better-sqlite3';
import { SqlError } from '../../types.ts';

/**
 * The type arguments pick the form of scrypt without options, as promisify can't choose among
 * overloads. The work runs off the main thread, so other sessions go on meanwhile.
 */
const derive = promisify<string, Buffer, number, Buffer>(scrypt);
/**
 * Also the length of each stored hash: timingSafeEqual throws on unequal lengths, so another value
 * here would make isRight fail for the logins already kept.
 */
const keyLength = 32;

/**
 * Salt and hash are both null for a login without a password. Roles stand in one text, parted by
 * single spaces.
 */
interface LoginRow {
  id: bigint;
  name: string;
  salt: Buffer | null;
  hash: Buffer | null;
  enabled: bigint;
  roles: string;
}

export type Logins = ReturnType<typeof openLogins>;

const serverRoles = ['sysadmin', 'securityadmin', 'serveradmin', 'processadmin', 'dbcreator', 'bulkadmin'];

export function openLogins(master: Sqlite.Database) {
  master.exec(
    `create table if not exists "$logins" (
       id integer primary key, name text not null collate nocase unique, salt blob, hash blob,
       enabled integer not null, roles text not null)`,
  );
  // Prepared once and after the table is made, since SQLite refuses to prepare a statement on a
  // missing table. The column's nocase makes 'SA' find 'sa'.
  const find = master.prepare<[string], LoginRow>('select * from "$logins" where name = ?');
  /** Passwords that were right, as digests of this run: a pool signs in often, and scrypt is slow by design. */
  const known = new Map<string, Buffer>();
  const runKey = randomBytes(32);
  // The zero character keeps name and password apart: without it 'ab' with 'c' and 'a' with 'bc'
  // would give one digest.
  const digest = (name: string, password: string): Buffer =>
    createHmac('sha256', runKey).update(`${name.toLowerCase()}\0${password}`).digest();

  return {
    idOf(name: string): number | null {
      const row = find.get(name);
      return row ? Number(row.id) : null;
    },

    nameOf(id: number): string | null {
      const row = master
        .prepare<[number], { name: string }>('select name from "$logins" where id = ?')
        .get(id);
      return row?.name ?? null;
    },

    /** NULL for a role or login that doesn't exist, as IS_SRVROLEMEMBER answers. */
    isMember(role: string, name: string): 0 | 1 | null {
      // A sysadmin counts as a member of each known role: roles 'sysadmin' asked for 'dbcreator'
      // give 1, roles 'dbcreator' asked for 'sysadmin' give 0.
      const row = find.get(name);
      if (!row || !serverRoles.includes(role.toLowerCase())) return null;
      const roles = row.roles.split(' ');
      return roles.includes('sysadmin') || roles.includes(role.toLowerCase()) ? 1 : 0;
    },

    async isRight(name: string, password: string): Promise<boolean> {
      const row = find.get(name);
      // Read from the table at each call and before the remembered digests, so a disabled login is
      // refused at once even if its password was right earlier.
      if (!row?.hash || !row.salt || !row.enabled) return false;
      const given = digest(name, password);
      // Filed under the stored spelling of the name, so that sign-ins in other cases share one
      // entry and setPassword finds it.
      const before = known.get(row.name);
      if (before && timingSafeEqual(before, given)) return true;
      const right = timingSafeEqual(await derive(password, row.salt, keyLength), row.hash);
      if (right) known.set(row.name, given);
      return right;
    },

    // Kept apart from create and setPassword, which write without waiting: the slow part is done
    // before a caller begins to change the table.
    async deriveKey(password: string): Promise<{ salt: Buffer; hash: Buffer }> {
      const salt = randomBytes(16);
      return { salt, hash: await derive(password, salt, keyLength) };
    },

    /** Without a key nobody signs in with a password. */
    create(name: string, key: { salt: Buffer; hash: Buffer } | null, roles = ''): void {
      if (find.get(name)) throw new SqlError(15025, `The server principal '${name}' already exists.`);
      master
        .prepare('insert into "$logins" (id, name, salt, hash, enabled, roles) values (?, ?, ?, ?, 1, ?)')
        .run(nextId(), name, key?.salt ?? null, key?.hash ?? null, roles);
    },

    setPassword(name: string, key: { salt: Buffer; hash: Buffer }): void {
      requireLogin(name);
      // Without this the old password would still pass by its remembered digest.
      known.delete(find.get(name)!.name);
      master.prepare('update "$logins" set salt = ?, hash = ? where name = ?').run(key.salt, key.hash, name);
    },

    enable(name: string, enabled: boolean): void {
      requireLogin(name);
      master.prepare('update "$logins" set enabled = ? where name = ?').run(enabled ? 1 : 0, name);
    },

    isEnabled: (name: string): boolean => find.get(name)?.enabled === 1n,

    addRole(name: string, role: string): void {
      const row = requireLogin(name);
      if (!serverRoles.includes(role.toLowerCase())) {
        throw new SqlError(
          15151,
          `Cannot alter the server role '${role}', because it does not exist or you do not have permission.`,
        );
      }
      // An empty text splits into one empty part; the filter drops it, so the first role is stored
      // without a leading space. The set makes a repeated role harmless.
      const roles = new Set(row.roles.split(' ').filter(Boolean)).add(role.toLowerCase());
      master.prepare('update "$logins" set roles = ? where name = ?').run([...roles].join(' '), name);
    },

    requireLogin,
  };

  function requireLogin(name: string): LoginRow {
    const row = find.get(name);
    if (row) return row;
    throw new SqlError(
      15151,
      `Cannot alter the login '${name}', because it does not exist or you do not have permission.`,
    );
  }

  /** `sa` is principal 1 on every server; others begin above the system's own. */
  function nextId(): bigint {
    // An aggregate without grouping gives one row even for an empty table, with null in it. So ids
    // run 1, then 257, then 258.
    const last = master.prepare<[], { id: bigint | null }>('select max(id) as id from "$logins"').get()!.id;
    return last === null ? 1n : last < 256n ? 257n : last + 1n;
  }
}
