import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../tests/open-page.ts';
import { printPage, wordsOf } from '../../../tests/printed-page.ts';

const warehouse = (id: number, warehouseName: string, isActive = true) => ({
  id,
  warehouseNumber: `W${id}`,
  warehouseName,
  isActive,
  keeperName: '',
  phone: '',
  address: '',
  notes: '',
  updatedAt: '',
});
const warehouses = [
  warehouse(1, 'المستودع الرئيسي'),
  warehouse(2, 'مستودع الساحل'),
  warehouse(3, 'مستودع الجبل'),
  warehouse(4, 'مغلق', false),
];

const openSheet = () =>
  openPage(
    'controls-sheet',
    { listWarehouseCards: { ok: true, count: 4, warehouses } },
    { width: 1100, height: 820 },
  );

const combobox = (page: Page, name: string) => page.getByRole('combobox', { name, exact: true });
const textOf = (page: Page, name: string) => combobox(page, name).innerText();
const status = (page: Page) => page.getByRole('status').first();

test('nothing keeps people from using a control, whatever is open', async () => {
  const { page } = await openSheet();
  const faults: string[] = [];
  const check = async () => faults.push(...(await findAccessibilityFaults(page)));
  await check();
  await combobox(page, 'العملة').press('Enter');
  await check();
  await page.keyboard.press('Escape');
  await combobox(page, 'التاريخ').press('ArrowDown');
  await check();
  await page.keyboard.press('Escape');
  await page.getByRole('tab', { name: 'القوائم' }).click();
  await check();
  await page.getByRole('button', { name: 'حذف' }).click();
  await check();
  expect(faults).toEqual([]);
});

test('a text that its field cuts off is told whole under the pointer', async () => {
  const { page } = await openPage('warehouse-card', {
    listWarehouseCards: { ok: true, count: 0, warehouses: [] },
  });
  const name = page.getByRole('textbox', { name: /^اسم المستودع/ });
  const long = 'مستودع المواد الأولية '.repeat(9).trim();
  for (const [text, told] of [
    [long, long],
    ['الرئيسي', ''],
  ] as const) {
    await name.fill(text);
    await page.mouse.move(0, 0);
    await name.hover();
    expect(await name.evaluate(({ title }: HTMLInputElement) => title)).toBe(told);
  }
});

test('minus signs stand left of their digits, in text, fields and tables', async () => {
  const { page } = await openSheet();
  const isMinusLeft = await page.evaluate(() =>
    [...document.querySelectorAll('span.num')].map((element) => {
      const range = document.createRange();
      const left = (offset: number) => {
        range.setStart(element.firstChild!, offset);
        range.setEnd(element.firstChild!, offset + 1);
        return range.getBoundingClientRect().left;
      };
      return left(0) < left(1);
    }),
  );
  expect(isMinusLeft).toEqual([true]);
  for (const field of ['السعر'])
    expect(
      await page
        .getByLabel(field)
        .first()
        .evaluate((input) => getComputedStyle(input).direction),
    ).toBe('ltr');
});

test('a select works by keyboard alone', async () => {
  const { page } = await openSheet();
  const payment = combobox(page, 'الدفع');
  await payment.focus();
  const keys = async (...names: string[]) => {
    for (const name of names) await page.keyboard.press(name);
    return textOf(page, 'الدفع');
  };
  expect(await keys('ArrowDown', 'ArrowDown', 'Enter')).toBe('نقدي');
  expect(await keys('Enter', 'ArrowDown', 'Escape')).toBe('نقدي');
  expect(await keys('Enter', 'ArrowDown', 'ArrowDown', 'Space')).toContain('شركة'); // the disabled one is passed over
  expect(await keys('Enter', 'Home', 'Enter')).toBe('بدون');
  await payment.dispatchEvent('keydown', { key: 'آ', bubbles: true }); // a letter that no test keyboard has
  expect(await keys('Tab')).toBe('آجل');
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('14/05/2026');
});

test('a long select is searched by code or name', async () => {
  const { page } = await openSheet();
  await combobox(page, 'العملة').press('Enter');
  await page.keyboard.type('ليرة');
  expect(await page.getByRole('option').allInnerTexts()).toEqual(['TRY — ليرة تركية', 'SYP — ليرة سورية']);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await textOf(page, 'العملة')).toBe('SYP');
  expect(await combobox(page, 'العملة').evaluate((field) => field === document.activeElement)).toBe(true);
  await page.keyboard.press('Enter');
  await page.keyboard.type('xyz');
  expect(await page.getByText('لا توجد عملة مطابقة').isVisible()).toBe(true);
});

test('a rate shows 5 decimals while it rests and what was typed while it is edited', async () => {
  const { page } = await openSheet();
  const rate = page.getByLabel('التعادل');
  expect(await rate.inputValue()).toBe('34.60000');
  const type = async (text: string) => {
    await rate.focus();
    await page.keyboard.type(text); // the whole text is selected
    const typed = await rate.inputValue();
    await rate.blur();
    return [typed, await rate.inputValue()];
  };
  expect(await type('1,5')).toEqual(['1,5', '1.50000']);
  expect(await type('abc')).toEqual(['abc', 'abc']);
  expect(await type('٣٫٧٥')).toEqual(['3.75', '3.75000']);
});

