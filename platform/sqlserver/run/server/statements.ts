/** Statements about whole databases, backups, checks and logins. */
import type { Expression, ServerStatement } from '../../tree/nodes.ts';
import { waitFor, type Waiting } from '../../transactions.ts';
import { requireGrant, type WaitEnd } from '../../locks.ts';
import { SqlError } from '../../types.ts';
import { planValue } from '../query.ts';
import type { Running } from '../running.ts';
import { detachEverywhere } from './attach.ts';
import { backUp, restore } from './backup.ts';
import { runDbcc } from './dbcc.ts';
import { missingDatabase } from './failures.ts';

const texts = { name: 'nvarchar', length: 'max' } as const;

function textOf(expression: Expression, { context }: Running): string {
  return String(planValue(expression, context, texts).value(context) ?? '');
}

function* runServer(statement: ServerStatement, running: Running): Waiting {
  const { server, context } = running;
  const { databases } = server;
  const { login } = context.session;
  switch (statement.kind) {
    case 'create-database':
      requireRole(running, 'dbcreator', `CREATE DATABASE permission denied in database 'master'.`);
      return databases.create(statement.name, login);
    case 'drop-database':
      for (const name of statement.names) yield* dropDatabase(name, statement.ifExists, running);
      return;
    case 'alter-database-access': {
      const row = databases.row(statement.name);
      if (!row) throw missingDatabase(statement.name);
      requireOwner(running, row.name, row.owner);
      if (statement.access === 'single_user') clearOut(row.name, statement.rollbackImmediate, running);
      return databases.setAccess(row.name, statement.access);
    }
    case 'keep-database-settings': {
      const row = databases.row(statement.name);
      if (!row) throw missingDatabase(statement.name);
      return requireOwner(running, row.name, row.owner);
    }
    case 'allow-snapshots': {
      const row = databases.row(statement.name ?? context.database.name);
      if (!row) throw missingDatabase(statement.name ?? context.database.name);
      requireOwner(running, row.name, row.owner);
      // Whoever reads from one moment has a thread of his own.
      if (!server.threads.areThere) throw new SqlError(5069, 'ALTER DATABASE statement failed.');
      if (statement.on) databases.withSnapshots.add(row.name);
      else databases.withSnapshots.delete(row.name);
      return;
    }
    case 'backup-database':
      return yield* backUp(statement.name, textOf(statement.path, running), statement.options, running);
    case 'restore-database': {
      requireRole(running, 'dbcreator', `CREATE DATABASE permission denied in database 'master'.`);
      const moves = statement.moves.map(({ logical, path }) => ({
        logical: textOf(logical, running),
        path: textOf(path, running),
      }));
      return yield* restore(statement.name, textOf(statement.path, running), moves, running);
    }
    case 'dbcc':
      return yield* runDbcc(statement, running);
    case 'create-login':
    case 'alter-login':
      requireRole(running, 'securityadmin', 'User does not have permission to perform this action.');
      return yield* changeLogin(statement, running);
    case 'add-role-member':
      requireRole(running, 'sysadmin', 'User does not have permission to perform this action.');
      return databases.logins.addRole(statement.member, statement.role);
    case 'alter-authorization': {
      const row = databases.row(statement.database);
      if (!row || databases.logins.idOf(statement.login) === null) {
        throw new SqlError(
          15151,
          `Cannot find the ${row ? 'principal' : 'database'} '${row ? statement.login : statement.database}', because it does not exist or you do not have permission.`,
        );
      }
      requireOwner(running, row.name, row.owner);
      return databases.setOwner(row.name, statement.login);
    }
  }
}

const notInTransaction: Partial<Record<ServerStatement['kind'], [number: number, text: string]>> = {
  'create-database': [226, 'CREATE DATABASE statement not allowed within multi-statement transaction.'],
  'drop-database': [226, 'DROP DATABASE statement not allowed within multi-statement transaction.'],
  'alter-database-access': [226, 'ALTER DATABASE statement not allowed within multi-statement transaction.'],
  'allow-snapshots': [226, 'ALTER DATABASE statement not allowed within multi-statement transaction.'],
  'keep-database-settings': [226, 'ALTER DATABASE statement not allowed within multi-statement transaction.'],
  'backup-database': [3021, 'Cannot perform a backup or restore operation within a transaction.'],
  'restore-database': [3021, 'Cannot perform a backup or restore operation within a transaction.'],
};

