/** Databases, backups, checks and logins. */
import type { ServerStatement } from './nodes.ts';
import { parseExpression } from './parse-expression.ts';
import type { Reader } from './reader.ts';

/**
 * Tries each opening in turn and returns null when none fits. Several words given to `accept` are
 * taken together or not at all, so a failed CREATE DATABASE leaves CREATE in place for the CREATE
 * LOGIN test.
 */
export function parseServer(reader: Reader): ServerStatement | null {
  const at = reader.at;
  if (reader.accept('CREATE', 'DATABASE')) return { kind: 'create-database', at, name: reader.name() };
  if (reader.accept('DROP', 'DATABASE')) {
    const ifExists = reader.accept('IF', 'EXISTS');
    return { kind: 'drop-database', at, names: reader.list(() => reader.name()), ifExists };
  }
  if (reader.accept('ALTER', 'DATABASE')) return parseAccess(reader, at);
  if (reader.accept('BACKUP', 'DATABASE')) return parseBackup(reader, at);
  if (reader.accept('RESTORE', 'DATABASE')) return parseRestore(reader, at);
  if (reader.accept('DBCC')) return parseDbcc(reader, at);
  if (reader.accept('CREATE', 'LOGIN')) return parseLogin(reader, at, 'create-login');
  if (reader.accept('ALTER', 'LOGIN')) return parseLogin(reader, at, 'alter-login');
  if (reader.accept('ALTER', 'SERVER', 'ROLE')) {
    const role = reader.name();
    reader.expect('ADD', 'MEMBER');
    return { kind: 'add-role-member', at, role, member: reader.name() };
  }
  if (reader.accept('ALTER', 'AUTHORIZATION', 'ON', 'DATABASE', '::')) {
    const database = reader.name();
    reader.expect('TO');
    return { kind: 'alter-authorization', at, database, login: reader.name() };
  }
  return null;
}

function parseAccess(reader: Reader, at: number): ServerStatement {
  // CURRENT counts as the current database only before SET ALLOW_SNAPSHOT_ISOLATION. The three
  // words are looked at, but just the first is read. In other statements CURRENT goes to
  // `reader.name()` like any other word.
  const isCurrent = reader.sees('CURRENT', 'SET', 'ALLOW_SNAPSHOT_ISOLATION') && reader.accept('CURRENT');
  const name = isCurrent ? '' : reader.name();
  reader.expect('SET');
  if (reader.accept('ALLOW_SNAPSHOT_ISOLATION')) {
    const on = reader.accept('ON');
    if (!on) reader.expect('OFF');
    // A null name tells the consumer that the statement is about the current database.
    return { kind: 'allow-snapshots', at, name: isCurrent ? null : name, on };
  }
  if (reader.seesOneOf(['AUTO_CLOSE', 'RECOVERY'])) {
    // One value is accepted for each setting, AUTO_CLOSE OFF and RECOVERY SIMPLE, so the resulting
    // node needs to carry no values.
    reader.list(() => {
      if (!reader.accept('AUTO_CLOSE', 'OFF')) reader.expect('RECOVERY', 'SIMPLE');
    });
    return { kind: 'keep-database-settings', at, name };
  }
  const single = reader.accept('SINGLE_USER');
  if (!single) reader.expect('MULTI_USER');
  const rollbackImmediate = reader.accept('WITH', 'ROLLBACK', 'IMMEDIATE');
  const access = single ? 'single_user' : 'multi_user';
  return { kind: 'alter-database-access', at, name, access, rollbackImmediate };
}

/**
 * The path must begin with a text or a variable. That token is read once for the check, then the
 * reader steps back by one so that parseExpression can build the node. This relies on both checks
 * moving the reader by exactly one token.
 */
function parsePath(reader: Reader) {
  if (reader.next.kind !== 'variable') reader.textLiteral();
  else reader.variable();
  reader.position -= 1;
  return parseExpression(reader);
}

function parseOption(reader: Reader, known: readonly string[]): string {
  const word = reader.next.word;
  // Refused before the word is taken, so the refusal concerns the unknown option and not what
  // follows it. The `known` lists are in capitals, as `word` is compared elsewhere.
  if (!known.includes(word)) reader.refuse();
  reader.take();
  return word;
}

