import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { BalanceRolloverPreview, BalanceRolloverResult } from '../../../contract/balance-rollover.ts';

const balanced = { debit: 815_330_250.75, credit: 815_330_250.75, difference: 0, isBalanced: true };

const preview: BalanceRolloverPreview = {
  databaseName: 'MorDb001',
  baseCurrencyName: 'SYP',
  sourceYear: { id: 1, code: '2026', dateFrom: '2026-01-01', dateTo: '2026-12-31', status: 'open' },
  targetYear: { code: '2027', dateFrom: '2027-01-01', dateTo: '2027-12-31' },
  alreadyCompleted: false,
  completedAt: null,
  trialBalance: balanced,
  openingBalance: {
    ...balanced,
    rows: 340,
    accounts: Array.from({ length: 14 }, (_, index) => ({
      accountNumber: `1210${10 + index}`,
      accountName: 'شركة الأمل المتحدة لتجارة المواد الغذائية والمنزلية بالجملة والمفرق',
      debit: index % 2 ? 0 : 322_200_000,
      credit: index % 2 ? 322_200_000.5 : 0,
    })),
  },
  netProfit: -25_245_000,
  inventory: {
    rows: 4980,
    warehouses: 6,
    value: 1_178_500_000.25,
    negativeRows: 0,
    items: Array.from({ length: 14 }, (_, index) => ({
      warehouseName: 'مستودع حلب الرئيسي - المنطقة الصناعية',
      itemName: `زيت زيتون بكر ممتاز عبوة تنك ستة عشر كيلوغراماً ${index}`,
      unitName: 'تنكة',
      quantity: 12_345.5,
      value: 322_200_000,
    })),
  },
  staysBehind: {
    ...{ drafts: 4, laterDocuments: 12, firstLater: ['SI-0412', 'RV-0077'] },
    ...{ waitingOrders: 3, openProductionOrders: 2 },
  },
  targetDatabaseName: 'MorDb002',
  targetDescriptiveName: 'شركة الندى للتجارة - 2027',
};

const account = {
  id: 7,
  accountNumber: '21201',
  accountName: 'أرباح مدورة',
  parentAccountName: '',
  finalAccountName: '',
  currencyName: '',
  partyType: '',
};

test('the keyboard leads to the new year, and a failure loses nothing typed', async () => {
  let failure = 'قاعدة البيانات MorDb009 مستخدمة بالفعل';
  const result = {
    sourceYear: '2026',
    targetYear: '2027',
    openingEntry: { entryNumber: 'OE-ROLLOVER-2027' },
    inventoryEntries: 6,
    targetDatabaseName: 'MorDb002',
    backupPath:
      'C:\\Users\\salma\\AppData\\Roaming\\Morvane\\before-rollover-backups\\MorDb001-2026-12-26T02-51-47-123Z.morvane-backup',
  } as BalanceRolloverResult;
  const { page, requests, emit } = await openPage(
    'balance-rollover',
    {
      getBalanceRolloverPreview: () => ({ ok: true, preview }),
      openAccountPickerWindow: () => undefined,
      runBalanceRollover: () => (failure ? { ok: false, error: failure } : { ok: true, result }),
    },
    { width: 900, height: 660 },
  );
  const enter = () => page.keyboard.press('Enter');
  const stepShown = (number: number) => page.getByText(`الخطوة ${number} من 7`).waitFor();
  const isAccessible = async () => expect(await findAccessibilityFaults(page)).toEqual([]);
  const database = page.getByLabel('قاعدة البيانات الجديدة');
  await expect.poll(() => database.inputValue()).toBe('MorDb002');
  await database.fill(' mordb009');
  await enter();
  await stepShown(1); // held until the name has its form
  await database.fill('MorDb009');
  await isAccessible();
  await enter();
  await isAccessible();
  await enter();
  await isAccessible();
  await enter();
  await isAccessible();
  await enter();
  await stepShown(5);
  await isAccessible();
  await page.getByLabel('حساب صافي الربح والخسارة').click();
  await emit('onAccountSelected', { ...account, accountNumber: '01', finalAccountName: 'الأرباح والخسائر' });
  await page.getByText('لا يظهر في الميزانية').waitFor();
  await page.getByLabel('حساب صافي الربح والخسارة').click();
  await emit('onAccountSelected', account);
  await page.getByText('21201 - أرباح مدورة').waitFor();
  await page.getByRole('button', { name: 'التالي' }).click();
  await page.getByText('البيانات جاهزة للتدوير.').waitFor();
  await page.getByText('سندات غير مرحّلة: 4').waitFor();
  await page
    .getByText(
      'بعد نهاية السنة: 12 (SI-0412، RV-0077، …)، طلبات بانتظار المراجعة: 3، أوامر إنتاج مفتوحة: 2. تبقى في الملف الحالي',
    )
    .waitFor();
  await isAccessible();
  await enter();
  await stepShown(7);
  await isAccessible();
  await enter();
  await page.getByText(failure).waitFor();
  await isAccessible();

  failure = '';
  await page.getByRole('button', { name: 'إعادة المحاولة' }).click();
  await page.getByRole('button', { name: 'البداية' }).click();
  expect(await database.inputValue()).toBe('MorDb009');
  await page.getByRole('button', { name: 'التنفيذ' }).click();
  await page.getByRole('button', { name: 'ابدأ التدوير' }).click();
  await page.getByText('OE-ROLLOVER-2027').waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/ended.png` });
  await isAccessible();
  expect(requests.findLast(({ name }) => name === 'runBalanceRollover')?.argument).toMatchObject({
    rolloverBalances: true,
    rolloverInventory: true,
    targetDatabaseName: 'MorDb009',
    retainedAccountId: 7,
  });
});

test('books of another year than that in which the file was made say their last day first', async () => {
  let lastDay = '2026-12-31';
  const { page, requests } = await openPage(
    'balance-rollover',
    {
      getBalanceRolloverPreview: () => ({
        ok: true,
        preview: {
          ...preview,
          targetDescriptiveName: 'شركة الندى - 2027 (2)',
          sourceYear: { ...preview.sourceYear, dateTo: lastDay },
        },
      }),
      correctFileYear: (day) => {
        lastDay = day;
        return { ok: true };
      },
    },
    { width: 900, height: 660 },
  );
  // Ended before, and taken back.
  await page.getByText('يوجد الملف «شركة الندى - 2027» من قبل').waitFor();
  await page.getByLabel('آخر يوم في السنة الحالية').focus();
  await page.keyboard.type('30/6/2026');
  await page.keyboard.press('Enter');
  await page.getByText('30/06/2026').first().waitFor();
  expect(requests.filter(({ name }) => name === 'correctFileYear')).toMatchObject([
    { argument: '2026-06-30' },
  ]);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/year.png` });
  expect(await findAccessibilityFaults(page)).toEqual([]);
});
