/** The server as a process of its own, for tests that kill it or take its disk away. */
import { spawn, type ChildProcess } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import type { ConnectionConfiguration } from 'tedious';
import { newTestFolder } from '../testing.ts';

const project = join(import.meta.dirname, '../../..');

/** Bundled inside the project, so that it finds the packages. Answers the folder of `sqlserver.js` and `sqlcmd.js`. */
export async function buildPrograms(): Promise<string> {
  const outdir = newTestFolder(join(project, 'node_modules/.cache'), 'sql-server');
  writeFileSync(join(outdir, 'package.json'), '{ "type": "module" }');
  await build({
    absWorkingDir: project,
    entryPoints: {
      sqlserver: 'platform/sqlserver/main.ts',
      sqlcmd: 'platform/sqlserver/sqlcmd.ts',
      'long-reads.worker': 'platform/sqlserver/long-reads/long-reads.worker.ts',
    },
    outdir,
    bundle: true,
    platform: 'node',
    format: 'esm',
    external: ['better-sqlite3'],
    banner: {
      js: "import { createRequire as requireFrom } from 'node:module';\nconst require = requireFrom(import.meta.url);",
    },
    logLevel: 'error',
  });
  return outdir;
}

export interface ServerProcess {
  child: ChildProcess;
  port: number;
  config(database?: string): ConnectionConfiguration;
  /** What it wrote to standard error. */
  errors(): string;
  kill(signal?: NodeJS.Signals): Promise<number | null>;
}

/** `largestFile`: bytes after which every write to a file fails, as on a full disk. `errors`: where it writes its own. */
export function startProcess(
  program: string,
  folder: string,
  {
    largestFile = 0,
    environment = {},
    errors: log = 'pipe',
  }: { largestFile?: number; environment?: NodeJS.ProcessEnv; errors?: number | 'pipe' } = {},
): Promise<ServerProcess> {
  const command = largestFile
    ? ['sh', '-c', `ulimit -f ${Math.ceil(largestFile / 512)} && exec "$0" "$1"`, process.execPath, program]
    : [process.execPath, program];
  const child = spawn(command[0]!, command.slice(1), {
    stdio: ['ignore', 'pipe', log],
    env: { ...process.env, MSSQL_TCP_PORT: '0', MSSQL_DATA_DIR: folder, ...environment },
  });
  const ended = new Promise<number | null>((resolve) => child.once('exit', resolve));
  let errors = '';
  child.stderr?.on('data', (chunk: Buffer) => (errors += String(chunk)));
  return new Promise((resolve, reject) => {
    child.once('exit', (code) => reject(new Error(`The server ended with ${code}: ${errors}`)));
    child.stdout!.on('data', (chunk: Buffer) => {
      const port = Number(/127\.0\.0\.1:(\d+)/.exec(String(chunk))?.[1]);
      const password = readFileSync(join(folder, 'local.key'), 'utf8');
      resolve({
        child,
        port,
        config: (database = 'master') => ({
          server: '127.0.0.1',
          authentication: { type: 'default', options: { userName: 'local', password } },
          options: { port, database, encrypt: false, trustServerCertificate: true },
        }),
        errors: () => errors,
        kill(signal = 'SIGKILL') {
          child.kill(signal);
          return ended;
        },
      });
    });
  });
}
