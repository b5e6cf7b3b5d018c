/** What the server and its reading threads tell each other. */
import { SqlError, type SqlType, type StoredValue } from '../types.ts';

export interface Job {
  /** The file of the database. */
  path: string;
  sql: string;
  values: Record<string, StoredValue>;
  /** Of the columns, where rows are wanted as the wire sends them. Null: as values. */
  types: SqlType[] | null;
  /** Reads of one moment follow each other on one thread, until it is told to stop. */
  sees: 'now' | 'first of a moment' | 'same moment';
}

/** `more`: the rows sent last have been taken. `close`: the file is about to go. */
export type Order = { kind: 'read'; job: Job } | { kind: 'more' } | { kind: 'stop' } | { kind: 'close' };

export interface Rows {
  kind: 'rows';
  written: Uint8Array;
  values: StoredValue[][];
  count: number;
  isLast: boolean;
}

/** `begun`: what is committed from now on isn't seen. `free`: the answer to `stop` and `close`. */
export type Told = { kind: 'begun' } | Rows | { kind: 'failed'; failure: Failure } | { kind: 'free' };

/** Errors lose their kind between threads. */
interface Failure {
  message: string;
  code: string;
  number: number;
  severity: number;
  preceding: Failure[];
}

export const momentGone = (): SqlError =>
  new SqlError(3966, 'The moment that this transaction reads from is gone: run it again.');

export function toFailure(error: unknown): Failure {
  const { message, code = '' } = error as Error & { code?: string };
  if (!(error instanceof SqlError)) return { message, code, number: 0, severity: 0, preceding: [] };
  const { number, severity, preceding } = error;
  return { message, code, number, severity, preceding: preceding.map(toFailure) };
}

export function fromFailure({ message, code, number, severity, preceding }: Failure): Error {
  if (!number) return Object.assign(new Error(message), { code });
  return new SqlError(number, message, severity, preceding.map(fromFailure) as SqlError[]);
}