test('a date is chosen with the arrows, which run from right to left', async () => {
  const { page } = await openSheet();
  await combobox(page, 'التاريخ').focus();
  const keys = async (...names: string[]) => {
    for (const name of names) await page.keyboard.press(name);
    return textOf(page, 'التاريخ');
  };
  expect(await keys('ArrowDown', 'ArrowLeft', 'Enter')).toBe('15/05/2026');
  expect(await keys('ArrowDown', 'PageDown', 'ArrowRight', 'Space')).toBe('14/06/2026');
  expect(await keys('ArrowDown', 'ArrowUp', 'Escape')).toBe('14/06/2026');
  expect(await page.getByRole('dialog').count()).toBe(0);
});

test('a date is typed as it is written, and taken with Enter or on the way to the next field', async () => {
  const { page } = await openSheet();
  await combobox(page, 'التاريخ').focus();
  const typed = async (text: string, key: string) => {
    await page.keyboard.type(text);
    await page.keyboard.press(key);
    return textOf(page, 'التاريخ');
  };
  expect(await typed('7', 'Enter')).toBe('07/05/2026');
  expect(await typed('21/3', 'Tab')).toBe('21/03/2026');
  await combobox(page, 'التاريخ').focus();
  expect(await typed('010125', 'Enter')).toBe('01/01/2025');
  expect(await typed('9', 'Escape')).toBe('01/01/2025');
  expect(await typed('31/2', 'Enter')).toBe('31/2');
  expect(await combobox(page, 'التاريخ').getAttribute('data-mistyped')).toContain('«31/2» ليس تاريخاً');
  expect(await typed('28/2', 'Tab')).toBe('28/02/2025');
  // Arabic keyboards have letters where others have their strokes and points.
  await combobox(page, 'التاريخ').focus();
  expect(await typed('15z3z2025', 'Tab')).toBe('15/03/2025');
});

test('a date is typed without its calendar where that has a window of its own', async () => {
  const { page } = await openSheet();
  await combobox(page, 'تاريخ النشرة').focus();
  await page.keyboard.type('011026');
  await page.keyboard.press('Tab');
  expect(await textOf(page, 'تاريخ النشرة')).toBe('01/10/2026');
});

test('the calendar that has a window of its own reads typed digits as the field does', async () => {
  const { page, lastArgument, emit } = await openPage('date-picker');
  await emit('onDatePickerShow', { requestId: 'one', value: '2026-03-28' });
  for (const [typed, key, value] of [
    ['15/2', 'Enter', '2026-02-15'],
    ['0101', 'Tab', '2026-01-01'],
  ] as const) {
    await page.keyboard.type(typed);
    await page.keyboard.press(key);
    await expect.poll(() => lastArgument('selectDatePickerDate')).toEqual({ requestId: 'one', value });
    await emit('onDatePickerShow', { requestId: 'one', value: '2026-03-28' });
  }
});

test('a date field of a small window takes the answer meant for it alone', async () => {
  const { page, requests, emit } = await openSheet();
  await combobox(page, 'تاريخ النشرة').click();
  const { requestId } = requests.find(({ name }) => name === 'openDatePickerWindow')!.argument as {
    requestId: string;
  };
  await emit('onDatePickerDateSelected', { requestId: 'another', value: '2026-01-01' });
  await emit('onDatePickerDateSelected', { requestId, value: '' });
  expect(await textOf(page, 'تاريخ النشرة')).toBe('');
  await emit('onDatePickerDateSelected', { requestId, value: '2026-02-03' });
  expect(await textOf(page, 'تاريخ النشرة')).toBe('03/02/2026');
});

test.each([
  { typed: 'w2', key: 'Tab', shows: 'مستودع الساحل', search: undefined },
  { typed: 'الجبل', key: 'Enter', shows: 'مستودع الجبل', search: undefined },
  { typed: 'مستودع', key: 'Tab', shows: 'مستودع', search: 'مستودع' },
  { typed: 'مغلق', key: 'Tab', shows: 'مغلق', search: 'مغلق' },
  { typed: '', key: 'Tab', shows: 'المستودع الرئيسي', search: undefined },
  { typed: '', key: 'Enter', shows: '', search: '' },
  { typed: 'شيء', key: 'Escape', shows: 'المستودع الرئيسي', search: undefined },
])('a warehouse typed as "$typed" with $key shows "$shows"', async ({ typed, key, shows, search }) => {
  const { page, requests } = await openSheet();
  const field = page.getByLabel('من المستودع', { exact: true });
  await field.fill(typed);
  await page.keyboard.press(key);
  expect(await field.inputValue()).toBe(shows);
  const openings = requests.filter(({ name }) => name === 'openWarehousePickerWindow');
  expect(openings.map(({ argument }) => argument)).toEqual(search === undefined ? [] : [{ search }]);
});

