/**
 * Programs that use the local server leave their process id in its folder. While one of them runs the server
 * stays, though their pools close every connection when the user pauses.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const notesOf = (folder: string): string => join(folder, 'desktops');

export function noteDesktop(folder: string, process: number): void {
  mkdirSync(notesOf(folder), { recursive: true, mode: 0o700 });
  writeFileSync(join(notesOf(folder), String(process)), '');
}

export function runs(id: number): boolean {
  try {
    process.kill(id, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

export function someDesktopRuns(folder: string): boolean {
  if (!existsSync(notesOf(folder))) return false;
  const noted = readdirSync(notesOf(folder));
  const gone = noted.filter((id) => !runs(Number(id)));
  for (const id of gone) rmSync(join(notesOf(folder), id), { force: true });
  return gone.length < noted.length;
}
