/** What only Windows has: folders that OneDrive or the user moved, drives with letters, and names that it refuses. */

import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { access } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const foldersKey = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';

/** The exported file has all letters; what `reg query` prints has only those of the console. */
export function movedFolders(): { documents?: string; downloads?: string } {
  const tool = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe');
  const file = join(tmpdir(), `folders-${process.pid}.reg`);
  try {
    execFileSync(tool, ['export', foldersKey, file, '/y'], {
      stdio: 'ignore',
      windowsHide: true,
      timeout: 5000,
    });
    const texts = readRegistryFile(readFileSync(file, 'utf16le'));
    return { documents: texts.Personal, downloads: texts['{374DE290-123F-4565-9164-39C4925E467B}'] };
  } catch {
    return {};
  } finally {
    // A virus scanner may have it open. Node.js tries again by itself, though only for `recursive`.
    rmSync(file, { force: true, recursive: true, maxRetries: 10 });
  }
}

/** The texts of one key by their names, with variables such as %USERPROFILE% filled in. */
export function readRegistryFile(content: string, env = process.env): Partial<Record<string, string>> {
  const lines = content.replace(/\\\r\n\s*/g, '').matchAll(/^"(.+?)"=(?:"(.*)"|hex\(2\):([\da-f,]*))\r$/gim);
  return Object.fromEntries(
    [...lines].map(([, name, plain, bytes = '']) => {
      const text =
        plain?.replace(/\\(.)/g, '$1') ?? Buffer.from(bytes.replaceAll(',', ''), 'hex').toString('utf16le');
      return [name, text.replace(/\0+$/, '').replace(/%([^%]+)%/g, (all, key: string) => env[key] ?? all)];
    }),
  );
}

/** All are asked at once, and not for long: a network drive out of reach takes many seconds to say so. */
export async function drives(): Promise<string[]> {
  if (process.platform !== 'win32') return [];
  const found: string[] = [];
  const asked = Array.from({ length: 26 }, (_, index) => {
    const drive = `${String.fromCharCode(65 + index)}:\\`;
    return access(drive).then(
      () => void found.push(drive),
      () => undefined,
    );
  });
  await Promise.race([Promise.all(asked), new Promise((done) => setTimeout(done, 500))]);
  return found.sort();
}

/** A colon would hide what is written in a part of another file, without an error. */
export const isRefusedName = (path: string): boolean =>
  process.platform === 'win32' && /[<>:"|?*]/.test(path.replace(/^[a-z]:/i, ''));
