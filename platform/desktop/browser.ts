/** Finds a browser of the Chromium family on this computer: for the desktop itself, for printing and for tests. */

import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** `MORVANE_BROWSER` names another one than the first found. */
export function findBrowser(env: NodeJS.ProcessEnv = process.env): string | null {
  if (env.MORVANE_BROWSER) return isProgram(env.MORVANE_BROWSER) ? env.MORVANE_BROWSER : null;
  return candidates(env).find(isProgram) ?? null;
}

/** Why `findBrowser` has found none. */
export function missingBrowser(env: NodeJS.ProcessEnv = process.env): string {
  return env.MORVANE_BROWSER
    ? `The browser that MORVANE_BROWSER names can't be run: ${env.MORVANE_BROWSER}`
    : 'No browser was found: install Chromium, Chrome or Edge, or name one in MORVANE_BROWSER.';
}

function candidates(env: NodeJS.ProcessEnv): string[] {
  if (process.platform === 'win32') {
    const roots = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(
      (root) => root != null,
    );
    return [
      'Google\\Chrome\\Application\\chrome.exe',
      'Chromium\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
    ].flatMap((program) => roots.map((root) => join(root, program)));
  }
  if (process.platform === 'darwin') {
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    );
  }
  const folders = [...(env.PATH ?? '').split(delimiter), '/usr/bin', '/snap/bin'].filter(Boolean);
  return [
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
    'microsoft-edge-stable',
  ].flatMap((name) => folders.map((folder) => join(folder, name)));
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