test('the answer of the warehouse picker reaches the field that opened it last', async () => {
  const { page, emit, lastArgument } = await openSheet();
  const [from, to] = ['من المستودع', 'إلى المستودع'].map((name) => page.getByLabel(name, { exact: true }));
  await from!.press('ArrowDown');
  await to!.press('ArrowDown');
  const shown = async () => [await from!.inputValue(), await to!.inputValue()];
  await emit('onWarehouseSelected', warehouses[2]!);
  await expect.poll(shown).toEqual(['المستودع الرئيسي', 'مستودع الجبل']);
  await to!.press('ArrowDown');
  expect(lastArgument('openWarehousePickerWindow')).toEqual({ search: '' }); // for another one
  await emit('onLookupPickerCanceled', { pickerType: 'warehouse-picker' });
  await expect.poll(shown).toEqual(['المستودع الرئيسي', 'مستودع الجبل']);
});

test('a question holds the keyboard, and gives it back', async () => {
  const { page } = await openSheet();
  const remove = page.getByRole('button', { name: 'حذف', exact: true });
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await remove.focus();
  await page.keyboard.press('Enter');
  expect(await focused()).toBe('إلغاء'); // deleting is never the default
  await page.keyboard.press('Escape');
  expect(await status(page).innerText()).toBe('بقيت');
  expect(await focused()).toBe('حذف');
  await page.keyboard.press('Enter');
  await page.getByText('سيتم حذف').click();
  for (const name of ['إلغاء', 'تأكيد الحذف', 'إلغاء', 'تأكيد الحذف']) {
    await page.keyboard.press('Tab');
    expect(await focused()).toBe(name);
  }
  await page.keyboard.press('ArrowRight');
  expect(await focused()).toBe('إلغاء');
  await page.keyboard.press('ArrowLeft');
  expect(await focused()).toBe('تأكيد الحذف');
  await page.keyboard.press('Enter');
  expect(await status(page).innerText()).toBe('حذفت');
});

test('a press beside a question leaves it, but not before anybody can have seen it', async () => {
  const { page } = await openSheet();
  await page.getByRole('button', { name: 'حذف', exact: true }).evaluate((remove) => {
    (remove as HTMLElement).click();
    document.elementFromPoint(5, 5)!.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  });
  await page.waitForTimeout(600);
  expect(await page.getByRole('alertdialog').count()).toBe(1);
  await page.mouse.click(5, 5);
  await expect.poll(() => status(page).innerText()).toBe('بقيت');
});

test('a list that opens from a cell has the arrows for itself', async () => {
  const { page } = await openSheet();
  await combobox(page, 'عملة السطر').nth(1).press('Enter');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await combobox(page, 'عملة السطر').nth(1).innerText()).toBe('TRY');
});

test('of ten thousand rows few are drawn, and all are searched', async () => {
  const { page } = await openSheet();
  await page.getByRole('tab', { name: 'القوائم' }).click();
  const table = page.getByRole('grid', { name: 'الحسابات' });
  await table.press('End');
  expect(await table.getByRole('row', { selected: true }).innerText()).toContain('130999');
  expect(await table.getByRole('row').count()).toBeLessThan(80);
  await page.keyboard.press('Enter');
  expect(await status(page).innerText()).toBe('زبون رقم 10000');

  await page.getByLabel('بحث').fill('لا أحد');
  expect(await page.getByText('لا يوجد حساب مطابق').isVisible()).toBe(true);
});

test('a long list is printed whole: numbered sheets, each with its headings and words that can be found', async () => {
  const { page } = await openSheet();
  await page.getByRole('tab', { name: 'القوائم' }).click();
  await page.getByLabel('بحث').fill('رقم 99');
  const { texts } = await printPage(page, false);
  expect(texts.length).toBeGreaterThan(2);
  for (const [index, text] of texts.entries()) {
    expect(wordsOf(text)).toEqual(expect.arrayContaining(['الحساب', 'زبون', 'صفحة', String(index + 1)]));
  }
  const rows = texts.join(' ').match(/زبون رقم 99/g);
  expect(rows).toHaveLength(Number(await page.getByRole('grid').getAttribute('aria-rowcount')) - 1);
});

test('the calendar popup serves one request after the other', async () => {
  const { page, requests, lastArgument, timesAsked, emit } = await openPage(
    'date-picker',
    {},
    { width: 238, height: 296 },
  );
  expect(requests.map(({ name }) => name)).toContain('markDatePickerReady');
  await emit('onDatePickerShow', { requestId: 'first', value: '2026-02-10' });
  await emit('onDatePickerShow', { requestId: 'second', value: '2026-03-01' });
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  await expect
    .poll(() => lastArgument('selectDatePickerDate'))
    .toEqual({ requestId: 'second', value: '2026-02-28' });
  await page.keyboard.press('Escape');
  await expect.poll(() => timesAsked('hideDatePickerWindow')).toBe(1);
  expect(await findAccessibilityFaults(page)).toEqual([]);
});
