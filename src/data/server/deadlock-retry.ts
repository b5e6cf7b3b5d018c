/** SQL Server ends one of two transactions that wait for each other. Run again, it goes through. */
import { setTimeout as wait } from 'node:timers/promises';
import { isSqlServerDeadlockError } from './failures.ts';

const DEFAULT_DEADLOCK_RETRY_COUNT = 2;
const DEFAULT_DEADLOCK_RETRY_BASE_DELAY_MS = 125;

export interface DeadlockRetryOptions {
  maxRetries?: number;
  baseDelayMs?: number;
  sleep?: (milliseconds: number) => Promise<unknown>;
  random?: () => number;
  onRetry?: (error: unknown, retry: number, delay: number) => unknown;
}

export async function runWithSqlServerDeadlockRetry<Result>(
  work: (attempt: number) => Promise<Result>,
  {
    maxRetries = DEFAULT_DEADLOCK_RETRY_COUNT,
    baseDelayMs = DEFAULT_DEADLOCK_RETRY_BASE_DELAY_MS,
    sleep = wait,
    random = Math.random,
    onRetry,
  }: DeadlockRetryOptions = {},
): Promise<Result> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await work(attempt);
    } catch (error) {
      if (attempt >= maxRetries || !isSqlServerDeadlockError(error)) throw error;
      // Two desktops that met once should not meet again at the same moment.
      const delay = baseDelayMs * 2 ** attempt + Math.floor(random() * baseDelayMs);
      await onRetry?.(error, attempt + 1, delay);
      await sleep(delay);
    }
  }
}
