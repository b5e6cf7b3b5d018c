/** The whole server on one data folder and one port. */
import { mkdirSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { openServer } from './server.ts';
import { newSignIn, prepareLogins, readLocalKey } from './sign-in.ts';
import { serveConnection } from './wire/connection.ts';

export interface ServerOptions {
  folder: string;
  /** 0: any free one. */
  port: number;
  /** null: the login `sa` is off. */
  saPassword: string | null;
  /** Asked when the last client has left, then again and again while nobody has been connected for so long. */
  whenIdle?: { seconds: number; left(): void; then(): void };
}

export interface ListeningServer {
  port: number;
  /** The password of the user `local`. */
  localKey: string;
  stop(): Promise<void>;
}

/** Locks live in memory, so one process alone may use a folder. The system frees this lock even after a kill. */
function lockFolder(folder: string): Sqlite.Database {
  const lock = new Sqlite(join(folder, 'server.lock'), { timeout: 0 });
  try {
    lock.exec('begin exclusive');
  } catch {
    lock.close();
    throw new Error(`The folder ${folder} is in use by another server.`);
  }
  return lock;
}

export async function startServer(options: ServerOptions): Promise<ListeningServer> {
  mkdirSync(options.folder, { recursive: true, mode: 0o700 });
  const lock = lockFolder(options.folder);
  const localKey = readLocalKey(options.folder);
  const server = openServer(options.folder);
  await prepareLogins(server, options.saPassword);

  const signIn = newSignIn(server, localKey);
  const sockets = new Set<{ destroy(): void }>();
  let idleTimer: NodeJS.Timeout | undefined;
  const watchIdle = (): void => {
    clearInterval(idleTimer);
    const { whenIdle } = options;
    if (whenIdle && sockets.size === 0) idleTimer = setInterval(whenIdle.then, whenIdle.seconds * 1000);
  };

  const listener = createServer((socket) => {
    sockets.add(socket);
    watchIdle();
    socket.on('close', () => {
      sockets.delete(socket);
      watchIdle();
      if (sockets.size === 0) options.whenIdle?.left();
    });
    serveConnection(socket, signIn);
  });
  listener.maxConnections = 32_767;

  const close = (): void => {
    clearInterval(idleTimer);
    for (const session of [...server.sessions.values()]) session.drop();
    for (const socket of sockets) socket.destroy();
    server.databases.closeAll();
    lock.close();
  };
  try {
    await new Promise<void>((resolve, reject) => {
      listener.once('error', reject);
      listener.listen({ port: options.port, host: '127.0.0.1', backlog: 1024 }, resolve);
    });
  } catch (error) {
    close();
    throw error;
  }
  watchIdle();
  return {
    port: (listener.address() as AddressInfo).port,
    localKey,
    async stop() {
      const closed = new Promise<void>((resolve) => listener.close(() => resolve()));
      close();
      await closed;
    },
  };
}
