/** What every stage of the server shares: SQL types, values as they are kept, results and errors. */

export type SqlType =
  | {
      name:
        | 'bit'
        | 'smallint'
        | 'int'
        | 'bigint'
        | 'float'
        | 'date'
        | 'datetime'
        | 'datetime2'
        | 'datetimeoffset';
    }
  | { name: 'numeric'; precision: number; scale: number }
  | { name: 'nvarchar' | 'varchar' | 'varbinary'; length: number | 'max' };

/**
 * A value as SQLite keeps it and as rows hand it on:
 * whole numbers and bits as bigint; float as number; numeric as value × 10^scale, a bigint while it fits
 * 63 bits, else the text of its digits; text as text; date as `2026-01-02`; the types with a time as the
 * UTC instant `2026-01-02 13:45:00.1234567`.
 */
export type StoredValue = null | bigint | number | string | Uint8Array;

/** A parameter or variable of a batch. Names carry their @ and compare without letter case. */
export interface Parameter {
  name: string;
  type: SqlType;
  value: StoredValue;
}

export interface ResultColumn {
  name: string;
  type: SqlType;
  nullable: boolean;
  identity?: boolean;
}

/** One message of the server to its client. `severity` is what the protocol calls class. */
export class SqlError extends Error {
  readonly number: number;
  readonly severity: number;
  /** Errors sent before this one, such as 1785 before 1750. */
  readonly preceding: SqlError[];
  /** Line of the batch where it was found, counted from 1. */
  line = 1;
  constructor(number: number, message: string, severity = 16, preceding: SqlError[] = []) {
    super(message);
    this.name = 'SqlError';
    this.number = number;
    this.severity = severity;
    this.preceding = preceding;
  }
}

/** Where a running batch sends what it finds, in order. The wire implements it. */
export interface Output {
  columns(columns: ResultColumn[]): void;
  row(values: StoredValue[]): void;
  /** Rows as they are sent, from a reading thread. The next ones wait for the promise, if there is one. */
  rows(written: Uint8Array): Promise<void> | null;
  /** Ends a statement. Without a count the statement neither read nor changed rows, or counts are off. */
  done(count?: number): void;
  error(error: SqlError): void;
  message(text: string): void;
}

/** One signed-in connection, as the wire drives it. Calls never overlap, but for `cancel` and `close`. */
export interface Session {
  readonly id: number;
  readonly database: string;
  /** Transaction that the driver opened; 0 without one. */
  readonly transaction: bigint;
  /**
   * Runs one batch. Errors go to the output, never out of the promise. `parameters` is null for a plain
   * batch and a list for `sp_executesql`, whose SET options and temporary objects end with it.
   */
  run(text: string, parameters: Parameter[] | null, output: Output): Promise<void>;
  /** A procedure called by name instead of a text. */
  call(procedure: string, parameters: Parameter[], output: Output): Promise<{ returned: number }>;
  /** `fromOneMoment`: what others commit meanwhile isn't seen, and holds nobody up. */
  begin(fromOneMoment?: boolean): Promise<void>;
  commit(): Promise<void>;
  rollback(): Promise<void>;
  /** Stops a waiting statement of this session. */
  cancel(): void;
  /** The connection is gone: roll back, give back every lock. */
  close(): void;
}
