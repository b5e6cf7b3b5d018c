import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { PDFiumLibrary } from '@hyzyla/pdfium';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closePrinter, printDocument } from './print.ts';

const rows = 200;
const arabicFont =
  'node_modules/@fontsource/ibm-plex-sans-arabic/files/ibm-plex-sans-arabic-arabic-400-normal.woff2';

/** A report as the program has them: longer than a sheet, from right to left, with its own idea of paper. */
const report = (columns: number) => `<!doctype html><html lang="ar" dir="rtl"><head>
  <link rel="stylesheet" href="/report.css">
  <style>@media print { @page { size: A5 portrait; margin: 10mm } }</style>
  <script>document.title = 'a script ran'; document.body.remove()</script>
</head><body><p>مجموع حركة الحساب <bdi dir="ltr">-1250.5</bdi></p><table>
  <thead><tr>${cells('th', columns, (column) => `عمود${column}`)}</tr></thead>
  <tbody>${Array.from({ length: rows }, (_, row) => `<tr>${cells('td', columns, (column) => `${row + 1}/${column}`)}</tr>`).join('')}</tbody>
</table></body></html>`;

function cells(tag: string, columns: number, text: (column: number) => string): string {
  return Array.from({ length: columns }, (_, column) => `<${tag}>${text(column + 1)}</${tag}>`).join('');
}

const files: Record<string, [type: string, content: string | Buffer]> = {
  '/report.css': [
    'text/css',
    `@font-face { font-family: Plex; src: url(/plex.woff2) }
     body { font-family: Plex; margin: 0 } td, th { min-width: 100px; border: 1px solid; white-space: nowrap }`,
  ],
  '/plex.woff2': ['font/woff2', readFileSync(arabicFont)],
};
const asked: string[] = [];
const server = createServer((request, response) => {
  asked.push(request.url ?? '');
  const [type, content] = files[request.url ?? ''] ?? ['text/plain', ''];
  // As the desktop answers: nothing of this may be read from another address.
  response
    .writeHead(200, { 'content-type': type, 'cross-origin-resource-policy': 'same-origin' })
    .end(content);
});
let baseUrl: string;

beforeAll(async () => {
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
});
afterAll(async () => {
  await closePrinter();
  server.close();
});

interface Sheet {
  width: number;
  height: number;
  text: string;
}

async function read(pdf: Uint8Array): Promise<Sheet[]> {
  const library = await PDFiumLibrary.init();
  const document = await library.loadDocument(pdf);
  const sheets = [...document.pages()].map((page) => ({ ...page.getOriginalSize(), text: page.getText() }));
  document.destroy();
  library.destroy();
  return sheets.map(({ originalWidth, originalHeight, text }) => ({
    width: millimetres(originalWidth),
    height: millimetres(originalHeight),
    text,
  }));
}

const millimetres = (points: number) => Math.round((points / 72) * 25.4);

test.each([
  { name: 'as wide as the sheet', columns: 9 },
  { name: 'wider than the sheet', columns: 14 },
  { name: 'three times as wide', columns: 30 },
])('a report $name: A4 landscape, all columns, headings on each sheet', async ({ columns }) => {
  const sheets = await read(await printDocument(report(columns), { baseUrl }));
  expect(sheets.length).toBeGreaterThan(1);
  for (const sheet of sheets) {
    expect([sheet.width, sheet.height]).toEqual([297, 210]);
    for (const column of [1, columns]) expect(sheet.text).toContain(`عمود${column}`);
  }
  const text = sheets.map((sheet) => sheet.text).join('\n');
  for (const row of [1, rows]) for (const column of [1, columns]) expect(text).toContain(`${row}/${column}`);
});

test('Arabic can be searched, and fonts come from where only the page itself may read them', async () => {
  asked.length = 0;
  const [sheet] = await read(await printDocument(report(9), { baseUrl }));
  expect(sheet?.text).toContain('مجموع حركة الحساب');
  expect(sheet?.text).toContain('-1250.5');
  expect(asked).toEqual(['/report.css', '/plex.woff2']);
});

test('its own paper counts when the page prints itself', async () => {
  const options = { baseUrl, ownPaper: true };
  const [sheet] = await read(await printDocument(report(5), options));
  expect([sheet?.width, sheet?.height]).toEqual([148, 210]);
  expect(sheet?.text).toContain('عمود5');
});
