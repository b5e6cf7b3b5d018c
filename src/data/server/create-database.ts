import { quoteSqlServerIdentifier } from '../dialect/text.ts';

/**
 * SQL Server Express would close a database whenever nobody uses it, and to open it again can take longer than a sign-in
 * waits. Elsewhere its log would grow until the disk is full, since the program makes backups of its own kind.
 */
export function createDatabaseText(name: string): string {
  const database = quoteSqlServerIdentifier(name);
  return `CREATE DATABASE ${database}; ALTER DATABASE ${database} SET AUTO_CLOSE OFF, RECOVERY SIMPLE;`;
}
