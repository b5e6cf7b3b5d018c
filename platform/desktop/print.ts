/** Turns a copy of a page into a PDF, in a second browser without windows: the desktop's own can't print hidden pages. */

import { randomUUID } from 'node:crypto';
import type { Browser, Page } from 'playwright-core';
import { findBrowser } from './browser.ts';
import { keepColumns } from './surface/paper.ts';

export interface PrintOptions {
  /** Where style sheets, fonts and pictures of the document come from. */
  baseUrl?: string;
  /** With the paper that the page asks for, as its own `print()` has it; otherwise A4 landscape. */
  ownPaper?: boolean;
}

/** The copy brings no scripts, and none may run. */
const contentSecurity =
  "default-src 'none'; style-src 'self' 'unsafe-inline'; font-src 'self' data:; img-src 'self' data: blob:";

/** A4 in the page's units, and what its margins leave of it. */
const paper = { short: 794, long: 1123, withinMargins: 0.9 };

const idleTime = 60_000;
const layoutTime = 120_000;

let running: Promise<Browser> | null = null;
let documents = 0;
let idle: NodeJS.Timeout | undefined;

/** Starts the browser ahead of `printDocument`, for instance while the user still chooses a file. */
export function preparePrinter(): void {
  startBrowser().then(endWhenIdle, () => undefined);
}

export async function closePrinter(): Promise<void> {
  clearTimeout(idle);
  const browser = running;
  running = null;
  await browser?.then((it) => it.close()).catch(() => undefined);
}

export async function printDocument(html: string, options: PrintOptions): Promise<Uint8Array> {
  clearTimeout(idle);
  documents += 1;
  try {
    const browser = await startBrowser();
    const width = options.ownPaper ? paper.short : paper.long;
    const context = await browser.newContext({ viewport: { width, height: paper.short } });
    try {
      const page = await context.newPage();
      // Laid out for paper from the start: thousands of rows take their time, and would take it twice.
      await page.emulateMedia({ media: 'print' });
      await load(page, html, options.baseUrl ?? 'http://document.invalid/');
      if (!options.ownPaper) await page.evaluate(forgetPaper);
      await page.evaluate(keepColumns, options.ownPaper ? undefined : paper.long * paper.withinMargins);
      return await page.pdf({
        format: 'A4',
        landscape: !options.ownPaper,
        preferCSSPageSize: options.ownPaper,
        margin: options.ownPaper ? { top: '1cm', right: '1cm', bottom: '1cm', left: '1cm' } : undefined,
        printBackground: true,
      });
    } finally {
      await context.close().catch(() => undefined);
    }
  } finally {
    documents -= 1;
    endWhenIdle();
  }
}

/** The document never crosses the network, yet stands at the address of its fonts: others may not read them. */
async function load(page: Page, html: string, baseUrl: string): Promise<void> {
  const address = new URL(randomUUID(), baseUrl).href;
  await page.route(address, (route) =>
    route.fulfill({
      body: html,
      contentType: 'text/html; charset=utf-8',
      headers: { 'content-security-policy': contentSecurity },
    }),
  );
  await page.goto(address, { timeout: layoutTime });
  await page.evaluate(() => document.fonts.ready.then(() => undefined));
}

/** A size in the page's own rules wins over the one asked for, even when told not to. Its margins stay. */
function forgetPaper(): void {
  const visit = (rules: CSSRuleList): void => {
    for (const rule of rules) {
      if (rule instanceof CSSPageRule) (rule as unknown as CSSStyleRule).style.removeProperty('size');
      else if ('cssRules' in rule) visit(rule.cssRules as CSSRuleList);
    }
  };
  for (const sheet of document.styleSheets) visit(sheet.cssRules);
}

async function startBrowser(): Promise<Browser> {
  running ??= launch();
  try {
    const browser = await running;
    if (browser.isConnected()) return browser;
  } catch (error) {
    running = null;
    throw error;
  }
  running = launch();
  return running;
}

async function launch(): Promise<Browser> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('لا يوجد متصفح للطباعة: ثبّت Chrome أو Edge أو Chromium');
  const { chromium } = await import('playwright-core');
  return chromium.launch({
    executablePath,
    chromiumSandbox: process.getuid?.() !== 0,
    // The program ends by its own rules, and this browser with it.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  });
}

function endWhenIdle(): void {
  clearTimeout(idle);
  if (documents > 0) return;
  idle = setTimeout(() => void closePrinter(), idleTime);
  idle.unref();
}
