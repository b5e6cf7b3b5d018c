/** The server's own procedures that a batch may call. */
import type { ApplicationMode } from '../../locks.ts';
import type { Waiting } from '../../transactions.ts';
import type { ObjectName } from '../../tree/nodes.ts';
import { SqlError, type Parameter, type StoredValue } from '../../types.ts';
import type { Running } from '../running.ts';
import { renameObject } from '../schema.ts';

/**
 * Keyed as callProcedure files them: with @ and in small letters.
 */
type Arguments = Map<string, StoredValue>;

interface Procedure {
  /** Names of the parameters in their order, with @, in small letters. */
  parameters: string[];
  /**
   * A generator, so that it can hand out a promise and go on once that is settled. The number it
   * returns becomes the result of callProcedure.
   */
  run(given: Arguments, running: Running): Waiting<number>;
}

/**
 * A parameter left out and one given as NULL are refused alike; an empty text passes.
 */
function requireText(given: Arguments, procedure: string, parameter: string): string {
  const value = given.get(parameter);
  if (value !== undefined && value !== null) return String(value);
  throw new SqlError(
    201,
    `Procedure or function '${procedure}' expects parameter '${parameter}', which was not supplied.`,
  );
}

/**
 * Whatever isn't 'session', in any case of letters, counts as the transaction, and so does a
 * missing or NULL value.
 */
function ownerIsSession(given: Arguments): boolean {
  return String(given.get('@lockowner') ?? 'Transaction').toLowerCase() === 'session';
}

/**
 * Keys have to be in small letters, because callProcedure lowers the name before it looks here.
 */
const procedures: Record<string, Procedure> = {
  sp_getapplock: {
    parameters: ['@resource', '@lockmode', '@lockowner', '@locktimeout', '@dbprincipal'],
    *run(given, { context, owner, server, transactions }) {
      const resource = requireText(given, 'sp_getapplock', '@resource');
      const wanted = requireText(given, 'sp_getapplock', '@lockmode').toLowerCase();
      const mode = (['Shared', 'Exclusive'] as ApplicationMode[]).find((one) => one.toLowerCase() === wanted);
      if (!mode) {
        throw new SqlError(
          50000,
          `The lock mode '${wanted}' isn't known to this server: use Shared or Exclusive.`,
        );
      }
      const forSession = ownerIsSession(given);
      // Number 0n means that no transaction is open, so a lock meant to belong to one would have
      // no owner.
      if (!forSession && transactions.number === 0n) {
        throw new SqlError(
          50000,
          'You attempted to acquire a transactional application lock without an active transaction.',
        );
      }
      // An explicit 0 stays 0; only a missing or NULL value falls back to the session's own
      // timeout.
      const timeout = Number(given.get('@locktimeout') ?? context.session.lockTimeout);
      let result = 0;
      // The database is part of the key, so the same resource name in two databases means two
      // locks. Its name is lowered, the resource keeps its case. sp_releaseapplock must build the
      // key in the same way, or it won't find the lock.
      const key = `${context.database.name.toLowerCase()} ${resource}`;
      const taken = server.locks.takeApplicationLock(owner, key, mode, forSession, timeout);
      // A number is the answer at once, a promise means waiting. The callback stores the answer
      // before it ends the wait, and ends it as granted whatever the answer is: the caller gets a
      // number to look at, not an error.
      if (typeof taken === 'number') result = taken;
      else yield taken.then((answer) => ((result = answer), 'granted' as const));
      return result;
    },
  },

  sp_releaseapplock: {
    parameters: ['@resource', '@lockowner', '@dbprincipal'],
    *run(given, { context, owner, server }) {
      const resource = requireText(given, 'sp_releaseapplock', '@resource');
      const key = `${context.database.name.toLowerCase()} ${resource}`;
      if (server.locks.releaseApplicationLock(owner, key, ownerIsSession(given))) return 0;
      throw new SqlError(
        1223,
        `Cannot release the application lock (Database Principal: 'public', Resource: '${resource}') because it is not currently held.`,
      );
    },
  },

  sp_rename: {
    parameters: ['@objname', '@newname', '@objtype'],
    *run(given, { context, transactions }) {
      const name = requireText(given, 'sp_rename', '@objname');
      const newName = requireText(given, 'sp_rename', '@newname');
      const type = given.get('@objtype');
      yield* transactions.write([context.database], context.session.lockTimeout, () =>
        renameObject(name, newName, type == null ? null : String(type).toUpperCase(), context),
      );
      return 0;
    },
  },

  sp_updatestats: {
    parameters: ['@resample'],
    *run(_given, { context, transactions }) {
      const { sqlite } = context.database;
      yield* transactions.write([context.database], context.session.lockTimeout, () => {
        // Has to come before analyze: it bounds how many rows are looked at in each index, about
        // 1000, so that large tables don't hold up the write for long.
        sqlite.pragma('analysis_limit = 1000');
        sqlite.exec('analyze main');
      });
      return 0;
    },
  },
};

export function* callProcedure(name: ObjectName, values: Parameter[], running: Running): Waiting<number> {
  // Only the last part decides: master.dbo.sp_rename and sp_rename call the same procedure.
  const last = name.parts.at(-1)!.toLowerCase();
  // A plain lookup would also find what objects inherit, such as 'constructor'; hasOwn leaves
  // those names to error 2812.
  const procedure = Object.hasOwn(procedures, last) ? procedures[last] : undefined;
  if (!procedure) throw new SqlError(2812, `Could not find stored procedure '${name.parts.join('.')}'.`);
  const given: Arguments = new Map();
  for (const [place, { name: own, value }] of values.entries()) {
    const parameter = own.toLowerCase() || procedure.parameters[place];
    if (parameter === undefined) {
      throw new SqlError(8144, `Procedure or function ${last} has too many arguments specified.`);
    }
    if (!procedure.parameters.includes(parameter)) {
      throw new SqlError(8145, `${own} is not a parameter for procedure ${last}.`);
    }
    given.set(parameter, value);
  }
  return yield* procedure.run(given, running);
}
