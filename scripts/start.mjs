/** npm start: installs what is missing, builds what has changed, runs the program. */

import { build } from './build.mjs';
import { command } from './common.mjs';
import { installBrowser, installPackages } from './install.mjs';
import { runProgram } from './program.mjs';

await command(async () => {
  await installPackages();
  await build();
  const missing = await installBrowser();
  if (missing) console.error(missing);
  await runProgram('host');
});
