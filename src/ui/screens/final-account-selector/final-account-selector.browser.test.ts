import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { Currency } from '../../../contract/records.ts';

const answers = {
  listWarehouseCards: { ok: true as const, count: 0, warehouses: [] },
  listCurrencies: {
    ok: true as const,
    loading: false as const,
    currencies: [{ currencyName: 'EUR' } as Currency],
  },
  getActiveDatabase: { name: '', file: '', database: 'x', provider: '', currencyName: 'USD' },
  getCurrencyRateAt: ({ currencyName }: { currencyName: string }) => ({
    ok: true as const,
    ...{ currencyName, rateDate: '2026-03-31', source: 'currency-card', baseCurrencyName: 'USD' },
    ...(currencyName === 'EUR'
      ? { equivalentRate: 0.8, exchangeRate: 1.25 }
      : { equivalentRate: 1, exchangeRate: 1 }),
  }),
};
const size = { width: 790, height: 650 };
const route = 'final-account-selector&accountType=المتاجرة&fromDate=2026-01-01&toDate=2026-03-31';

test('The keys choose a statement and open it; a currency brings the rates of the last day', async () => {
  const { page, requests } = await openPage(route, answers, size);
  await page.getByRole('combobox', { name: 'العملة' }).click();
  await page.getByRole('option', { name: 'EUR' }).click();
  const rate = page.getByRole('textbox', { name: 'المكافئ' });
  await expect.poll(() => rate.inputValue()).toBe('0.80000');
  await rate.fill('4');
  expect(await page.getByRole('textbox', { name: 'التعادل' }).inputValue()).toBe('0.25000');
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.getByRole('radio', { name: 'المتاجرة' }).focus();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await expect.poll(() => requests.at(-1)?.name).toBe('close');
  expect(requests.at(-2)).toMatchObject({
    name: 'openFinalAccountPreviewWindow',
    argument: {
      ...{ accountType: 'الأرباح والخسائر', fromDate: '2026-01-01', toDate: '2026-03-31' },
      ...{ warehouseName: '', currencyName: 'EUR', equivalentRate: '4', exchangeRate: '0.2500000000' },
      ...{ inventoryPricingPolicy: 'average', revaluationType: 'historical-cost' },
    },
  });
});

test('A period that ends before it begins can not be shown', async () => {
  const { page } = await openPage(route.replace('2026-01-01', '2026-04-01'), answers, size);
  await page.getByText('تاريخ البداية يجب أن يسبق تاريخ النهاية.').waitFor();
  expect(await page.getByRole('button', { name: 'استعراض' }).isDisabled()).toBe(true);
});
