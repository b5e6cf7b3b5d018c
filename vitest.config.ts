import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

/** Roads drive the whole program: a host, a SQL Server and a browser each. They run after all others, few at a time. */
const roads = ['tests/**/*.test.ts', '**/*.browser.test.{ts,tsx}'];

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
        },
      },
      {
        test: {
          name: 'roads',
          include: roads,
          exclude: ['node_modules', 'build'],
          pool: 'threads',
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
