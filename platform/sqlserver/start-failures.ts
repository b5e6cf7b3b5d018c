/** Why a server can't start, as its process tells the program that started it: by its exit code. */
export const startFailures = {
  /** Another process holds the folder or the port. */
  inUse: 10,
  fullDisk: 11,
  /** `master.mdf` or its log, where the server knows its databases from. */
  damagedMaster: 12,
} as const;

export type StartFailure = keyof typeof startFailures;

export class StartError extends Error {
  /** Null: nothing that its user could mend. */
  readonly reason: StartFailure | null;
  constructor(reason: StartFailure | null, message: string) {
    super(message);
    this.name = 'StartError';
    this.reason = reason;
  }
}

export const codeOf = (error: unknown): string =>
  error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : '';

/** The log's index of a database is made anew at its first use, and takes the first room that is missing. */
const fullDiskCodes = new Set([
  'SQLITE_FULL',
  'SQLITE_IOERR_WRITE',
  'SQLITE_IOERR_SHMSIZE',
  'ENOSPC',
  'EDQUOT',
]);
export const isFullDisk = (error: unknown): boolean => fullDiskCodes.has(codeOf(error));

export function startFailureOf(error: unknown): StartError {
  if (error instanceof StartError) return error;
  const text = error instanceof Error ? error.message : String(error);
  if (codeOf(error) === 'EADDRINUSE')
    return new StartError('inUse', 'The port is in use by another program.');
  return isFullDisk(error)
    ? new StartError('fullDisk', `The disk is full: ${text}`)
    : new StartError(null, text);
}
