/**
 * Who may do what at the same moment: the write turn of each database, tables that an open transaction has
 * changed, and application locks. Sessions that can't go on wait here in order; a circle of waiting sessions is
 * broken by ending one of them.
 */
import { SqlError } from './types.ts';

/** What owns locks: a session. `written` tells whether its transaction has changed anything. */
export interface Owner {
  readonly id: number;
  written: boolean;
}

export type ApplicationMode = 'Shared' | 'Exclusive';
export type WaitEnd = 'granted' | 'timeout' | 'cancelled' | 'deadlock';

interface Waiter {
  owner: Owner;
  /** Sessions that hold this one up; empty: it may go on. */
  blockers(): Iterable<Owner>;
  grant(): void;
  end(how: WaitEnd): void;
}

interface ApplicationLock {
  owner: Owner;
  mode: ApplicationMode;
  forSession: boolean;
  times: number;
}

export type Locks = ReturnType<typeof newLocks>;

export function newLocks() {
  const turns = new Map<string, Owner>();
  /** Changed tables, as `database.table` in small letters. */
  const changed = new Map<string, Owner>();
  const application = new Map<string, ApplicationLock[]>();
  const waiters: Waiter[] = [];

  /** Earlier waiters that want something which the new one must not overtake. */
  const wanting = new WeakMap<Waiter, (resource: string, mode: ApplicationMode) => boolean>();
  const queuedBefore = (self: Waiter | null, resource: string, mode: ApplicationMode): Owner[] => {
    const end = self ? waiters.indexOf(self) : -1;
    return waiters
      .slice(0, end < 0 ? waiters.length : end)
      .filter((waiter) => waiter !== self && wanting.get(waiter)?.(resource, mode))
      .map((waiter) => waiter.owner);
  };

  function settle(): void {
    for (let i = 0; i < waiters.length;) {
      const waiter = waiters[i]!;
      if (hasBlocker(waiter)) i++;
      else {
        waiter.grant();
        waiters.splice(i, 1);
        waiter.end('granted');
        i = 0;
      }
    }
  }

  function hasBlocker(waiter: Waiter): boolean {
    for (const blocker of waiter.blockers()) if (blocker !== waiter.owner) return true;
    return false;
  }

  /** Sessions that wait for each other, the start included, or null. */
  function findCircle(start: Waiter): Waiter[] | null {
    const seen = new Set<Owner>();
    const follow = (waiter: Waiter, road: Waiter[]): Waiter[] | null => {
      for (const blocker of waiter.blockers()) {
        if (blocker === waiter.owner) continue;
        if (blocker === start.owner) return road;
        if (seen.has(blocker)) continue;
        seen.add(blocker);
        const next = waiters.find((other) => other.owner === blocker);
        const found = next && follow(next, [...road, next]);
        if (found) return found;
      }
      return null;
    };
    return follow(start, [start]);
  }

  function wait(
    owner: Owner,
    timeout: number,
    request: Pick<Waiter, 'grant'> & { blockers(self: Waiter | null): Iterable<Owner> },
    wants?: (resource: string, mode: ApplicationMode) => boolean,
  ): Promise<WaitEnd> | 'granted' {
    const free = !hasBlocker({
      owner,
      blockers: () => request.blockers(null),
      grant: request.grant,
      end() {},
    });
    if (free) {
      request.grant();
      return 'granted';
    }
    return new Promise((resolve) => {
      let timer: NodeJS.Timeout | undefined;
      const waiter: Waiter = {
        owner,
        blockers: () => request.blockers(waiter),
        grant: request.grant,
        end(how) {
          clearTimeout(timer);
          const place = waiters.indexOf(waiter);
          if (place >= 0) waiters.splice(place, 1);
          resolve(how);
          if (how !== 'granted') settle();
        },
      };
      if (wants) wanting.set(waiter, wants);
      waiters.push(waiter);
      // One wait can close several circles.
      for (let circle = findCircle(waiter); circle; circle = findCircle(waiter)) {
        const victim = circle.find((one) => !one.owner.written) ?? waiter;
        victim.end('deadlock');
        if (!waiters.includes(waiter)) return;
      }
      if (timeout >= 0) timer = setTimeout(() => waiter.end('timeout'), timeout);
    });
  }

  const turnKey = (database: string): string => `turn ${database.toLowerCase()}`;
  const tableKey = (database: string, table: string): string => `${database}.${table}`.toLowerCase();

  return {
    /** One writing transaction per database; later ones wait in order. */
    takeTurn(owner: Owner, database: string, timeout: number): Promise<WaitEnd> | 'granted' {
      const key = turnKey(database);
      if (turns.get(key) === owner) return 'granted';
      return wait(
        owner,
        timeout,
        {
          *blockers(self) {
            const holder = turns.get(key);
            if (holder) yield holder;
            yield* queuedBefore(self, key, 'Exclusive');
          },
          grant: () => void turns.set(key, owner),
        },
        (resource) => resource === key,
      );
    },

    holdsTurn(owner: Owner, database: string): boolean {
      return turns.get(turnKey(database)) === owner;
    },

    turnHolder(database: string): Owner | null {
      return turns.get(turnKey(database)) ?? null;
    },

    markChanged(owner: Owner, database: string, table: string): void {
      changed.set(tableKey(database, table), owner);
    },

    hasChanged: (owner: Owner, tables: { database: string; table: string }[]): boolean =>
      changed.size > 0 &&
      tables.some(({ database, table }) => changed.get(tableKey(database, table)) === owner),

    /** Waits until no other session has open changes in these tables. */
    read(
      owner: Owner,
      tables: { database: string; table: string }[],
      timeout: number,
    ): Promise<WaitEnd> | 'granted' {
      const isFree = (key: string): boolean => (changed.get(key) ?? owner) === owner;
      const keys = changed.size === 0 ? [] : tables.map(({ database, table }) => tableKey(database, table));
      if (keys.every(isFree)) return 'granted';
      return wait(owner, timeout, {
        *blockers() {
          for (const key of keys) {
            const holder = changed.get(key);
            if (holder) yield holder;
          }
        },
        grant() {},
      });
    },

    /** `resource` is the database and the case-sensitive name. Answers as sp_getapplock does. */
    takeApplicationLock(
      owner: Owner,
      resource: string,
      mode: ApplicationMode,
      forSession: boolean,
      timeout: number,
    ): 0 | Promise<0 | 1 | -1 | -2 | -3> {
      const holders = (): ApplicationLock[] => application.get(resource) ?? [];
      const grant = (): void => {
        const own = holders().find((lock) => lock.owner === owner && lock.forSession === forSession);
        if (own) {
          own.times++;
          if (mode === 'Exclusive') own.mode = mode;
        } else application.set(resource, [...holders(), { owner, mode, forSession, times: 1 }]);
      };
      const held = holders().some((lock) => lock.owner === owner);
      const outcome = wait(
        owner,
        timeout,
        {
          *blockers(self) {
            for (const lock of holders()) {
              if (lock.owner !== owner && (mode === 'Exclusive' || lock.mode === 'Exclusive'))
                yield lock.owner;
            }
            if (!held) yield* queuedBefore(self, resource, mode);
          },
          grant,
        },
        (wanted, other) => wanted === resource && (mode === 'Exclusive' || other === 'Exclusive'),
      );
      if (outcome === 'granted') return 0;
      const ends = { granted: 1, timeout: -1, cancelled: -2, deadlock: -3 } as const;
      return outcome.then((end) => ends[end]);
    },

    /** False: this owner doesn't hold it. */
    releaseApplicationLock(owner: Owner, resource: string, forSession: boolean): boolean {
      const locks = application.get(resource) ?? [];
      const own = locks.find((lock) => lock.owner === owner && lock.forSession === forSession);
      if (!own) return false;
      if (--own.times === 0) {
        dropLocks(resource, (lock) => lock === own);
        settle();
      }
      return true;
    },

    /** The transaction is over: its turns, changed tables and application locks are free. */
    endTransaction(owner: Owner): void {
      for (const [key, holder] of turns) if (holder === owner) turns.delete(key);
      for (const [key, holder] of changed) if (holder === owner) changed.delete(key);
      for (const resource of application.keys()) {
        dropLocks(resource, (lock) => lock.owner === owner && !lock.forSession);
      }
      owner.written = false;
      settle();
    },

    /** The session is gone. */
    leave(owner: Owner): void {
      for (const waiter of waiters.filter((one) => one.owner === owner)) waiter.end('cancelled');
      for (const resource of application.keys()) dropLocks(resource, (lock) => lock.owner === owner);
      this.endTransaction(owner);
    },

    cancel(owner: Owner): void {
      for (const waiter of waiters.filter((one) => one.owner === owner)) waiter.end('cancelled');
    },
  };

  function dropLocks(resource: string, which: (lock: ApplicationLock) => boolean): void {
    const left = (application.get(resource) ?? []).filter((lock) => !which(lock));
    if (left.length) application.set(resource, left);
    else application.delete(resource);
  }
}

/** The statement was stopped by its own client: nothing is reported. */
export class Cancelled extends Error {
  override name = 'Cancelled';
}

/** Turns the end of a wait into the error of the waiting statement. */
export function requireGrant(end: WaitEnd, session: number): void {
  switch (end) {
    case 'granted':
      return;
    case 'timeout':
      throw new SqlError(1222, 'Lock request time out period exceeded.');
    case 'cancelled':
      throw new Cancelled();
    case 'deadlock':
      throw new SqlError(
        1205,
        `Transaction (Process ID ${session}) was deadlocked on lock resources with another process and has been chosen as the deadlock victim. Rerun the transaction.`,
        13,
      );
  }
}
