/** Another desktop on the same company file, in a process of its own, for tests of what two of them do at once. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import type { TestCompany } from './company.ts';

export interface SecondDesktop {
  /** Sends a message to the program and waits for its next one. */
  ask(message: unknown): Promise<unknown>;
  kill(): Promise<void>;
}

/** `program` is a module that answers messages of this process; it finds the company in its environment. */
export async function startSecondDesktop(company: TestCompany, program: string): Promise<SecondDesktop> {
  // Inside the project, so that the packages are found.
  const folder = mkdtempSync(join(import.meta.dirname, '../node_modules/.second-desktop-'));
  const outfile = join(folder, 'program.mjs');
  await build({
    entryPoints: [program],
    outfile,
    bundle: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
  });
  const child = fork(outfile, {
    env: {
      ...process.env,
      TEST_PORT: String(company.server.port),
      TEST_USER: company.server.user,
      TEST_PASSWORD: company.server.password,
      TEST_DATABASE: company.databaseName,
      TEST_FOLDER: folder,
    },
  });
  const ended = once(child, 'exit');
  const cleanUp = () => rmSync(folder, { recursive: true, force: true });
  process.once('exit', cleanUp);
  await once(child, 'message');
  return {
    async ask(message) {
      const answer = once(child, 'message');
      child.send(message as object);
      return (await answer)[0];
    },
    async kill() {
      child.kill('SIGKILL');
      await ended;
      cleanUp();
    },
  };
}
