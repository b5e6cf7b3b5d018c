/**
 * The local SQL Server as a process. MSSQL_TCP_PORT (1433; 0 takes any free port; `none`: it is reached over the socket
 * in its folder alone), MSSQL_DATA_DIR and MSSQL_SA_PASSWORD set it up; MSSQL_IDLE_SECONDS ends it after that time
 * without a connection.
 */
import { folderFrom, readServerNote } from './place.ts';
import { startServer, type ListeningServer } from './listen.ts';
import { startFailureOf, startFailures } from './start-failures.ts';

const { env } = process;
// Books and keys are for their owner alone, wherever the folder lies.
process.umask(0o077);
// Where nothing can be written, the books can still be read: a full disk must not end the server with its log.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined);

function fail(error: unknown): never {
  const failure = startFailureOf(error);
  console.error(failure.message);
  process.exit(failure.reason ? startFailures[failure.reason] : 1);
}

function portFromEnvironment(): number | null {
  if (env['MSSQL_TCP_PORT'] === 'none') return null;
  const port = Number(env['MSSQL_TCP_PORT'] || 1433);
  if (!Number.isInteger(port) || port < 0 || port > 65_535)
    fail(new Error('MSSQL_TCP_PORT must be a port number.'));
  return port;
}

let server: ListeningServer | null = null;
let ending = false;

async function end(): Promise<void> {
  if (ending) return;
  ending = true;
  if (server && !(await server.stop())) process.kill(process.pid, 'SIGKILL'); // All files are closed.
  process.exit(0);
}

process.on('SIGTERM', () => void end());
process.on('SIGINT', () => void end());

const folder = folderFrom(env);
const idleSeconds = Number(env['MSSQL_IDLE_SECONDS'] || 0);
try {
  server = await startServer({
    folder,
    port: portFromEnvironment(),
    saPassword: env['MSSQL_SA_PASSWORD'] || null,
    ...(idleSeconds > 0 && {
      whenIdle: {
        seconds: idleSeconds,
        left: () => void (readServerNote(folder)?.build === null && end()),
        then: () => void end(),
      },
    }),
  });
} catch (error) {
  fail(error);
}
console.log(`SQL Server: ${server.port ? `127.0.0.1:${server.port}` : folder}`);
