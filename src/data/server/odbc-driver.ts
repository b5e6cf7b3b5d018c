/** Which ODBC driver for SQL Server this computer has. Asked on Windows only: elsewhere the program needs none. */
import { execFileSync } from 'node:child_process';
import { win32 } from 'node:path';

export interface OdbcDriverChoice {
  /** Wins over everything found on the computer. */
  odbcDriver?: string;
  /** Chosen from in place of the computer's own list. */
  installedOdbcDrivers?: readonly string[];
}

export type RegistryQuery = (tool: string, arguments_: readonly string[]) => string;

/** Elsewhere for trying the driver alone. */
export const usesOdbc = process.platform === 'win32' || process.env.MORVANE_ODBC === '1';

let discovered = '';

export function getSqlServerOdbcDriver({ odbcDriver, installedOdbcDrivers }: OdbcDriverChoice = {}): string {
  const wanted = odbcDriver?.trim();
  if (wanted) {
    if (hasConnectionStringSyntax(wanted)) throw new Error('SQL Server ODBC driver name is invalid');
    return wanted;
  }
  const given = installedOdbcDrivers && selectSqlServerOdbcDriver(installedOdbcDrivers);
  if (given) return given;
  discovered ||= discoverSqlServerOdbcDriver() ?? '';
  if (!discovered) throw new Error('No compatible 64-bit SQL Server ODBC driver is installed');
  return discovered;
}

/** What would end a value of a connection string early, or start another key. */
export const hasConnectionStringSyntax = (value: string): boolean => /[;{}\u0000-\u001f\u007f]/.test(value);

const runRegistryTool: RegistryQuery = (tool, arguments_) =>
  execFileSync(tool, arguments_, { encoding: 'utf8', windowsHide: true, timeout: 5000 });

export function discoverSqlServerOdbcDriver(
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  queryRegistry: RegistryQuery = runRegistryTool,
): string | null {
  const configured = environment.MORVANE_SQLSERVER_ODBC_DRIVER?.trim();
  if (configured) return configured;
  if (platform !== 'win32') return null;
  const windowsFolder = environment.SystemRoot || environment.SYSTEMROOT || 'C:\\Windows';
  try {
    const output = queryRegistry(win32.join(windowsFolder, 'System32', 'reg.exe'), [
      'query',
      'HKLM\\SOFTWARE\\ODBC\\ODBCINST.INI\\ODBC Drivers',
      '/reg:64',
    ]);
    return selectSqlServerOdbcDriver(parseInstalledOdbcDriverNames(output));
  } catch {
    return null;
  }
}

export const parseInstalledOdbcDriverNames = (output: string): string[] =>
  output.split(/\r?\n/).flatMap((line) => /^\s+(.+?)\s+REG_\w+\s+\S/.exec(line)?.[1]?.trim() ?? []);

const families = [
  /^ODBC\s+Driver\s+(\d+(?:\.\d+)?)\s+for\s+SQL\s+Server$/i,
  /^SQL\s+Server\s+Native\s+Client\s+(\d+(?:\.\d+)?)$/i,
  /^SQL\s+Server$/i,
];

/** The newest driver of the best family. */
export function selectSqlServerOdbcDriver(names: readonly string[]): string | null {
  const ranked = names
    .map((name) => name.trim())
    .flatMap((name) => {
      const family = families.findIndex((form) => form.test(name));
      return family < 0 ? [] : { name, family, version: Number(families[family]?.exec(name)?.[1] ?? 0) };
    })
    .sort((left, right) => left.family - right.family || right.version - left.version);
  return ranked[0]?.name ?? null;
}
