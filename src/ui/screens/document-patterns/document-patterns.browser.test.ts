import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import {
  createCustomDocumentPattern,
  defaultDocumentPatternsSettings,
  type DocumentPatternSettings,
} from '../../../shared/documents/document-patterns.ts';
import { accountCard, warehouseCard } from '../../testing.ts';

const retail = { ...createCustomDocumentPattern('sales', 'custom-1'), nameAr: 'مفرق' };
const branch = { ...createCustomDocumentPattern('purchase', 'custom-2'), nameAr: 'فرع' };
const withCustom = (...custom: DocumentPatternSettings['patterns']): DocumentPatternSettings => ({
  version: 7,
  patterns: [...defaultDocumentPatternsSettings().patterns, ...custom],
});

const defaultAccounts = [
  '33 مصاريف نقل المشتريات',
  '34 الحسم المكتسب',
  '43 الحسم الممنوح',
  '601 ايرادات مختلفة',
]
  .concat('131 الصندوق', '71 بضاعة أول المدة', '72 بضاعة آخر المدة')
  .map((text, index) => accountCard(index + 1, text.split(' ')[0]!, text.split(' ').slice(1).join(' ')));

test('a firm makes a kind of document of its own, and keeps what others have made', async () => {
  let isConnected = false;
  let stored = withCustom(retail);
  const { page, timesAsked, lastArgument, emit } = await openPage(
    'document-patterns',
    {
      getDocumentPatterns: () =>
        isConnected ? { ok: true, settings: stored } : { ok: false, error: 'تعذر الاتصال بالخادم' },
      listCurrencies: { ok: true, loading: false, currencies: [] },
      listAccountCards: { ok: true, count: 1, accounts: defaultAccounts },
      listWarehouseCards: { ok: true, count: 1, warehouses: [warehouseCard(1, 'الرئيسي')] },
      saveDocumentPatterns: (settings) => ({
        ok: true,
        settings: (stored = settings),
        queued: false,
        offline: false,
      }),
      requestDeleteDocumentPattern: ({ id }) => {
        stored = { ...stored, patterns: stored.patterns.filter((pattern) => pattern.id !== id) };
        return { ok: true, canDelete: true, deleted: true, settings: stored };
      },
    },
    { width: 1080, height: 690 },
  );
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const field = (name: string) => page.getByLabel(name, { exact: true });
  const status = () => page.locator('.status').innerText();

  // Without the company's patterns there is nothing that could be saved over them
  await page.getByText('تعذر الاتصال بالخادم').waitFor();
  isConnected = true;
  await button('إعادة المحاولة').click();
  await field('الاسم').waitFor();
  expect(await button('حفظ').isDisabled()).toBe(true);
  expect(await findAccessibilityFaults(page)).toEqual([]);

  // A new one, typed without the mouse; its account by number, its warehouse from the picker
  await page.getByRole('option', { name: 'مبيعات', exact: true }).click();
  await button('جديد').click();
  await button('حفظ').click();
  await expect.poll(status).toBe('اسم النمط مطلوب');
  await field('الاسم').fill('تصدير');
  await field('حساب الحسميات').fill('43');
  await page.keyboard.press('Tab');
  await expect.poll(() => field('حساب الحسميات').inputValue()).toBe('43 - الحسم الممنوح');
  await field('المستودع الافتراضي').press('ArrowDown');
  await expect.poll(() => timesAsked('openWarehousePickerWindow')).toBe(1);
  await page.getByRole('option', { name: 'مفرق' }).click();
  await emit('onWarehouseSelected', warehouseCard(1, 'الرئيسي'));
  await page.getByRole('option', { name: 'تصدير' }).click();
  expect(await field('المستودع الافتراضي').inputValue()).toBe('W-1 - الرئيسي');
  await field('المستودع الافتراضي').press('ArrowDown');
  await expect.poll(() => timesAsked('openWarehousePickerWindow')).toBe(2);
  expect(lastArgument('openWarehousePickerWindow')).toEqual({ search: '' }); // for another one
  await emit('onLookupPickerCanceled', { pickerType: 'warehouse-picker' });
  await field('فاتورة نقدية').check();
  await field('حساب الإضافات').fill('601'); // and straight on to the button
  expect(await field('طريقة الدفع').innerText()).toBe('نقدي');

  // Another desktop has saved meanwhile
  stored = withCustom(retail, branch);
  await button('حفظ').click();
  await expect.poll(status).toBe('تم حفظ أنماط المستندات');
  expect(stored.patterns.slice(12)).toMatchObject([
    retail,
    branch,
    {
      nameAr: 'تصدير',
      documentType: 'sales',
      accountIds: { discount: '3', addition: '4' },
      defaultWarehouseId: '1',
    },
  ]);
  expect(await button('حفظ').isDisabled()).toBe(true);

  // A deletion leaves what was typed into others
  await field('الاختصار').fill('تص');
  await page.getByRole('option', { name: 'مفرق' }).click();
  await button('حذف').click();
  await expect.poll(status).toBe('تم حذف النمط');
  await page.getByRole('option', { name: 'تصدير' }).click();
  expect([await field('الاختصار').inputValue(), await button('حفظ').isEnabled()]).toEqual(['تص', true]);
});

test('a tax rate that is no number is told of, and no other pattern is shown until it is one', async () => {
  const exempt = { ...branch, id: 'custom-3', nameAr: 'معفى', taxRate: 11 };
  let stored = withCustom(branch, exempt);
  const { page } = await openPage('document-patterns', {
    getDocumentPatterns: () => ({ ok: true, settings: stored }),
    listCurrencies: { ok: true, loading: false, currencies: [] },
    listAccountCards: { ok: true, count: 1, accounts: defaultAccounts },
    listWarehouseCards: { ok: true, count: 0, warehouses: [] },
    saveDocumentPatterns: (settings) => ({
      ...{ ok: true, queued: false, offline: false },
      settings: (stored = settings),
    }),
  });
  const rate = page.getByLabel('نسبة الضريبة %');
  const save = page.getByRole('button', { name: 'حفظ', exact: true });
  await page.getByRole('option', { name: 'معفى' }).click();
  await rate.fill('');
  await rate.pressSequentially('1.2.5');
  const branchRow = page.getByRole('option', { name: 'فرع' });
  for (const leave of [save, branchRow]) {
    await leave.click();
    await expect.poll(() => page.locator('.status').innerText()).toContain('«1.2.5» ليس رقماً واحداً');
  }
  expect(await page.getByLabel('الاسم', { exact: true }).inputValue()).toBe('معفى');
  await rate.fill('12.5');
  await branchRow.click();
  await page.getByLabel('الاسم', { exact: true }).fill('فرع الساحل');
  await save.click();
  await expect.poll(() => page.locator('.status').innerText()).toBe('تم حفظ أنماط المستندات');
  expect(stored.patterns.slice(12)).toMatchObject([
    { nameAr: 'فرع الساحل' },
    { nameAr: 'معفى', taxRate: 12.5 },
  ]);
});
