import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { CompanyFile } from '../../../contract/records.ts';

const company = (number: number, name: string): CompanyFile => ({
  name,
  file: 'SQL Server',
  database: `MorDb00${number}`,
  provider: 'SQL Server Express',
});
const [first, second, third] = [company(1, 'فرع الساحل'), company(2, 'المركز'), company(3, 'شركة الندى')];
const size = { width: 520, height: 390 };

test('the list follows what happened elsewhere, and never moves the user to another company', async () => {
  let listed: CompanyFile[] | string = [first, second];
  const { page, requests } = await openPage(
    'open-database',
    {
      listCompanies: () =>
        typeof listed === 'string'
          ? { ok: false, error: listed }
          : {
              ok: true,
              companies: listed,
              loading: false,
              backupFolder: '/home/salma/.config/Morvane/before-delete-backups',
            },
      openPasswordWindow: false,
    },
    size,
  );
  const comeBack = (now: typeof listed) => {
    listed = now;
    return page.evaluate(() => dispatchEvent(new Event('focus')));
  };
  const opened = () => requests.findLast(({ name }) => name === 'openPasswordWindow')?.argument;
  const rows = page.getByRole('option');
  await rows.nth(1).waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);

  // The new company stands first, and is the one that Enter opens: the focus says so too.
  await comeBack([third, first, second]);
  await rows.nth(2).waitFor();
  await expect.poll(() => rows.first().evaluate((row) => row === document.activeElement)).toBe(true);
  await page.keyboard.press('Enter');
  await expect.poll(opened).toEqual(third);

  await page.getByText(second.name).click();
  await comeBack([second, third]);
  await expect.poll(() => rows.count()).toBe(2);
  await comeBack('No connection');
  await page.keyboard.press('Enter');
  await expect.poll(opened).toEqual(second);
  expect(await rows.count()).toBe(2);
  for (const key of 'الند') await page.locator(':focus').dispatchEvent('keydown', { key });
  await page.keyboard.press('Enter');
  await expect.poll(opened).toEqual(third);
  expect(requests.some(({ name }) => name === 'close')).toBe(false);
});

test('a company is deleted only after a question, which also says why it could not be', async () => {
  let refusal = 'تعذر إنشاء النسخة الاحتياطية';
  const { page, requests, timesAsked } = await openPage(
    'open-database',
    {
      listCompanies: {
        ok: true,
        companies: [first],
        loading: false,
        backupFolder: '/home/salma/.config/Morvane/before-delete-backups',
      },
      deleteCompany: () => (refusal ? { ok: false, error: refusal } : { ok: true, companies: [] }),
    },
    size,
  );
  await page.getByRole('button', { name: 'حذف' }).click();
  await page.keyboard.press('Enter'); // nothing, before the password of an administrator
  await page.keyboard.type('secret-1');
  await page.keyboard.press('Enter');
  await page.getByRole('alert').getByText(refusal).waitFor();
  await page.getByText('/home/salma/.config/Morvane/before-delete-backups').waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/deletion.png` });
  expect(await findAccessibilityFaults(page)).toEqual([]);

  refusal = '';
  await page.getByRole('button', { name: 'تأكيد الحذف' }).click();
  await page.getByText('لا توجد ملفات محفوظة بعد').waitFor();
  expect(await page.getByRole('button', { name: 'موافق' }).isDisabled()).toBe(true);
  expect(requests.filter(({ name }) => name === 'deleteCompany').map(({ argument }) => argument)).toEqual([
    { database: first.database, password: 'secret-1' },
    { database: first.database, password: 'secret-1' },
  ]);
  await page.keyboard.press('Enter'); // on "new", where the keys wait
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(timesAsked('openCreateFilesWindow')).toBe(1);
});

test.each([
  { error: 'Login: password authentication failed', shown: /^تعذر الاتصال بقاعدة البيانات\. تأكد/ },
  { error: 'انقطع الاتصال', shown: 'انقطع الاتصال' },
  { error: '', shown: 'تعذر تحميل قواعد البيانات' },
])('a list that cannot be read says: $shown', async ({ error, shown }) => {
  const { page } = await openPage('open-database', { listCompanies: { ok: false, error } }, size);
  await page.getByText(shown).waitFor();
});
