/**
 * Starts the local server where the program's settings name this computer and no server answers there, and again
 * should it die. It goes on after the program has ended, since other desktops may use it, and ends itself when nobody
 * does.
 */
import { spawn } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, openSync, closeSync, readFileSync, statSync } from 'node:fs';
import { connect } from 'node:net';
import { delimiter, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { readAddress } from './address.ts';
import { localCredentials, noteDesktop, noteServer, readServerNote, someDesktopRuns } from './desktops.ts';

export interface LocalServerOptions {
  /** As the settings hold them. */
  server: string;
  instance: string;
  /** The user-data folder of the program. */
  userData: string;
  /** Folder of the built `sqlserver.js` and `sqlcmd.js`. */
  programs: string;
  /** The host's own; start-up hands in `process.env`, where `SQLCMD_PATH` and the server's place are noted. */
  environment: NodeJS.ProcessEnv;
}

export interface LocalCredentials {
  user: string;
  password: string;
}

interface LocalServer {
  program: string;
  port: number;
  folder: string;
  environment: NodeJS.ProcessEnv;
}

const defaultPort = 1433;
const idleSeconds = '60';
const timeToStart = 20_000;
const timeForOthers = 10_000;
const timeToEnd = 2000;
const timeBetweenLooks = 2000;
const timeAfterFailure = 30_000;

/** The one that this program starts again when it is gone. */
let kept: LocalServer | null = null;

/**
 * Answers how Windows authentication signs in to the server on this computer, or null where the settings name
 * another one, or on Windows, where a real server that is merely stopped must never be replaced.
 */
export async function startLocalServer(
  options: LocalServerOptions,
): Promise<(() => LocalCredentials) | null> {
  kept = null;
  const { environment } = options;
  const address = readAddress(options.server);
  if (process.platform === 'win32' || !address.local || address.instance || options.instance) return null;

  const port = address.port ?? (Number(environment['MSSQL_TCP_PORT']) || defaultPort);
  const folder = environment['MSSQL_DATA_DIR'] || join(options.userData, 'sql-server');
  environment['MSSQL_DATA_DIR'] = folder;
  offerSqlCmd(options);
  const server = { program: join(options.programs, 'sqlserver.js'), port, folder, environment };
  if (!someDesktopRuns(folder)) await replaceOlder(server);
  noteDesktop(folder, process.pid);
  if (!(await answers(port))) await start(server);
  kept = server;
  void keepRunning(server);
  return () => localCredentials(folder);
}

/** The first-run set-up runs `sqlcmd`; where none is installed, the small one takes its place. */
function offerSqlCmd({ environment, programs }: LocalServerOptions): void {
  const chosen = environment['SQLCMD_PATH'];
  if (chosen && existsSync(chosen)) return;
  const folders = (environment['PATH'] ?? '').split(delimiter);
  const installed = folders.map((folder) => join(folder, 'sqlcmd')).find((path) => existsSync(path));
  const own = join(programs, 'sqlcmd.js');
  if (!installed) chmodSync(own, 0o755);
  environment['SQLCMD_PATH'] = installed ?? own;
}

function answers(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ port, host: '127.0.0.1' });
    const end = (found: boolean) => () => {
      socket.destroy();
      resolve(found);
    };
    socket.once('connect', end(true));
    socket.once('error', end(false));
    socket.setTimeout(2000, end(false));
  });
}

/** Tells a server of this build from one that an older program has left behind. */
function buildOf(program: string): string {
  const { mtimeMs, size } = statSync(program);
  return `${mtimeMs} ${size}`;
}

/**
 * After an update, or when the settings name another port, the server of the program before may still wait for
 * desktops. Each look gives it leave to end.
 */
async function replaceOlder({ program, port, folder }: LocalServer): Promise<void> {
  const note = readServerNote(folder);
  if (!note || (note.port === port && note.build === buildOf(program))) return;
  noteServer(folder, { port: note.port, build: null });
  const deadline = performance.now() + timeToEnd;
  while ((await answers(note.port)) && performance.now() < deadline) await pause(20);
}

/** Two desktops may start together, and a server that ends holds its folder for a moment longer than its port. */
async function start(server: LocalServer): Promise<void> {
  const { program, port, folder } = server;
  const deadline = performance.now() + timeForOthers;
  for (;;) {
    const reason = await launch(server);
    if (reason === null) return noteServer(folder, { port, build: buildOf(program) });
    if (await answers(port)) return;
    if (!reason.includes('in use') || performance.now() > deadline) {
      throw new Error(`The local SQL Server did not start${reason ? `: ${reason}` : '.'}`);
    }
    await pause(50);
  }
}

/** Answers why the server did not start, or null when it is ready. */
async function launch({ program, port, folder, environment }: LocalServer): Promise<string | null> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const logPath = join(folder, 'errorlog');
  const log = openSync(logPath, 'a', 0o600);
  const written = statSync(logPath).size;
  const child = spawn(process.execPath, [program], {
    detached: true,
    stdio: ['ignore', 'pipe', log],
    env: {
      ...environment,
      MSSQL_TCP_PORT: String(port),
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
  return readFileSync(logPath).subarray(written).toString('utf8').trim();
}

/** Books stay open all day: a server that was killed is back before the next document is saved. */
async function keepRunning(server: LocalServer): Promise<void> {
  let wait = timeBetweenLooks;
  for (;;) {
    await pause(wait, undefined, { ref: false });
    if (kept !== server) return;
    wait = timeBetweenLooks;
    // Without a note another server answered here, whose owner may have stopped it for a while.
    if (readServerNote(server.folder)?.port !== server.port || (await answers(server.port))) continue;
    await start(server).catch((error: Error) => {
      console.error(error.message);
      wait = timeAfterFailure;
    });
  }
}
