/** The user's own folders on each system. */

import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { movedFolders } from './windows.ts';

export interface Folders {
  userData: string;
  documents: string;
  downloads: string;
}

export function userFolders(name: string, userData?: string): Folders {
  const home = homedir();
  const settings =
    process.platform === 'win32'
      ? (process.env.APPDATA ?? join(home, 'AppData', 'Roaming'))
      : process.platform === 'darwin'
        ? join(home, 'Library', 'Application Support')
        : (process.env.XDG_CONFIG_HOME ?? join(home, '.config'));
  // Windows takes a moment to tell them, and no start should wait for that.
  let moved: ReturnType<typeof movedFolders> | undefined;
  const onWindows = (which: 'documents' | 'downloads') =>
    process.platform === 'win32' ? (moved ??= movedFolders())[which] : undefined;
  return {
    userData: userData ?? join(settings, name),
    get documents() {
      return onWindows('documents') ?? ownFolder('XDG_DOCUMENTS_DIR', settings) ?? join(home, 'Documents');
    },
    get downloads() {
      return onWindows('downloads') ?? ownFolder('XDG_DOWNLOAD_DIR', settings) ?? join(home, 'Downloads');
    },
  };
}

/** Linux desktops name these folders in the user's language and keep the names in a file. */
function ownFolder(key: string, settings: string): string | null {
  const file = join(settings, 'user-dirs.dirs');
  if (process.platform !== 'linux' || !existsSync(file)) return null;
  const path = new RegExp(`^${key}="(.*)"$`, 'm').exec(readFileSync(file, 'utf8'))?.[1];
  return path ? path.replace('$HOME', homedir()) : null;
}
