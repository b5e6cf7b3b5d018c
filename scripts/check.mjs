/** npm run check: types, lint, formatting and layers at the same time. */

import os from 'node:os';
import { Refusal, command, isStarted, runPackage } from './common.mjs';
import { installPackages } from './install.mjs';

const checks = [
  {
    name: 'types',
    path: 'typescript/bin/tsc',
    args: ['--project', '.'],
  },
  {
    name: 'lint',
    path: 'eslint/bin/eslint.js',
    args: ['.', '--max-warnings', '0', '--concurrency', String(Math.ceil(os.cpus().length / 3))],
  },
  {
    name: 'format',
    path: 'prettier/bin/prettier.cjs',
    args: ['--check', '.', '--log-level', 'warn', '--cache', '--cache-location', 'build/.format'],
  },
  {
    name: 'layers',
    path: 'dependency-cruiser/bin/dependency-cruise.mjs',
    args: ['src', 'platform', '--config', '.dependency-cruiser.mjs'],
  },
];

/** Shows what each check has to say, and answers the names of those that failed. */
export async function check() {
  const results = await Promise.all(
    checks.map(async ({ name, path, args }) => {
      const start = performance.now();
      const { code, output } = await runPackage(path, args, { quiet: true });
      const seconds = ((performance.now() - start) / 1000).toFixed(1);
      console.log(code === 0 ? `✓ ${name} (${seconds} s)` : `✗ ${name} (${seconds} s)\n${output}`);
      return { name, code };
    }),
  );
  return results.filter(({ code }) => code !== 0).map(({ name }) => name);
}

if (isStarted(import.meta.url)) {
  await command(async () => {
    await installPackages();
    const failed = await check();
    if (failed.length > 0) throw new Refusal(`Failed: ${failed.join(', ')}.`);
  });
}
