/** The whole server on one data folder: behind the socket there, and behind a port where one is wanted. */
import { createServer, type AddressInfo, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import type { ReadingOptions } from './long-reads/threads.ts';
import { makeOwnFolder } from './place.ts';
import { openServer } from './server.ts';
import { newSignIn, prepareLogins, readLocalKey } from './sign-in.ts';
import { listenInFolder } from './socket.ts';
import { isFullDisk, StartError } from './start-failures.ts';
import { serveConnection } from './wire/connection.ts';

export interface ServerOptions {
  folder: string;
  /** 0: any free one. Null: none, since others on this computer could take it. */
  port: number | null;
  /** null: the login `sa` is off. */
  saPassword: string | null;
  /** Tests let even short reads run in threads. */
  reading?: ReadingOptions;
  /** Asked when the last client has left, then again and again while nobody has been connected for so long. */
  whenIdle?: { seconds: number; left(): void; then(): void };
}

export interface ListeningServer {
  /** 0 without one. */
  port: number;
  /** The password of the user `local`. */
  localKey: string;
  /** False: what is left of a long read keeps the process alive. */
  stop(): Promise<boolean>;
}

/** Locks live in memory, so one process alone may use a folder. The system frees this lock even after a kill. */
function lockFolder(folder: string): Sqlite.Database {
  const lock = new Sqlite(join(folder, 'server.lock'), { timeout: 0 });
  try {
    lock.exec('begin exclusive');
  } catch (error) {
    lock.close();
    if (isFullDisk(error)) throw error;
    throw new StartError('inUse', `The folder ${folder} is in use by another server.`);
  }
  return lock;
}

export async function startServer(options: ServerOptions): Promise<ListeningServer> {
  makeOwnFolder(options.folder);
  const lock = lockFolder(options.folder);
  const localKey = readLocalKey(options.folder);
  const server = openServer(options.folder, options.reading);
  await prepareLogins(server, options.saPassword);

  const signIn = newSignIn(server, localKey);
  const sockets = new Set<{ destroy(): void }>();
  let idleTimer: NodeJS.Timeout | undefined;
  const watchIdle = (): void => {
    clearInterval(idleTimer);
    const { whenIdle } = options;
    if (whenIdle && sockets.size === 0) idleTimer = setInterval(whenIdle.then, whenIdle.seconds * 1000);
  };

  const welcome = (socket: Socket): void => {
    sockets.add(socket);
    watchIdle();
    socket.on('close', () => {
      sockets.delete(socket);
      watchIdle();
      if (sockets.size === 0) options.whenIdle?.left();
    });
  };
  const listeners: Server[] = [];
  const listen = (serve: (socket: Socket) => void): Server => {
    const listener = createServer((socket) => {
      welcome(socket);
      serve(socket);
    });
    listener.maxConnections = 32_767;
    listeners.push(listener);
    return listener;
  };

  async function stop(): Promise<boolean> {
    const closed = listeners.map((listener) => new Promise<unknown>((resolve) => listener.close(resolve)));
    clearInterval(idleTimer);
    for (const session of [...server.sessions.values()]) session.drop();
    for (const socket of sockets) socket.destroy();
    const isQuiet = await server.threads.stop();
    server.databases.closeAll();
    lock.close();
    await Promise.all(closed);
    return isQuiet;
  }

  let port = 0;
  try {
    // Windows has no such sockets in folders.
    if (process.platform !== 'win32') {
      // A program that runs keeps a connection on which it says nothing: so the server stays, though pools close theirs.
      const serve = (socket: Socket): void =>
        void socket
          .once('readable', () => serveConnection(socket, signIn))
          .on('error', () => socket.destroy());
      await listenInFolder(listen(serve), options.folder);
    }
    if (options.port !== null) {
      const listener = listen((socket) => serveConnection(socket, signIn));
      await new Promise<void>((resolve, reject) => {
        listener.once('error', reject);
        listener.listen({ port: options.port!, host: '127.0.0.1', backlog: 1024 }, resolve);
      });
      ({ port } = listener.address() as AddressInfo);
    }
  } catch (error) {
    await stop();
    throw error;
  }
  watchIdle();
  return { port, localKey, stop };
}
