/** Backups that were killed half-way leave their files, which nobody sees and which are as large as the company. */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { removeFile } from '../../local/files.ts';

/** As `atomicWriteFile` names them. */
const unfinished = /^\..+\.(\d+)\.[0-9a-f]{12}\.tmp$/;
/** While a backup is written its file grows all the time. */
const timeToBeWritten = 10 * 60 * 1000;

function runs(id: number): boolean {
  try {
    process.kill(id, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** In a shared folder other computers write, too, and their processes aren't known here. */
export function removeUnfinishedBackups(folder: string, { isShared }: { isShared: boolean }): void {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    const writer = unfinished.exec(name)?.[1];
    if (!writer) continue;
    const path = join(folder, name);
    const isOld = Date.now() - statSync(path).mtimeMs > timeToBeWritten;
    if (isOld || (!isShared && !runs(Number(writer)))) removeFile(path);
  }
}
