import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';

const answers = { listWarehouseCards: { ok: true as const, count: 0, warehouses: [] } };
const size = { width: 790, height: 650 };
const route = 'final-account-selector&accountType=المتاجرة&fromDate=2026-01-01&toDate=2026-03-31';

test('The keys choose a statement and open it', async () => {
  const { page, lastArgument, timesAsked } = await openPage(route, answers, size);
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.getByRole('radio', { name: 'المتاجرة' }).focus();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(lastArgument('openFinalAccountPreviewWindow')).toMatchObject({
    ...{ accountType: 'الأرباح والخسائر', fromDate: '2026-01-01', toDate: '2026-03-31' },
    ...{ warehouseName: '', inventoryPricingPolicy: 'average' },
  });
});

test('A period that ends before it begins can not be shown', async () => {
  const { page } = await openPage(route.replace('2026-01-01', '2026-04-01'), answers, size);
  await page.getByText('تاريخ البداية يجب أن يسبق تاريخ النهاية.').waitFor();
  expect(await page.getByRole('button', { name: 'استعراض' }).isDisabled()).toBe(true);
});
