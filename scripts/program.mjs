/** Runs a built program, in this process where that serves: a second one costs a tenth of a second at every start. */

import { existsSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { Refusal, inProject, run } from './common.mjs';

/**
 * Over ODBC each statement holds a thread until the server answers. With the usual four, some that wait for a lock would
 * stop all reading of files, and the very COMMIT that they wait for.
 */
export const environment = { UV_THREADPOOL_SIZE: '32', ...process.env };

/**
 * `npm start` gives young objects 64 MB instead of 16: the rows of a long report would be moved several times while they
 * are read, which is a sixth of the work.
 */
export async function runProgram(name) {
  const path = inProject('build', `${name}.js`);
  if (!existsSync(path)) throw new Refusal(`This version has no ${name} yet.`);
  // Windows takes the number of threads from the environment that a process starts with, and from no later one.
  if (process.platform === 'win32')
    process.exit((await run(process.execPath, [...process.execArgv, path], { env: environment })).code);
  endWithNpm();
  await import(pathToFileURL(path));
}

/** Who ends `npm start` ends npm, which doesn't always pass that on: the program would go on unseen. */
function endWithNpm() {
  const parent = process.ppid;
  if (!process.env.npm_lifecycle_event) return;
  setInterval(() => process.ppid !== parent && process.kill(process.pid, 'SIGTERM'), 500).unref();
}
