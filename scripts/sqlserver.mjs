/** npm run sqlserver: the local SQL Server alone. Arguments after `--` are its own. */

import { build } from './build.mjs';
import { command } from './common.mjs';
import { installPackages } from './install.mjs';
import { runProgram } from './program.mjs';

await command(async () => {
  await installPackages();
  await build();
  await runProgram('sqlserver');
});
