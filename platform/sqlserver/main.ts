/**
 * The local SQL Server as a process. MSSQL_TCP_PORT (1433; 0 takes any free port), MSSQL_DATA_DIR and
 * MSSQL_SA_PASSWORD set it up; MSSQL_IDLE_SECONDS ends it after that time without a connection and without a program
 * that uses it.
 */
import { folderFrom, readServerNote, someDesktopRuns } from './desktops.ts';
import { startServer, type ListeningServer } from './listen.ts';

const { env } = process;
// Books and keys are for their owner alone, wherever the folder lies.
process.umask(0o077);

function fail(error: unknown): never {
  const code = error instanceof Error && 'code' in error ? error.code : '';
  const text = error instanceof Error ? error.message : String(error);
  console.error(
    code === 'EADDRINUSE' ? `Port ${env['MSSQL_TCP_PORT'] ?? 1433} is in use by another program.` : text,
  );
  process.exit(1);
}

function portFromEnvironment(): number {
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
  await server?.stop();
  process.exit(0);
}

process.on('SIGTERM', () => void end());
process.on('SIGINT', () => void end());

const folder = folderFrom(env);
const idleSeconds = Number(env['MSSQL_IDLE_SECONDS'] || 0);
const endUnused = (): void => void (someDesktopRuns(folder) || end());
try {
  server = await startServer({
    folder,
    port: portFromEnvironment(),
    saPassword: env['MSSQL_SA_PASSWORD'] || null,
    ...(idleSeconds > 0 && {
      whenIdle: {
        seconds: idleSeconds,
        left: () => void (readServerNote(folder)?.build === null && endUnused()),
        then: endUnused,
      },
    }),
  });
} catch (error) {
  fail(error);
}
console.log(`SQL Server: 127.0.0.1:${server.port}`);
