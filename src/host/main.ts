/** The program. */
import { protectMainProcessOutput, startProgram } from './start.ts';

protectMainProcessOutput(process.stdout);
protectMainProcessOutput(process.stderr);
await startProgram(import.meta.dirname);
