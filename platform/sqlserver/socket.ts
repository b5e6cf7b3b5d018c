/** Connections over the socket in the server's folder. */
import { rmSync } from 'node:fs';
import { connect, type Server, type Socket } from 'node:net';
import { dirname } from 'node:path';
import { makeOwnFolder, socketOf } from './place.ts';

/** Null: nobody answers. */
export function reachServer(folder: string): Promise<Socket | null> {
  return new Promise((resolve) => {
    const socket = connect(socketOf(folder));
    socket.once('connect', () => resolve(socket));
    socket.on('error', () => resolve(null));
  });
}

/** Whoever calls it holds the folder: a socket that stands there was left by a killed server. */
export async function listenInFolder(listener: Server, folder: string): Promise<void> {
  const path = socketOf(folder);
  makeOwnFolder(dirname(path));
  rmSync(path, { force: true });
  await new Promise<void>((resolve, reject) => {
    listener.once('error', reject);
    listener.listen({ path, backlog: 1024 }, resolve);
  });
}
