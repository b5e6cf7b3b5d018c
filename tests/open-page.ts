/**
 * Shows a window's page in a real browser. The test speaks for the host.
 *
 *   const page = await openPage('warehouse-card', { listWarehouseCards: { ok: true, count: 0, warehouses: [] } });
 *
 * An answer may also be a function of the argument. Tests that use this are named `*.browser.test.ts`.
 */

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import axe, { type AxeResults } from 'axe-core';
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core';
import { createServer, type ViteDevServer } from 'vite';
import { afterAll, afterEach, expect } from 'vitest';
import { findBrowser } from '../platform/desktop/browser.ts';
import {
  events,
  requests,
  type BridgeEvents,
  type BridgeRequests,
  type EventName,
  type RequestName,
} from '../src/contract/bridge.ts';
import type { AnswerOf, ArgumentOf, PayloadOf } from '../src/contract/forms.ts';

type Answers = {
  [Name in RequestName]?:
    | AnswerOf<BridgeRequests[Name]>
    | ((
        argument: ArgumentOf<BridgeRequests[Name]>,
      ) => AnswerOf<BridgeRequests[Name]> | Promise<AnswerOf<BridgeRequests[Name]>>);
};

interface OpenedPage {
  page: Page;
  /** What the page has asked so far, beside what every page asks at its start. */
  requests: { name: RequestName; argument: unknown }[];
  /** What the last request of that name was asked with, whatever else the page has asked since. */
  lastArgument: <Name extends RequestName>(name: Name) => ArgumentOf<BridgeRequests[Name]> | undefined;
  timesAsked: (name: RequestName) => number;
  /** An event of the host. */
  emit: <Name extends EventName>(name: Name, payload: PayloadOf<BridgeEvents[Name]>) => Promise<void>;
}

const askedByEveryPage: RequestName[] = ['getOfflineSyncStatus', 'markWindowContentReady'];

interface Workshop {
  browser: Browser;
  /** One for all pages, so that the second finds the scripts of the first. */
  context: BrowserContext;
  server: ViteDevServer;
  cacheDir: string;
}

let workshop: Promise<Workshop> | undefined;
let opened: Page[] = [];
let consoleErrors: string[] = [];
/** What pages have asked and the test has no answer for. */
let unanswered = new Set<RequestName>();

async function startWorkshop(): Promise<Workshop> {
  const cacheDir = mkdtempSync(join(tmpdir(), 'pages-'));
  const server = await createServer({
    configFile: false,
    root: fileURLToPath(new URL('../src/ui', import.meta.url)),
    cacheDir,
    logLevel: 'error',
    esbuild: { jsx: 'automatic' },
    optimizeDeps: { entries: ['main.tsx', '{controls,kits,shell,screens}/**/*.tsx', '!**/*.test.tsx'] },
    server: { host: '127.0.0.1', port: 0, hmr: false, watch: null },
  });
  await server.listen();
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
  return { browser, context: await browser.newContext({ locale: 'ar' }), server, cacheDir };
}

/** The address may go on with parameters: `ledger-preview&accountId=7`. */
export async function openPage(
  route: string,
  answers: Answers = {},
  size = { width: 960, height: 640 },
): Promise<OpenedPage> {
  workshop ??= startWorkshop();
  const { context, server } = await workshop;
  const page = await context.newPage();
  await page.setViewportSize(size);
  opened.push(page);
  page.on('pageerror', (error) => consoleErrors.push(String(error)));
  page.on('console', (message) => message.type() === 'error' && consoleErrors.push(message.text()));

  const asked: OpenedPage['requests'] = [];
  await page.exposeFunction('answerForHost', (name: RequestName, argument: unknown) => {
    if (!askedByEveryPage.includes(name)) {
      asked.push({ name, argument });
      if (!(name in answers)) unanswered.add(name);
    }
    const answer: unknown = answers[name];
    return typeof answer === 'function' ? (answer as (argument: unknown) => unknown)(argument) : answer;
  });
  await page.addInitScript(installBridge, [Object.keys(requests), Object.keys(events)] as const);
  await page.goto(`${server.resolvedUrls!.local[0]!}?window=${route}`);
  await page.locator('#root > *').first().waitFor();
  // The first page may take long to build. From here on a step that hangs fails soon, and not with the whole test.
  page.setDefaultTimeout(10_000);
  return {
    page,
    requests: asked,
    lastArgument: (name) => asked.findLast((request) => request.name === name)?.argument as never,
    timesAsked: (name) => asked.filter((request) => request.name === name).length,
    emit: (name, payload) =>
      page.evaluate(([name, payload]) => dispatchEvent(new CustomEvent(name, { detail: payload })), [
        `host:${name}`,
        payload,
      ] as const) as Promise<unknown> as Promise<void>,
  };
}

/** What an automated check finds that would keep people from using the page: none is allowed. */
export async function findAccessibilityFaults(page: Page): Promise<string[]> {
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate(() =>
    (globalThis as unknown as { axe: { run: () => Promise<AxeResults> } }).axe.run(),
  );
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html}`));
}

/** Runs in the page. */
function installBridge([requestNames, eventNames]: readonly [string[], string[]]): void {
  // Page storage is shared by all pages; a test begins without any.
  if (!sessionStorage.getItem('isOpen')) localStorage.clear();
  sessionStorage.setItem('isOpen', 'true');
  const answer = (globalThis as unknown as { answerForHost: (name: string, argument: unknown) => unknown })
    .answerForHost;
  const subscribe = (name: string) => (listener: (payload: unknown) => void) => {
    const hear = (event: Event) => listener((event as CustomEvent).detail);
    addEventListener(`host:${name}`, hear);
    return () => removeEventListener(`host:${name}`, hear);
  };
  Object.assign(globalThis, {
    morvaneWindow: Object.fromEntries([
      ...requestNames.map((name) => [name, (argument: unknown) => answer(name, argument)]),
      ...eventNames.map((name) => [name, subscribe(name)]),
    ]),
  });
}

afterEach(async ({ task }) => {
  const [pages, errors] = [opened, consoleErrors];
  if (task.result?.state === 'fail' && unanswered.size > 0) {
    console.error(`No answer for: ${[...unanswered].join(', ')}`);
  }
  unanswered = new Set();
  opened = [];
  consoleErrors = [];
  await Promise.all(pages.map((page) => page.close()));
  expect(errors).toEqual([]);
});

afterAll(async () => {
  if (!workshop) return;
  const { browser, server, cacheDir } = await workshop;
  await browser.close();
  await server.close();
  rmSync(cacheDir, { recursive: true, force: true });
});
