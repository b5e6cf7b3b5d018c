import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

/** Roads drive the whole program: a host, a SQL Server and a browser each. They run after all others, few at a time. */
const roads = ['tests/**/*.test.ts', '**/*.browser.test.{ts,tsx}'];

/** On a busy machine what a test waits for takes long, and may be missed once. A fault fails twice. */
const patience = { expect: { poll: { timeout: 15_000 } }, retry: 1 };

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
          ...patience,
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
          ...patience,
        },
      },
    ],
  },
});
