import { expect, test } from 'vitest';
import { openPage } from '../../../../tests/open-page.ts';

test('a period that ends before it begins is refused, and what the host refuses stays to be tried again', async () => {
  let opens = false;
  const { page, lastArgument, emit } = await openPage(
    'manufacturing-movements-selector&fromDate=2026-03-10&toDate=2026-03-09',
    { openManufacturingMovementsPreviewWindow: () => opens as true },
    { width: 540, height: 250 },
  );
  const show = page.getByRole('button', { name: 'استعراض الحركات' });
  const status = page.getByRole('status');
  // Nobody needs the mouse to see this year's.
  await expect.poll(() => show.evaluate((button) => button === document.activeElement)).toBe(true);
  await page.keyboard.press('Enter');
  await expect.poll(() => status.textContent()).toBe('تاريخ البداية يجب أن يسبق تاريخ النهاية');
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/movements-selector.png` });
  await page.getByRole('combobox', { name: 'إلى تاريخ' }).click();
  const { requestId } = lastArgument('openDatePickerWindow')!;
  await emit('onDatePickerDateSelected', { requestId, value: '2026-03-10' });
  await show.click();
  await expect.poll(() => status.textContent()).toBe('تعذر فتح حركات التصنيع');
  opens = true;
  await show.click();
  await expect.poll(() => status.textContent()).toBe('');
  expect(lastArgument('openManufacturingMovementsPreviewWindow')).toEqual({
    fromDate: '2026-03-10',
    toDate: '2026-03-10',
  });
});
