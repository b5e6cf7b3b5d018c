/** The threads for long reads: as many as read at once, and none when nobody has read for a while. */
import { existsSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { Owner } from '../locks.ts';
import type { StoredValue } from '../types.ts';
import { fromFailure, momentGone, toFailure, type Job, type Order, type Told } from './messages.ts';

const mostThreads = Math.max(4, availableParallelism());
/** After it a thread lets go of its file and the memory for its pages, and after it once more it ends. */
const idleTime = 30_000;
/** Whoever sorts or sums doesn't hear that he is to stop: then the thread is ended. */
const timeToStop = 250;
const timeToEnd = 1000;

export interface Reading {
  /** First that it has begun, then its rows. Null: the session has cancelled it. */
  next(): Promise<Told | null>;
  cancelled: Promise<void>;
  /** One part of the rows is gone: the thread may send another. */
  taken(): void;
  /** Gives the thread back, wherever it stands. */
  end(): void;
}

interface Thread {
  worker: Worker;
  /** The file that it has open. */
  path: string | null;
  /** Who uses it, if anybody. */
  hear: ((told: Told) => void) | null;
  /** Whose transaction reads from one moment there. */
  keeper: Owner | null;
  /** Until it has stopped what it did. */
  settling: Promise<void> | null;
  idle: NodeJS.Timeout | undefined;
}

interface Request {
  path: string;
  take(thread: Thread): void;
}

export interface ReadingOptions {
  /** What the threads run; null: all is read in the one thread. */
  program: string | null;
  /** Whoever may look at more rows reads in a thread. */
  longestHere: number;
}

export type ReadingThreads = ReturnType<typeof newReadingThreads>;

/**
 * A read of so many rows takes a few milliseconds: others may wait for that. Only the built server has the threads'
 * program beside it, not one that runs from its sources as in most tests.
 */
function usualOptions(): ReadingOptions {
  const program = join(import.meta.dirname, 'long-reads.worker.js');
  return { program: existsSync(program) ? program : null, longestHere: 5000 };
}

export function newReadingThreads({ program, longestHere } = usualOptions()) {
  const threads = new Set<Thread>();
  /** Also of those that have been dismissed. */
  const workers = new Set<Worker>();
  const queue: Request[] = [];
  const cancels = new Map<Owner, () => void>();

  const order = (thread: Thread, what: Order): void => thread.worker.postMessage(what);

  function start(): Thread {
    const worker = new Worker(program!);
    const thread: Thread = { worker, path: null, hear: null, keeper: null, settling: null, idle: undefined };
    worker.unref();
    worker.on('message', (told: Told) => thread.hear?.(told));
    worker.on('error', (error) => dismiss(thread, error));
    worker.on('exit', () => {
      workers.delete(worker);
      dismiss(thread);
    });
    workers.add(worker);
    threads.add(thread);
    return thread;
  }

  /** It may work on for a while, but another can take its place. */
  function dismiss(thread: Thread, error: unknown = new Error('The thread of a long read has ended.')): void {
    if (!threads.delete(thread)) return;
    clearTimeout(thread.idle);
    void thread.worker.terminate();
    thread.hear?.({ kind: 'failed', failure: toFailure(error) });
    serveQueue();
  }

  function serveQueue(): void {
    while (queue.length) {
      const free = [...threads].filter((thread) => !thread.hear && !thread.keeper);
      const { path } = queue[0]!;
      const thread =
        free.find((one) => one.path === path) ?? free[0] ?? (threads.size < mostThreads ? start() : null);
      if (!thread) return;
      clearTimeout(thread.idle);
      thread.path = path;
      queue.shift()!.take(thread);
    }
  }

  function free(thread: Thread): void {
    clearTimeout(thread.idle);
    thread.hear = null;
    if (thread.keeper) return;
    thread.idle = setTimeout(() => {
      if (thread.path) void settle(thread, { kind: 'close' });
      else dismiss(thread);
    }, idleTime).unref();
    serveQueue();
  }

  /** Resolves once the thread has done that and is free, or gone. */
  function settle(thread: Thread, what: Order): Promise<void> {
    clearTimeout(thread.idle);
    const timer = setTimeout(() => dismiss(thread), timeToStop);
    thread.settling = new Promise((resolve) => {
      thread.hear = ({ kind }) => {
        const isAlive = threads.has(thread);
        if (isAlive && kind !== 'free') return;
        clearTimeout(timer);
        if (what.kind === 'close') thread.path = null;
        if (isAlive) free(thread);
        resolve();
      };
    });
    order(thread, what);
    return thread.settling;
  }

  const self = {
    areThere: program !== null,
    /** Whether a read that may look at so many rows needs one. */
    isFor: (rows: number): boolean => rows > longestHere,

    /** A session reads one thing at a time. */
    read(job: Job, owner: Owner): Reading {
      const heard: Told[] = [];
      let wake = (): void => {};
      let isCancelled = false;
      const cancelled = new Promise<void>((resolve) => {
        cancels.set(owner, () => {
          isCancelled = true;
          wake();
          resolve();
        });
      });
      let thread: Thread | null = null;
      const request: Request = {
        path: job.path,
        take(given) {
          thread = given;
          if (job.sees !== 'now') given.keeper = owner;
          given.hear = (told) => {
            heard.push(told);
            if (told.kind === 'failed' || (told.kind === 'rows' && told.isLast)) {
              thread = null;
              if (threads.has(given)) free(given);
            }
            wake();
          };
          order(given, { kind: 'read', job });
        },
      };
      const kept = [...threads].find((one) => one.keeper === owner);
      if (job.sees === 'same moment') {
        if (!kept) throw momentGone();
        request.take(kept);
      } else {
        queue.push(request);
        serveQueue();
      }

      return {
        cancelled,
        async next() {
          while (!heard.length && !isCancelled) await new Promise<void>((resolve) => (wake = resolve));
          if (isCancelled) return null;
          const told = heard.shift()!;
          if (told.kind === 'failed') throw fromFailure(told.failure);
          return told;
        },
        taken() {
          if (thread) order(thread, { kind: 'more' });
        },
        end() {
          cancels.delete(owner);
          const place = queue.indexOf(request);
          if (place >= 0) queue.splice(place, 1);
          if (thread) void settle(thread, { kind: 'stop' });
        },
      };
    },

    /** For the server itself. */
    async readAll(path: string, sql: string): Promise<StoredValue[][]> {
      const reading = self.read(
        { path, sql, values: {}, types: null, sees: 'now' },
        { id: 0, written: false },
      );
      const rows: StoredValue[][] = [];
      try {
        for (let told = await reading.next(); told; told = await reading.next()) {
          if (told.kind !== 'rows') continue;
          rows.push(...told.values);
          if (told.isLast) break;
          reading.taken();
        }
        return rows;
      } finally {
        reading.end();
      }
    },

    cancel: (owner: Owner): void => cancels.get(owner)?.(),

    /** The transaction that read from one moment is over. */
    forget(owner: Owner): void {
      for (const thread of threads) {
        if (thread.keeper !== owner) continue;
        thread.keeper = null;
        if (!thread.hear) void settle(thread, { kind: 'stop' });
      }
    },

    /** Before a file is removed: no thread keeps it open after its last reader, or the last transaction that reads there. */
    async letGo(path: string): Promise<void> {
      for (const thread of threads) {
        if (thread.path !== path || thread.keeper) continue;
        await thread.settling;
        if (!thread.hear && threads.has(thread)) await settle(thread, { kind: 'close' });
      }
    },

    /** False: a thread is in the middle of a long sum and doesn't hear. */
    async stop(): Promise<boolean> {
      const ended = Promise.all([...workers].map((worker) => worker.terminate()));
      let timer: NodeJS.Timeout | undefined;
      await Promise.race([ended, new Promise((resolve) => (timer = setTimeout(resolve, timeToEnd)))]);
      clearTimeout(timer);
      return workers.size === 0;
    },
  };
  return self;
}
