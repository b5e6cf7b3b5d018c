/** npm test: all checks and all tests. `npm test -- costing` runs only the tests whose path has the word. */

import { build } from './build.mjs';
import { check } from './check.mjs';
import { Refusal, command, runPackage } from './common.mjs';
import { installBrowser, installPackages } from './install.mjs';

await command(async () => {
  const words = process.argv.slice(2);
  await installPackages();
  const failed = words.length === 0 ? await check() : [];
  await build().catch((error) => {
    console.error(error.message);
    failed.push('build');
  });
  const missing = await installBrowser();
  if (missing) throw new Refusal(missing);
  const { code } = await runPackage('vitest/vitest.mjs', ['run', ...words]);
  if (code !== 0) failed.push('tests');
  if (failed.length > 0) throw new Refusal(`Failed: ${failed.join(', ')}.`);
});
