/** The program. */
import { protectMainProcessOutput, startProgram } from './start.ts';

protectMainProcessOutput(process.stdout);
protectMainProcessOutput(process.stderr);
await startProgram(import.meta.dirname);

// A mistake in one window's work must not take down all others, with what is typed in them.
for (const mistake of ['uncaughtException', 'unhandledRejection']) {
  process.on(mistake, (error: NodeJS.ErrnoException | undefined) => {
    // Where nothing can be written, the complaint about it can't either.
    if (error?.syscall !== 'write') console.error(error);
  });
}
