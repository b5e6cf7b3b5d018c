/**
 * A server that was switched off or unplugged says nothing, and the system would let a request wait for minutes. So
 * while an answer is due, the road to the server is tried, and the connection is given up when there is none.
 * Over ODBC the driver of Windows sees to it.
 */
import { connect, type Socket } from 'node:net';

export interface WatchedConnection {
  socket?: Socket;
  /** The one that runs now. */
  request?: unknown;
}

/** A connection may die alone while the server answers others. The system asks it so often, and gives it up after ten questions. */
const QUESTIONS_BEGIN_AFTER_MS = 5000;

export function watchForSilence(connection: WatchedConnection, connectionTimeout: number): void {
  const { socket } = connection;
  if (!socket?.remoteAddress || !socket.remotePort) return;
  socket.setKeepAlive(true, QUESTIONS_BEGIN_AFTER_MS);
  const address = { host: socket.remoteAddress, port: socket.remotePort, timeout: connectionTimeout };
  let heard = 0;
  const timer = setInterval(() => {
    const isSilent = connection.request && socket.bytesRead === heard;
    heard = socket.bytesRead;
    if (!isSilent) return;
    const road = connect(address, () => road.destroy());
    const giveUp = (): void => {
      road.destroy();
      socket.destroy(new Error('SQL Server connection lost: the server no longer answers'));
    };
    road.once('timeout', giveUp).once('error', giveUp);
  }, connectionTimeout / 2);
  timer.unref();
  socket.once('close', () => clearInterval(timer));
}
