/** How the system protects a few bytes for the current user. */

import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

export interface SystemProtection {
  protect(bytes: Buffer): Buffer;
  unprotect(bytes: Buffer): Buffer;
}

/** Windows has its data protection, and in every version a PowerShell that reaches it. */
const windows: SystemProtection = {
  protect: (bytes) => ask('Protect', bytes),
  unprotect: (bytes) => ask('Unprotect', bytes),
};

/** Elsewhere the rights on the file have to do. */
const fileRights: SystemProtection = { protect: (bytes) => bytes, unprotect: (bytes) => bytes };

export const systemProtection = process.platform === 'win32' ? windows : fileRights;

/** The bytes travel over standard input and output: other users can read command lines. */
function ask(operation: 'Protect' | 'Unprotect', bytes: Buffer): Buffer {
  const script = `
    $ErrorActionPreference = 'Stop'
    Add-Type -AssemblyName System.Security
    $given = [Convert]::FromBase64String([Console]::In.ReadToEnd())
    $made = [Security.Cryptography.ProtectedData]::${operation}($given, $null, 'CurrentUser')
    [Console]::Out.Write([Convert]::ToBase64String($made))`;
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
    { input: bytes.toString('base64'), encoding: 'utf8', windowsHide: true, timeout: 30_000 },
  );
  if (error) throw error;
  if (status !== 0 || !stdout) throw new Error(`Windows data protection refused: ${stderr.trim()}`);
  return Buffer.from(stdout, 'base64');
}
