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
