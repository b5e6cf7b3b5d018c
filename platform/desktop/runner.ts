/** Runs the browser that shows the surface: starts it, and finds out how it ended. */

import { spawn, type ChildProcess } from 'node:child_process';
import { mkdirSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isRunning } from '../processes.ts';
import { findBrowser, missingBrowser } from './browser.ts';

/** A browser that hasn't read by then where it shall lead shows nothing any more. */
const timeToRead = 2 * 60_000;

export interface Runner {
  /**
   * Shows an address that nobody else may learn: command lines can be read by other users. `ended` is called once,
   * with the reason if the browser did not end in order.
   */
  start(address: string, ended: (reason: string | null) => void): void;
  /** Shows a further window of the same browser, such as a page to print. */
  show(address: string): void;
  /** Waits for the browser's end, but not for ever. */
  end(patience: number): Promise<void>;
  /** The surface stands: the file with its address is needed no longer. */
  settled(): void;
  stop(): Promise<void>;
}

export function createRunner(userData: string, appId: string): Runner {
  const profile = join(userData, 'browser');
  const isRoot = process.platform === 'linux' && process.getuid?.() === 0;
  let browser: ChildProcess | null = null;

  /** Files that lead the browser on to an address: each has its own, since several programs may start at once. */
  const leads = new Set<string>();
  let lastLead = 0;

  /** Windows removes no file that a virus scanner has open. The next start does, and its address ends with us. */
  function forget(file: string) {
    try {
      rmSync(file, { force: true });
      leads.delete(file);
    } catch (error) {
      console.warn('The address of the desktop could not be removed', error);
    }
  }
  const forgetAddresses = () => leads.forEach(forget);

  /** Programs that were killed have left theirs. */
  function forgetOthers() {
    for (const name of readdirSync(userData)) {
      const owner = /^desktop-(\d+)-\d+\.html$/.exec(name)?.[1];
      if (owner && !isRunning(Number(owner))) forget(join(userData, name));
    }
  }

  function leadTo(address: string): string {
    const file = join(userData, `desktop-${process.pid}-${(lastLead += 1)}.html`);
    const script = `<script>location.replace(${JSON.stringify(address)})</script>`;
    const page = `<!doctype html><meta charset="utf-8"><body style="background:#e2eaed">${script}`;
    writeFileSync(file, page, { mode: 0o600 });
    leads.add(file);
    setTimeout(forget, timeToRead, file).unref();
    return file;
  }

  function run(address: string): ChildProcess | null {
    const program = findBrowser();
    if (!program) return null;
    const options = [
      `--app=${pathToFileURL(leadTo(address)).href}`,
      `--user-data-dir=${profile}`,
      '--start-maximized',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-sync',
      '--disable-background-networking',
      '--disable-background-mode',
      '--disable-component-update',
      '--disable-background-timer-throttling',
      '--disable-features=Translate,msForceBrowserSignIn',
      '--hide-crash-restore-bubble',
      // Or Edge on Windows may start itself anew, and its end would be unseen.
      '--edge-skip-compat-layer-relaunch',
      ...(process.platform === 'linux' ? [`--class=${appId}`] : []),
      ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    ];
    // Windows ends all others with the program, and with them a print that the user still looks at.
    return spawn(program, options, { stdio: 'ignore', detached: process.platform === 'win32' });
  }

  return {
    start(address, ended) {
      let started: ChildProcess | null;
      try {
        mkdirSync(profile, { recursive: true, mode: 0o700 });
        prepareProfile(profile);
        forgetAddresses();
        forgetOthers();
        started = run(address);
      } catch (error) {
        return ended(`The browser could not be started: ${(error as Error).message}`);
      }
      browser = started;
      if (!started) return ended(missingBrowser());
      const end = (reason: string | null) => {
        if (browser === started) browser = null;
        ended(reason);
      };
      started.once('error', (error) => end(`The browser could not be started: ${error.message}`));
      started.once('exit', (code, signal) =>
        end(code === 0 ? null : `The browser ended with ${signal ?? `error ${code}`}`),
      );
    },
    show(address) {
      run(address)?.on('error', (error) => console.error('The browser could not be started', error));
    },
    settled: forgetAddresses,
    end: (patience) =>
      new Promise((done) => {
        if (!browser) return done();
        browser.on('exit', () => done());
        setTimeout(done, patience);
      }),
    async stop() {
      const last = browser;
      forgetAddresses();
      if (!last) return;
      const end = new Promise((done) => last.on('exit', done));
      last.kill('SIGKILL');
      await end;
    },
  };
}

/** What the browser would do of itself, and a desktop program must not: offer translations, keep passwords, fill forms. */
const ownSettings = {
  translate: { enabled: false },
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  profile: { password_manager_enabled: false },
  printing: {
    print_preview_sticky_settings: {
      appState: JSON.stringify({ version: 2, isHeaderFooterEnabled: false, isCssBackgroundEnabled: true }),
    },
  },
};

function prepareProfile(profile: string) {
  const file = join(profile, 'Default', 'Preferences');
  let settings: Settings = {};
  try {
    settings = JSON.parse(readFileSync(file, 'utf8')) as Settings;
  } catch {
    // a new profile
  }
  // In the print dialog the user's own last choices hold.
  const chosen = (settings.printing as Settings | undefined)?.print_preview_sticky_settings;
  const { printing, ...others } = ownSettings;
  mkdirSync(join(profile, 'Default'), { recursive: true });
  writeFileSync(file, JSON.stringify(merged(settings, chosen ? others : { printing, ...others })));
}

interface Settings {
  [name: string]: unknown;
}

function merged(settings: Settings, changes: Settings): Settings {
  const result = { ...settings };
  for (const [name, change] of Object.entries(changes)) {
    const isGroup = typeof change === 'object' && change != null;
    result[name] = isGroup
      ? merged((settings[name] as Settings | undefined) ?? {}, change as Settings)
      : change;
  }
  return result;
}
