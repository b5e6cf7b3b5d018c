/** Damage as a power failure leaves it. */
import { join } from 'node:path';
import Database from 'better-sqlite3';

/** An index that says other than its table. */
export function breakIndex(serverFolder: string, databaseName: string): void {
  const file = new Database(join(serverFolder, `${databaseName}.mdf`));
  file.function('sort_key', { deterministic: true, varargs: true }, () => 'x');
  file.exec(`UPDATE currencies SET currency_name = 'X0' WHERE id = 1`);
  file.close();
}
