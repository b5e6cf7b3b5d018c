import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openPage } from '../../../../tests/open-page.ts';

const openLines = async (lines = 0): Promise<Page> =>
  (await openPage(`entry-sheet&lines=${lines}`, {}, { width: 960, height: 580 })).page;

/** The shown texts of a line, and in stars the cell that has the cursor. */
const line = (page: Page, number: number): Promise<string> =>
  page.evaluate((index) => {
    const inputs = [...document.querySelectorAll<HTMLInputElement>(`[data-index="${index}"] input`)];
    return inputs
      .map((input) => (input === document.activeElement ? `*${input.value}*` : input.value))
      .join('|');
  }, number - 1);

const enterFirstCell = (page: Page) => page.getByRole('textbox', { name: 'المادة' }).first().click();

test('Enter leads through the cells that matter and on to the next line, and codes become materials', async () => {
  const page = await openLines();
  await enterFirstCell(page);
  for (const text of ['7', '12', '3.5', '15', '2', '1,250']) {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  }
  expect(await line(page, 1)).toBe('مادة رقم 7|علبة|12.00|3.50|42.00');
  expect(await line(page, 2)).toBe('مادة رقم 15|علبة|2.00|1,250.00|2,500.00');
  expect(await line(page, 3)).toBe('**||||');
  expect(await page.getByRole('region', { name: 'إجماليات الفاتورة' }).textContent()).toContain('2,542.00');
});

test('arrows walk as the cells are seen; Delete takes a line, and Ctrl+Z brings it back with the cursor', async () => {
  const page = await openLines(3);
  await enterFirstCell(page);
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowDown');
  expect(await line(page, 2)).toBe('مادة رقم 2|كيس|*2.00*|12.50|25.00');
  await page.keyboard.type('9');
  await page.keyboard.press('Delete');
  expect(await line(page, 2)).toBe('مادة رقم 3|كيس|*2.00*|12.50|25.00');
  await page.keyboard.press('Control+z');
  expect(await line(page, 2)).toBe('مادة رقم 2|كيس|*9*|12.50|112.50');
  await page.keyboard.press('Control+z');
  expect(await line(page, 2)).toBe('مادة رقم 2|كيس|*2.00*|12.50|25.00');
  await page.keyboard.press('Control+z');
  expect(await line(page, 3)).toBe('مادة رقم 3|كيس|2.00|12.50|25.00');
});

test('a picker answers the cell that asked, whatever has been typed since; closed, it changes nothing', async () => {
  const page = await openLines();
  await enterFirstCell(page);
  await page.keyboard.type('زيت');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'اختيار' }).click();
  expect(await line(page, 1)).toBe('مادة رقم 7|علبة|**||');
  await page.keyboard.type('5');
  await page.keyboard.press('Control+z');
  expect(await line(page, 1)).toBe('مادة رقم 7|علبة|**||');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('رز');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  expect(await line(page, 2)).toBe('*رز*||||');
});

test('walking through stored lines looks nothing up, and the cursor is never lost on the way to the last', async () => {
  const page = await openLines(999);
  await enterFirstCell(page);
  for (let step = 0; step < 130; step += 1) await page.keyboard.press('ArrowDown');
  expect(await line(page, 131)).toBe('*مادة رقم 131*|كيس|2.00|12.50|25.00');
  await page.locator('.scroll').evaluate((scroll) => scroll.scrollTo(0, 0));
  await page.keyboard.press('ArrowDown');
  expect(await line(page, 132)).toBe('*مادة رقم 132*|كيس|2.00|12.50|25.00');
  expect(await page.getByRole('alertdialog').count()).toBe(0);
});

test('a save takes over the cell that is still being typed', async () => {
  const page = await openLines(1);
  await enterFirstCell(page);
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('4');
  await page.getByRole('button', { name: 'حفظ' }).click();
  expect(await page.getByRole('status').textContent()).toContain('"quantity":"4.00"');
});

test('a click marks a number for the next one, and a double click goes into it', async () => {
  const page = await openLines(2);
  const quantity = page.getByRole('textbox', { name: 'الكمية' }).first();
  for (const text of ['15', '7']) {
    await quantity.click();
    await page.keyboard.type(text);
    expect(await quantity.inputValue()).toBe(text);
    // The second click meets it marked, with the cursor there already.
    for (const key of ['ArrowDown', 'ArrowUp']) await page.keyboard.press(key);
    await page.waitForTimeout(600); // not a double click
  }
  await quantity.dblclick();
  await page.keyboard.type('1');
  expect((await quantity.inputValue()).replace('1', '')).toBe('7.00');
});

test.each([
  { copied: '\u200e1,250.5\u200f', name: 'a number out of a chat', value: '1,250.5' },
  { copied: '٥٠٠', name: 'Arabic digits', value: '500' },
  { copied: '500\t250', name: 'two cells of a line', isMistyped: true },
  { copied: '500\n250', name: 'two cells of a column', isMistyped: true },
])('pasted: $name', async ({ copied, value, isMistyped = false }) => {
  const page = await openLines(2);
  const quantity = page.getByRole('textbox', { name: 'الكمية' }).first();
  await quantity.click();
  await page.keyboard.insertText(copied);
  if (value) expect(await quantity.inputValue()).toBe(value);
  await page.keyboard.press('Enter');
  expect(await quantity.getAttribute('aria-invalid')).toBe(isMistyped ? 'true' : null);
});
