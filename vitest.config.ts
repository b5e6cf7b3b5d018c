import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

/** Roads drive the whole program: a host, a SQL Server and a browser each. They run after all others, few at a time. */
const roads = ['tests/**/*.test.ts', '**/*.browser.test.{ts,tsx}'];

/** What a test waits for may take long on a busy machine. */
const expect = { poll: { timeout: 15_000 } };

export default defineConfig({
  test: {
    poolOptions: { threads: { maxThreads: Math.ceil(availableParallelism() / 2) } },
    projects: [
      {
        test: {
          name: 'parts',
          include: ['{src,platform}/**/*.test.{ts,tsx}', 'scripts/**/*.test.mjs'],
          exclude: [...roads, 'node_modules'],
          pool: 'forks',
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect,
        },
      },
      {
        test: {
          name: 'roads',
          include: roads,
          exclude: ['node_modules', 'build'],
          pool: 'threads',
          sequence: { groupOrder: 1 },
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect,
          // A browser that has to wait for a busy machine may miss its moment once; a fault fails twice.
          retry: 1,
        },
      },
    ],
  },
});
