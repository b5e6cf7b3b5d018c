/** What a page prints, as a reader of PDF files finds it. Import `openPage` as well. */

import { fileURLToPath } from 'node:url';
import { PDFiumLibrary } from '@hyzyla/pdfium';
import type { Page } from 'playwright-core';
import { afterAll } from 'vitest';
import { closePrinter, printDocument } from '../platform/desktop/print.ts';

const copying = `/@fs${fileURLToPath(new URL('../platform/desktop/surface/copy.ts', import.meta.url))}`;

export interface PrintedPage {
  pdf: Uint8Array;
  /** Of each sheet. */
  texts: string[];
}

/** Takes the same way as the program: a copy of the page, printed elsewhere. */
export async function printPage(page: Page, ownPaper = true): Promise<PrintedPage> {
  const html = await page.evaluate<string>(`import('${copying}').then((it) => it.copyToPrint())`);
  const pdf = await printDocument(html, { baseUrl: page.url(), ownPaper });
  const library = await PDFiumLibrary.init();
  const document = await library.loadDocument(pdf);
  const texts = [...document.pages()].map((sheet) => sheet.getText());
  document.destroy();
  library.destroy();
  return { pdf, texts };
}

/** Numbers beside Arabic change places with their signs: "SI-0139" is read as "-0139SI". Digits stay in their order. */
export const wordsOf = (text: string): string[] => text.match(/\p{Script=Arabic}+|[\d.,]+\d|\d/gu) ?? [];

afterAll(closePrinter);
