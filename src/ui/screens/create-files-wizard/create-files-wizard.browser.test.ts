import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { SqlServerStatus } from '../../../contract/sql-server.ts';

const company = { name: 'شركة الندى', file: 'x', database: 'MorDb002', provider: 'SQL Server Express' };

test('a refused creation loses nothing typed, and Enter after a success makes no second file', async () => {
  let refusal = 'أغلق نوافذ العمل المفتوحة';
  const { page, requests, lastArgument, timesAsked } = await openPage(
    'create-files',
    {
      initializeLocalSqlServer: { state: 'ready' } as SqlServerStatus,
      createCompany: () => (refusal ? { ok: false, error: refusal } : { ok: true, company }),
      openPasswordWindow: true,
    },
    { width: 570, height: 430 },
  );
  const title = (text: string) => page.getByRole('heading', { name: text, exact: true }).waitFor();
  const enter = () => page.keyboard.press('Enter');
  await enter();
  await title('ملاحظات حول موقع الملفات');
  await enter(); // held until the box is ticked
  await page.keyboard.press('Space');
  await enter();
  await title('إدخال اسم توصيفي للملفات');
  await enter();
  await page.keyboard.type(company.name);
  await enter();
  await title('إدخال اسم المستخدم');
  await page.keyboard.type('sesame');
  await enter();
  await page.keyboard.type('sesame'); // once more, in the next field
  await enter();
  await title('إدخال العملة الأساسية');
  await page.keyboard.type('south k'); // the blank belongs to the name
  await enter();
  await expect.poll(() => page.getByLabel('الاسم اللاتيني').inputValue()).toContain('South Korean');
  await page.keyboard.type('turk');
  await enter(); // chooses
  await expect.poll(() => page.getByLabel('الاسم اللاتيني').inputValue()).toBe('Turkish Lira');
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await enter();
  await title('إنشاء الملفات');
  await enter();
  await page.getByText(refusal).waitFor();

  refusal = '';
  await enter();
  await page.getByText('تم إنشاء قاعدة البيانات MorDb002').waitFor();
  await enter();
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(lastArgument('openPasswordWindow')).toEqual(company);
  const creations = requests.filter(({ name }) => name === 'createCompany');
  expect(creations).toHaveLength(2);
  expect(creations[1]).toEqual(creations[0]);
  expect(creations[1]!.argument).toMatchObject({
    descriptiveName: company.name,
    adminUser: 'مدير',
    adminPassword: 'sesame',
    currencyData: { currencyName: 'TRY', currencyRate: '1' },
  });
});