export function* runServerStatement(statement: ServerStatement, running: Running): Waiting {
  const refusal = notInTransaction[statement.kind];
  if (refusal && running.transactions.number !== 0n) throw new SqlError(...refusal);
  yield* runServer(statement, running);
}

function requireRole({ server, context }: Running, role: string, refusal: string): void {
  if (server.databases.logins.isMember(role, context.session.login) !== 1)
    throw new SqlError(262, refusal, 14);
}

function requireOwner({ server, context }: Running, database: string, owner: string): void {
  const { login } = context.session;
  if (owner.toLowerCase() === login.toLowerCase()) return;
  if (server.databases.logins.isMember('sysadmin', login) === 1) return;
  throw new SqlError(
    5011,
    `User does not have permission to alter database '${database}', the database does not exist, or the database is not in a state that allows access checks.`,
    14,
  );
}

/** Other sessions of a database: they are cut, or they keep it in use. */
function clearOut(name: string, cut: boolean, { server, owner }: Running): void {
  const others = [...server.sessions.values()].filter(
    (session) => session.id !== owner.id && session.database.name === name,
  );
  if (!others.length) return;
  if (!cut) {
    throw new SqlError(5069, 'ALTER DATABASE statement failed.', 16, [
      new SqlError(
        5070,
        `Database state cannot be changed while other users are using the database '${name}'`,
      ),
    ]);
  }
  for (const session of others) session.drop();
}

function* dropDatabase(name: string, ifExists: boolean, running: Running): Waiting {
  const { server } = running;
  const row = server.databases.row(name);
  if (!row) {
    if (ifExists) return;
    throw new SqlError(
      3701,
      `Cannot drop the database '${name}', because it does not exist or you do not have permission.`,
      11,
    );
  }
  requireOwner(running, row.name, row.owner);
  yield* waitFor(server.threads.letGo(row.path));
  const used = [...server.sessions.values()].some((session) => session.database.name === row.name);
  if (used) {
    throw new SqlError(3702, `Cannot drop database "${row.name}" because it is currently in use.`);
  }
  closeDatabase(row.name, running);
  server.databases.drop(row.name);
}

/** Lets go of a file that no session has as its own. */
function closeDatabase(name: string, { server }: Running): void {
  const open = server.databases.openFile.get(name.toLowerCase());
  if (open) detachEverywhere(open);
  server.databases.close(name);
}

function* changeLogin(
  statement: Extract<ServerStatement, { kind: 'create-login' | 'alter-login' }>,
  running: Running,
): Waiting {
  const { logins } = running.server.databases;
  const { name, password } = statement;
  if (statement.kind === 'alter-login') logins.requireLogin(name);
  if (password !== null) {
    const checked = statement.options.every(
      (option) => option.name !== 'CHECK_POLICY' || option.value === 'ON',
    );
    if (checked) requireStrongPassword(password, name);
    const isNew = statement.kind === 'create-login';
    const set: (() => void)[] = [];
    const derive = async (): Promise<WaitEnd> => {
      // Each start of the program sets the password that stands already, also on a full disk.
      if (!isNew && (await logins.isRight(name, password))) return 'granted';
      const key = await logins.deriveKey(password);
      set.push(() => (isNew ? logins.create(name, key) : logins.setPassword(name, key)));
      return 'granted';
    };
    requireGrant(yield derive(), running.owner.id);
    for (const change of set) change();
  }
  if (statement.enable !== null) logins.enable(name, statement.enable);
}

/** The Windows policy: eight characters, three of the four kinds, and not the login's name. */
function requireStrongPassword(password: string, login: string): void {
  const kinds = [/\p{Lu}/u, /\p{Ll}/u, /\d/, /[^\p{L}\d]/u].filter((kind) => kind.test(password)).length;
  if (password.length < 8) {
    throw new SqlError(
      15116,
      'Password validation failed. The password does not meet the operating system policy requirements because it is too short.',
    );
  }
  if (kinds < 3 || password.toLowerCase().includes(login.toLowerCase())) {
    throw new SqlError(
      15118,
      'Password validation failed. The password does not meet the operating system policy requirements because it is not complex enough.',
    );
  }
}
