/** What all sessions share: the databases, the locks and the list of who is signed in. */
import type { OpenDatabase } from './context.ts';
import { newLocks, type Locks } from './locks.ts';
import { newReadingThreads, type ReadingOptions, type ReadingThreads } from './long-reads/threads.ts';
import { openDatabases, type Databases } from './run/server/databases.ts';

export interface LiveSession {
  readonly id: number;
  readonly database: OpenDatabase;
  /** Cuts the connection; the session rolls back. */
  drop(): void;
}

export interface Server {
  readonly databases: Databases;
  readonly locks: Locks;
  readonly sessions: Map<number, LiveSession>;
  readonly threads: ReadingThreads;
}

export function openServer(folder: string, reading?: ReadingOptions): Server {
  return {
    databases: openDatabases(folder),
    locks: newLocks(),
    sessions: new Map(),
    threads: newReadingThreads(reading),
  };
}
