/** The program. */
import { protectMainProcessOutput, startProgram } from './start.ts';

protectMainProcessOutput(process.stdout);
protectMainProcessOutput(process.stderr);
// A mistake in one window's work must not take down all others, with what is typed in them.
process.on('unhandledRejection', (reason) => console.error(reason));
await startProgram(import.meta.dirname);