function parseBackup(reader: Reader, at: number): ServerStatement {
  const name = reader.name();
  reader.expect('TO', 'DISK', '=');
  const path = parsePath(reader);
  const known = ['COPY_ONLY', 'INIT', 'CHECKSUM'];
  const options = reader.accept('WITH') ? reader.list(() => parseOption(reader, known)) : [];
  return { kind: 'backup-database', at, name, path, options };
}

function parseRestore(reader: Reader, at: number): ServerStatement {
  const name = reader.name();
  reader.expect('FROM', 'DISK', '=');
  const path = parsePath(reader);
  const moves: Extract<ServerStatement, { kind: 'restore-database' }>['moves'] = [];
  const options: string[] = [];
  if (reader.accept('WITH')) {
    // The callback fills two arrays and the list's own result is dropped. WITH MOVE N'a' TO N'b',
    // RECOVERY gives one move and options ['RECOVERY'], so moves and options can be mixed.
    reader.list(() => {
      if (reader.accept('MOVE')) {
        const logical = parsePath(reader);
        reader.expect('TO');
        moves.push({ logical, path: parsePath(reader) });
      } else options.push(parseOption(reader, ['RECOVERY', 'CHECKSUM']));
    });
  }
  return { kind: 'restore-database', at, name, path, moves, options };
}

const dbccCommands = ['CHECKDB', 'CHECKCONSTRAINTS', 'CHECKIDENT', 'SHRINKDATABASE'];

function parseDbcc(reader: Reader, at: number): ServerStatement {
  const command = parseOption(reader, dbccCommands);
  const statement: Extract<ServerStatement, { kind: 'dbcc' }> = {
    kind: 'dbcc',
    at,
    command,
    arguments: [],
    words: [],
    options: [],
  };
  if (reader.accept('(')) {
    reader.list(() => {
      // Bare keywords are kept apart from values: CHECKIDENT (N't', RESEED, 5) gives arguments
      // N't' and 5 and words ['RESEED']. They must be tested first, or they would be parsed as
      // expressions.
      if (reader.seesOneOf(['RESEED', 'NORESEED', 'TRUNCATEONLY', 'NOTRUNCATE'])) {
        statement.words.push(reader.take().word);
      } else statement.arguments.push(parseExpression(reader));
    });
    reader.expect(')');
  }
  if (reader.accept('WITH')) {
    const known = ['NO_INFOMSGS', 'ALL_ERRORMSGS', 'ALL_CONSTRAINTS', 'TABLERESULTS', 'PHYSICAL_ONLY'];
    statement.options = reader.list(() => parseOption(reader, known));
  }
  return statement;
}

function parseLogin(reader: Reader, at: number, kind: 'create-login' | 'alter-login'): ServerStatement {
  const name = reader.name();
  // The casts widen the fields, which TypeScript would otherwise type as plain null and refuse to
  // have assigned later.
  const login = {
    kind,
    at,
    name,
    password: null as string | null,
    options: [] as { name: string; value: string }[],
    enable: null as boolean | null,
  };
  // ENABLE and DISABLE stand alone, so this returns before WITH is demanded. In the other forms
  // `enable` stays null, meaning unchanged.
  if (kind === 'alter-login' && reader.seesOneOf(['ENABLE', 'DISABLE'])) {
    login.enable = reader.take().word === 'ENABLE';
    return login;
  }
  reader.expect('WITH');
  reader.list(() => {
    if (reader.accept('PASSWORD', '=')) {
      login.password = reader.textLiteral();
      // UNLOCK may follow the password in ALTER LOGIN only; in CREATE LOGIN it is left unread and
      // the list cannot go on.
      if (kind === 'alter-login') reader.accept('UNLOCK');
      return;
    }
    const option = parseOption(reader, ['CHECK_POLICY', 'CHECK_EXPIRATION', 'DEFAULT_DATABASE']);
    reader.expect('=');
    // ON and OFF are tried before a name, because the two CHECK options take a switch and
    // DEFAULT_DATABASE takes a name.
    const value = reader.seesOneOf(['ON', 'OFF']) ? reader.take().word : reader.name();
    login.options.push({ name: option, value });
  });
  // Checked after the whole list, since the password may stand anywhere in it. ALTER LOGIN may
  // leave it out.
  if (kind === 'create-login' && login.password === null) reader.refuse();
  return login;
}
