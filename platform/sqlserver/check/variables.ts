/** How texts for SQLite name the variables of a batch, and the values that the server itself supplies. */
import { SqlError } from '../types.ts';

export function undeclaredVariable(name: string): SqlError {
  return new SqlError(137, `Must declare the scalar variable "${name}".`, 15);
}

/** Parameter of SQLite for a variable: `@total`. Marks that SQLite refuses in names become `$` and their number. */
export function variableSql(name: string): string {
  return `@${variableKey(name)}`;
}

/** Key of the variable's value among the bound values. */
export function variableKey(name: string): string {
  return name
    .toLowerCase()
    .slice(1)
    .replace(/[^a-z0-9_\u0080-\uffff]/g, (mark) => `$${mark.charCodeAt(0)}_`);
}

/** Values that every statement may read without declaring them. */
export const serverValues = {
  utcNow: '@$utcnow',
  now: '@$now',
  rowCount: '@$rowcount',
  transactionCount: '@$trancount',
  serverName: '@$servername',
  database: '@$database',
  login: '@$login',
} as const;
