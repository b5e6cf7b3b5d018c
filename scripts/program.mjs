/** Runs a built program in this process: a second one would cost a tenth of a second at every start. */

import { existsSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { Refusal, inProject } from './common.mjs';

export async function runProgram(name) {
  const path = inProject('build', `${name}.js`);
  if (!existsSync(path)) throw new Refusal(`This version has no ${name} yet.`);
  endWithNpm();
  await import(pathToFileURL(path));
}

/** Who ends `npm start` ends npm, which doesn't always pass that on: the program would go on unseen. */
function endWithNpm() {
  const parent = process.ppid;
  if (!process.env.npm_lifecycle_event || process.platform === 'win32') return;
  setInterval(() => process.ppid !== parent && process.kill(process.pid, 'SIGTERM'), 500).unref();
}
