import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';

test('the program ends only when that is chosen', async () => {
  const { page, requests } = await openPage('quit-confirm', {}, { width: 304, height: 166 });
  const asked = () => requests.map(({ name }) => name);
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.keyboard.press('Enter'); // cancelling has the focus
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'إغلاق' }).click();
  expect(asked()).toEqual(['close', 'close', 'close']);
  await page.getByRole('button', { name: 'إنهاء' }).click();
  expect(asked()).toContain('quitApp');
});
