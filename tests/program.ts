/**
 * The whole program in a process of its own, and a browser that shows its desktop.
 *
 *   const program = await startProgram();             // against a SQL Server of this test's own
 *   const page = await program.window('open-database');
 *   await program.close();
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Frame, type Page } from 'playwright-core';
import { findBrowser } from '../platform/desktop/browser.ts';
import { sharedTestServer } from '../platform/sqlserver/testing.ts';
import type { Bridge, RequestName } from '../src/contract/bridge.ts';
import { answerLate } from './late-answers.ts';

export interface TestProgram {
  surface: Page;
  userData: string;
  /** What it wrote to its consoles. */
  output(): string;
  /** The page of a window, once it is on the screen. */
  window(route: string): Promise<Frame>;
  /** Asks as the main window. */
  ask(name: RequestName, argument?: unknown): Promise<unknown>;
  ended: Promise<number | null>;
  close(): Promise<void>;
}

/**
 * `settings` is the text of the settings file; null: a first start, without any. A folder given as `userData` is used
 * as it is, and stays.
 */
export async function startProgram({
  settings,
  userData: given,
  size = { width: 1366, height: 768 },
  lateness,
}: {
  settings?: string | null;
  userData?: string;
  size?: { width: number; height: number };
  /** How long each answer of the host takes to a page, in milliseconds. */
  lateness?: () => number;
} = {}): Promise<TestProgram> {
  const server = await sharedTestServer();
  const userData = given ?? mkdtempSync(join(tmpdir(), 'program-'));
  if (settings !== null && !given) {
    const own = JSON.stringify({ server: `127.0.0.1,${server.port}` });
    writeFileSync(join(userData, 'sqlserver-settings.json'), settings ?? own);
  }
  const starting = chromium.launch({ executablePath: findBrowser() ?? undefined });
  const child = spawn(process.execPath, [fileURLToPath(new URL('../build/host.js', import.meta.url))], {
    env: {
      ...process.env,
      MORVANE_DESKTOP: 'serve',
      MORVANE_TEST_USER_DATA_DIR: userData,
      MSSQL_DATA_DIR: server.folder,
    },
  });
  // A test that is broken off leaves nothing behind.
  process.once('exit', () => child.kill());
  const ended = once(child, 'exit').then(([code]) => code as number | null);
  let output = '';
  const address = await new Promise<string>((done, fail) => {
    for (const stream of [child.stdout, child.stderr]) {
      stream.on('data', (text: Buffer) => {
        output += String(text);
        const found = /^Desktop: (\S+)\n/m.exec(output)?.[1];
        if (found) done(found);
      });
    }
    void ended.then((code) => fail(new Error(`The program ended with ${code}: ${output}`)));
  });

  const browser = await starting;
  const surface = await browser.newPage({ viewport: size, locale: 'ar' });
  if (lateness) await answerLate(surface, lateness);
  await surface.goto(address);
  const window = async (route: string) => {
    const frame = await surface.waitForSelector(`iframe[data-route="${route}"]:not([data-hidden])`);
    return (await frame.contentFrame())!;
  };
  return {
    surface,
    userData,
    output: () => output,
    window,
    async ask(name, argument) {
      const main = await window('main');
      return main.evaluate(
        ([request, given]) =>
          (globalThis as unknown as { morvaneWindow: Record<string, (given: unknown) => unknown> })
            .morvaneWindow[request]!(given),
        [name satisfies keyof Bridge, argument] as const,
      );
    },
    ended,
    async close() {
      await browser.close();
      child.kill();
      await ended;
      if (!given) rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
