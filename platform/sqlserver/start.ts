/**
 * Starts the local server where the program's settings name this computer and its user has no other login there, and
 * again should it die. It goes on after the program has ended, since other desktops may use it, and ends itself when
 * nobody does.
 */
import { spawn } from 'node:child_process';
import {
  accessSync,
  chmodSync,
  closeSync,
  constants,
  existsSync,
  openSync,
  readFileSync,
  statSync,
} from 'node:fs';
import type { Socket } from 'node:net';
import { delimiter, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { readAddress } from './address.ts';
import {
  localCredentials,
  makeOwnFolder,
  noteServer,
  readServerNote,
  type LocalCredentials,
} from './place.ts';
import { reachServer } from './socket.ts';
import { StartError, startFailureOf, startFailures, type StartFailure } from './start-failures.ts';

export interface LocalServerOptions {
  /** As the settings hold them; `user` is empty with Windows authentication. */
  server: string;
  instance: string;
  user: string;
  /** The user-data folder of the program. */
  userData: string;
  /** Folder of the built `sqlserver.js` and `sqlcmd.js`. */
  programs: string;
  /** The host's own; start-up hands in `process.env`, where `SQLCMD_PATH` and the server's place are noted. */
  environment: NodeJS.ProcessEnv;
}

interface LocalServer {
  program: string;
  folder: string;
  environment: NodeJS.ProcessEnv;
}

const idleSeconds = '60';
const timeToStart = 20_000;
const timeForOthers = 10_000;
const timeToLeave = 500;
const timeBetweenStarts = 2000;
const timeAfterFailure = 30_000;

/** While this connection is open the server stays, and when it breaks the server is gone. */
let presence: Socket | null = null;

function hold<Connection extends Socket | null>(connection: Connection): Connection {
  presence?.destroy();
  presence = connection;
  return connection;
}

/**
 * Answers how the user signs in to the server of his own, or null where the settings name another one: on another
 * computer, with a login of its own, or on Windows. A real server that is merely stopped must never be replaced.
 */
export async function startLocalServer(
  options: LocalServerOptions,
): Promise<(() => LocalCredentials) | null> {
  hold(null);
  if (process.platform === 'win32') return null;
  const { environment } = options;
  const address = readAddress(options.server);
  const isOwn = address.local && !address.instance && !options.instance && !options.user;
  offerSqlCmd(options, isOwn);
  if (!isOwn) return null;

  const folder = environment['MSSQL_DATA_DIR'] || join(options.userData, 'sql-server');
  environment['MSSQL_DATA_DIR'] = folder;
  const server = { program: join(options.programs, 'sqlserver.js'), folder, environment };
  try {
    makeOwnFolder(folder);
    await replaceOlder(server);
    const connection = hold(await reach(server));
    void keepRunning(server, connection);
  } catch (error) {
    throw startFailureOf(error);
  }
  return () => localCredentials(folder);
}

/**
 * The first-run set-up runs `sqlcmd`. The small one alone finds the user's own server, and takes the place of the real
 * one where that isn't installed.
 */
function offerSqlCmd({ environment, programs }: LocalServerOptions, isOwn: boolean): void {
  const small = join(programs, 'sqlcmd.js');
  const chosen = environment['SQLCMD_PATH'];
  if (!isOwn && chosen && chosen !== small && existsSync(chosen)) return;
  const folders = (environment['PATH'] ?? '').split(delimiter);
  const installed = folders.map((folder) => join(folder, 'sqlcmd')).find((path) => existsSync(path));
  const path = isOwn || !installed ? small : installed;
  // Another user of this computer may own the program.
  if (path === small && !isExecutable(small)) chmodSync(small, 0o755);
  environment['SQLCMD_PATH'] = path;
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Tells a server of this build from one that an older program has left behind. */
function buildOf(program: string): string {
  const { mtimeMs, size } = statSync(program);
  return `${mtimeMs} ${size}`;
}

/** After an update the server of the program before may still wait for desktops. Whoever leaves it last ends it. */
async function replaceOlder({ program, folder }: LocalServer): Promise<void> {
  const note = readServerNote(folder);
  if (!note || note.build === buildOf(program)) return;
  noteServer(folder, { build: null });
  const deadline = performance.now() + timeToLeave;
  for (let found = await reachServer(folder); found; found = await reachServer(folder)) {
    found.destroy();
    if (performance.now() > deadline) return;
    await pause(20);
  }
}

/** Two desktops may start together, and a server that ends holds its folder for a moment longer than its socket. */
async function reach(server: LocalServer): Promise<Socket> {
  const { program, folder } = server;
  const deadline = performance.now() + timeForOthers;
  for (;;) {
    const found = await reachServer(folder);
    if (found) return found.unref();
    const failure = await launch(server);
    if (failure === null) noteServer(folder, { build: buildOf(program) });
    else if (failure.reason !== 'inUse' || performance.now() > deadline) throw failure;
    else await pause(50);
  }
}

/** Answers why the server did not start, or null when it is ready. */
async function launch({ program, folder, environment }: LocalServer): Promise<StartError | null> {
  const logPath = join(folder, 'errorlog');
  const log = openSync(logPath, 'a', 0o600);
  const written = statSync(logPath).size;
  const child = spawn(process.execPath, [program], {
    detached: true,
    stdio: ['ignore', 'pipe', log],
    env: {
      ...environment,
      // Others could take a port, and two users of one computer can't have the same.
      MSSQL_TCP_PORT: 'none',
      MSSQL_DATA_DIR: folder,
      MSSQL_IDLE_SECONDS: environment['MSSQL_IDLE_SECONDS'] ?? idleSeconds,
    },
  });
  closeSync(log);
  const ready = await new Promise<boolean>((resolve) => {
    const timer = setTimeout(() => resolve(false), timeToStart);
    const end = (found: boolean): void => {
      clearTimeout(timer);
      resolve(found);
    };
    let text = '';
    child.stdout!.on('data', (chunk: Buffer) => {
      text += String(chunk);
      if (text.includes('SQL Server: ')) end(true);
    });
    child.once('exit', () => end(false));
    child.once('error', () => end(false));
  });
  child.stdout!.destroy();
  child.unref();
  if (ready) return null;
  child.kill();
  const reasons = Object.keys(startFailures) as StartFailure[];
  const reason = reasons.find((one) => startFailures[one] === child.exitCode) ?? null;
  const text = readFileSync(logPath).subarray(written).toString('utf8').trim();
  return new StartError(reason, `The local SQL Server did not start${text ? `: ${text}` : '.'}`);
}

const closed = (socket: Socket): Promise<unknown> =>
  new Promise((resolve) => (socket.destroyed ? resolve(null) : socket.resume().once('close', resolve)));

/** Books stay open all day: a server that was killed is back before the next document is saved. */
async function keepRunning(server: LocalServer, first: Socket): Promise<void> {
  for (let connection = first; ;) {
    const since = performance.now();
    await closed(connection);
    if (presence !== connection) return;
    let wait = performance.now() - since > timeBetweenStarts ? 0 : timeBetweenStarts;
    for (let found: Socket | null = null; !found; wait = timeAfterFailure) {
      await pause(wait, undefined, { ref: false });
      if (presence !== connection) return;
      found = await reach(server).catch((error: Error) => {
        console.error(error.message);
        return null;
      });
      if (!found) continue;
      // The settings may have named another server meanwhile.
      if (presence !== connection) return void found.destroy();
      connection = hold(found);
    }
  }
}
