/** npm test: all checks and all tests. `npm test -- costing` runs only the tests whose path has the word. */

import { check } from './check.mjs';
import { Refusal, command, runPackage } from './common.mjs';
import { installPackages } from './install.mjs';

await command(async () => {
  const words = process.argv.slice(2);
  await installPackages();
  const failed = words.length === 0 ? await check() : [];
  // A second try meets the rows that the first one has left, and tells of another error.
  const tries = words.length > 0 ? ['--retry=0'] : [];
  const { code } = await runPackage('vitest/vitest.mjs', ['run', ...tries, ...words]);
  if (code !== 0) failed.push('tests');
  if (failed.length > 0) throw new Refusal(`Failed: ${failed.join(', ')}.`);
});
