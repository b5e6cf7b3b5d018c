import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type {
  ManufacturingVarianceFilters,
  ManufacturingVarianceRow,
  ManufacturingVarianceSummary,
} from '../../../contract/variance-records.ts';
import type { MaterialCard } from '../../../contract/records.ts';

/** Of large numbers and long names. */
const row = (id: number, change: Partial<ManufacturingVarianceRow> = {}) =>
  ({
    ...{ id, operationNumber: `MF-00${id}`, operationDate: `2026-05-${id}`, quantitiesComparable: true },
    ...{ actualInputQuantity: 1_250_000, inputUnitName: 'كيلوغرام', outputUnitName: 'كيلوغرام' },
    ...{ actualOutputQuantity: 1_200_000, scrapQuantity: 50_000, actualCost: 322_200_000 },
    ...change,
  }) as ManufacturingVarianceRow;
const summary = (change: Partial<ManufacturingVarianceSummary> = {}) =>
  ({
    ...{ operationCount: 1200, quantitiesComparable: true, plannedCost: 0, unitName: 'كيلوغرام' },
    ...{ actualInputQuantity: 1_000_000, actualOutputQuantity: 800_000, scrapQuantity: 200_000 },
    ...{ actualCost: 322_200_000, varianceCost: -1_312.4, plannedOutputQuantity: 0 },
    ...change,
  }) as ManufacturingVarianceSummary;
const report = (rows: ManufacturingVarianceRow[], given: ManufacturingVarianceSummary) => ({
  ...{ ok: true as const, local: false as const, source: 'sqlserver' as const, orders: [] },
  ...{ rows, summary: given },
});
const materials = [
  { id: 1, materialNumber: 'M-12', materialName: 'زيت زيتون' },
  { id: 2, materialNumber: 'M-120', materialName: 'صابون غار' },
] as MaterialCard[];
const cards = { ok: true as const, count: 2, materials, loading: false as const };
const shoot = async (page: Page, name: string) => {
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
};

test('a period that ends before it begins is refused; the material is found by a part of its name', async () => {
  const { page, requests, lastArgument, emit } = await openPage(
    'accounting-control&view=manufacturing-selector',
    { listMaterialCards: cards, getManufacturingVarianceReport: report([], summary()) },
    { width: 720, height: 390 },
  );
  const show = page.getByRole('button', { name: 'استعراض التقرير' });
  const begin = async (value: string) => {
    await page.getByLabel('من تاريخ').click();
    const { requestId } = lastArgument('openDatePickerWindow')!;
    await emit('onDatePickerDateSelected', { requestId, value });
  };
  await begin('2099-12-31');
  await show.click();
  await page.getByText('تاريخ البداية يجب أن يسبق تاريخ النهاية').waitFor();
  await shoot(page, 'selector');
  expect(await findAccessibilityFaults(page)).toEqual([]);
  expect(requests.some(({ name }) => name === 'listMaterialCards')).toBe(false);
  await begin('2026-01-01');
  await page.getByLabel('المادة').fill('M-1');
  await show.click();
  await page.getByText('يوجد أكثر من مادة مطابقة').waitFor();
  expect(lastArgument('openMaterialPickerWindow')).toMatchObject({ search: 'M-1' });
  await page.getByLabel('المادة').fill('صابون');
  await show.click();
  await page.getByRole('group', { name: 'نطاق تقرير التصنيع' }).getByText('M-120 - صابون غار').waitFor();
  await page.getByText('لا توجد عمليات ضمن الفترة المحددة').waitFor();
  expect(requests.filter(({ name }) => name === 'getManufacturingVarianceReport')).toMatchObject([
    { argument: { fromDate: '2026-01-01', materialId: '2' } },
    { argument: { toDate: '2025-12-31', materialId: '2' } },
  ]);
  await page.getByRole('button', { name: 'تغيير الفلاتر' }).click();
  expect(await page.getByLabel('المادة').inputValue()).toBe('M-120 - صابون غار');
});

test('an indicator adds its column, and an operation opens from its number', async () => {
  const before = summary({ actualOutputQuantity: 400_000, scrapQuantity: 0, operationCount: 3 });
  const mixed = { quantitiesComparable: false, scrapQuantity: null, operationNumber: '' };
  const rows = [row(14), row(13, mixed), ...Array.from({ length: 3 }, (_, index) => row(12 - index))];
  const answer = ({ as }: ManufacturingVarianceFilters) =>
    as === 'summary' ? report([], before) : report(rows, summary());
  const { page, lastArgument } = await openPage(
    'accounting-control&view=manufacturing&fromDate=2026-05-01&toDate=2026-05-31',
    {
      getManufacturingVarianceReport: (filters) => answer(filters as ManufacturingVarianceFilters),
      refreshAccountingEngine: { ok: false, error: 'تعذر تحديث المحرك المحاسبي' },
    },
    { width: 1366, height: 728 },
  );
  const figures = page.getByRole('region', { name: 'ملخص أداء التصنيع' }).locator('> *');
  const waste = page.getByRole('button', { name: 'نسبة الهدر، عرض العمليات المكوّنة للقيمة' });
  expect(await figures.nth(2).textContent()).toBe(
    'نسبة الهدر20.00%كمية الهدر200,000.00لا توجد بيانات للفترة السابقة',
  );
  expect(await figures.first().textContent()).toBe(
    'الإنتاج الفعلي800,000.00الإدخال1,000,000.00العمليات1,200100.00% عن السابقة',
  );
  for (const key of ['ArrowDown', 'End', 'Enter']) await page.keyboard.press(key);
  expect(lastArgument('openManufacturingOperationWindow')).toEqual({ documentNumber: 'MF-0010' });
  await waste.click();
  const table = page.getByRole('grid', { name: 'العمليات المكوّنة لـ نسبة الهدر' });
  await shoot(page, 'production');
  expect(await findAccessibilityFaults(page)).toEqual([]);
  expect(await table.getByRole('row').nth(2).textContent()).toBe(
    '132026-05-13وحدات متعددة وحدات متعددة غير قابل للحساب 322,200,000.00غير قابل للحساب',
  );
  await table.getByText('MF-0014').click();
  expect(lastArgument('openManufacturingOperationWindow')).toEqual({ documentNumber: 'MF-0014' });
  await waste.click();
  await page.getByRole('heading', { name: 'أحدث عمليات التصنيع' }).waitFor();

  // The books can't be brought up to date: the figures stay, and say so.
  await page.getByRole('button', { name: 'تحديث' }).click();
  await page.getByText('تعذر تحديث المحرك المحاسبي').waitFor();
  expect(await page.getByRole('row').count()).toBe(1 + rows.length);
});

test('while the report is read, the window says how far it is', async () => {
  let end = () => {};
  const waiting = new Promise<void>((resolve) => (end = resolve));
  const { page } = await openPage(
    'accounting-control&view=manufacturing',
    {
      getManufacturingVarianceReport: (() =>
        waiting.then(() => report([], summary({ operationCount: 0, quantitiesComparable: false })))) as never,
    },
    { width: 1280, height: 720 },
  );
  await page
    .getByRole('listitem')
    .and(page.locator('[aria-current]'))
    .getByText('مقارنة الفترة السابقة')
    .waitFor();
  await shoot(page, 'analysis');
  end();
  await page.getByText('لا توجد حركة لرسم الاتجاه ضمن هذا النطاق').waitFor();
  await shoot(page, 'production-empty');
});
