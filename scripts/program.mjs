/** Runs a built program in this process: a second one would cost a tenth of a second at every start. */

import { existsSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { Refusal, inProject } from './common.mjs';

export async function runProgram(name) {
  const path = inProject('build', `${name}.js`);
  if (!existsSync(path)) throw new Refusal(`This version has no ${name} yet.`);
  await import(pathToFileURL(path));
}
