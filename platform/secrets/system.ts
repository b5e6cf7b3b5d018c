/** How the system protects a few bytes for the current user. */

import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

export interface SystemProtection {
  protect(bytes: Buffer): Buffer;
  unprotect(bytes: Buffer): Buffer;
  /** In the same order; null: it isn't this user's, or of another computer. */
  unprotectAll(values: readonly Buffer[]): (Buffer | null)[];
}

const data = '[Security.Cryptography.ProtectedData]';

/** Windows has its data protection, and in every version a PowerShell that reaches it. */
const windows: SystemProtection = {
  protect: (bytes) => convert('Protect', bytes),
  unprotect: (bytes) => convert('Unprotect', bytes),
  unprotectAll(values) {
    const opened = ask(
      `
      $made = [Console]::In.ReadToEnd().Split(' ') | ForEach-Object { try { [Convert]::ToBase64String(${data}::Unprotect([Convert]::FromBase64String($_), $null, 'CurrentUser')) } catch { '' } }
      [Console]::Out.Write($made -join ' ')`,
      values.map((bytes) => bytes.toString('base64')).join(' '),
      values.length,
    );
    return opened.split(' ').map((text) => (text ? Buffer.from(text, 'base64') : null));
  },
};

/** Elsewhere the rights on the file have to do. */
const fileRights: SystemProtection = {
  protect: (bytes) => bytes,
  unprotect: (bytes) => bytes,
  unprotectAll: (values) => values.map(() => null),
};

export const systemProtection = process.platform === 'win32' ? windows : fileRights;

function convert(operation: 'Protect' | 'Unprotect', bytes: Buffer): Buffer {
  const made = ask(
    `
    $given = [Convert]::FromBase64String([Console]::In.ReadToEnd())
    $made = ${data}::${operation}($given, $null, 'CurrentUser')
    [Console]::Out.Write([Convert]::ToBase64String($made))`,
    bytes.toString('base64'),
  );
  if (!made) throw new Error('Windows data protection gave no answer');
  return Buffer.from(made, 'base64');
}

/** The bytes travel over standard input and output: other users can read command lines. */
function ask(lines: string, input: string, count = 1): string {
  const script = `
    $ErrorActionPreference = 'Stop'
    Add-Type -AssemblyName System.Security
    ${lines.trim()}`;
  const system = process.env.SystemRoot ?? 'C:\\Windows';
  const { status, stdout, stderr, error } = spawnSync(
    join(system, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    [
      '-NoLogo',
      '-NoProfile',
      '-NonInteractive',
      '-Command',
      script
        .trim()
        .split(/\s*\n\s*/)
        .join('; '),
    ],
    { input, encoding: 'utf8', windowsHide: true, timeout: 30_000 + 10 * count, maxBuffer: Infinity },
  );
  if (error) throw error;
  if (status !== 0) throw new Error(`Windows data protection refused: ${stderr.trim()}`);
  return stdout;
}
