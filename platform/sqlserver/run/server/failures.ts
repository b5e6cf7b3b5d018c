/** What SQLite reports, told in the numbers of SQL Server. */
import { Cancelled } from '../../locks.ts';
import { codeOf, isFullDisk } from '../../start-failures.ts';
import { SqlError } from '../../types.ts';

export const isDamagedFile = (error: unknown): boolean => /^SQLITE_(CORRUPT|NOTADB)/.test(codeOf(error));

/** Errors with a number of their own pass unchanged. */
export function sqliteFailure(error: unknown, database: string): Error {
  if (error instanceof SqlError || error instanceof Cancelled) return error;
  const code = codeOf(error);
  if (isFullDisk(error)) {
    return new SqlError(
      1105,
      `Could not allocate space in database '${database}' because the 'PRIMARY' filegroup is full. Create disk space by deleting unneeded files.`,
      17,
    );
  }
  if (isDamagedFile(error)) {
    return new SqlError(
      824,
      `SQL Server detected a logical consistency-based I/O error in database '${database}'. Complete a full database consistency check (DBCC CHECKDB).`,
      24,
    );
  }
  if (code.startsWith('SQLITE_IOERR') || code.startsWith('SQLITE_CANTOPEN')) {
    return new SqlError(
      823,
      `The operating system returned an error to SQL Server in the files of database '${database}'.`,
      24,
    );
  }
  if (code.startsWith('SQLITE_READONLY')) {
    return new SqlError(3906, `Failed to update database "${database}" because the database is read-only.`);
  }
  if (code.startsWith('SQLITE_BUSY') || code.startsWith('SQLITE_LOCKED')) {
    // Another database was written to after this transaction had read it: only a new one sees both alike.
    return new SqlError(
      1205,
      `Transaction was deadlocked on lock resources with another process in database '${database}' and has been chosen as the deadlock victim. Rerun the transaction.`,
      13,
    );
  }
  // A fault of this server, not of the statement: the text helps to mend it.
  const text = error instanceof Error ? error.message : String(error);
  if (process.env['MSSQL_SHOW_FAULTS']) console.error(error);
  return new SqlError(8624, `Internal Query Processor Error: ${text}`);
}

export function missingDatabase(name: string): SqlError {
  return new SqlError(
    911,
    `Database '${name}' does not exist. Make sure that the name is entered correctly.`,
  );
}
