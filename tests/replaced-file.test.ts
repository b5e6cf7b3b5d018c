/** Two whole programs on one company file: one of them restores it and ends its year while somebody types on the other. */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AccountCard } from '../src/contract/records.ts';
import { credit, debit, entryForm } from '../src/documents/testing/entries.ts';
import { backUp, pressInQuestion, restore } from './backing-up.ts';
import { startProgram, type TestProgram } from './program.ts';
import { startWithCards, typeIn } from './typing.ts';

let [one, other]: TestProgram[] = [];
let database: unknown;
const signIn = async (program: TestProgram) =>
  expect(
    await program.ask('verifyPassword', { database, username: 'مدير', password: 'secret-1' }),
  ).toMatchObject({ ok: true });

beforeAll(async () => {
  one = await startWithCards([
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    ['saveMaterialCard', { materialNumber: '11', materialName: 'أرز', groupName: 'عام', unitName: 'كيس' }],
    ['saveAccountCard', { accountNumber: '121500', accountName: 'بقالة الندى', partyType: 'customer' }],
    ['saveCashAccount', { accountNumber: '131', accountName: 'الصندوق' }],
  ]);
  database = await one.ask('getActiveDatabase');
  other = await startProgram();
  await signIn(other);
  for (const program of [one, other]) {
    await (await program.window('open-database')).getByRole('button', { name: 'إلغاء' }).click();
  }
}, 120_000);
afterAll(async () => {
  await one?.close();
  await other?.close();
});

const shot = (name: string) =>
  process.env.SHOTS && other!.surface.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

test('what is typed outlives a restore on another desktop, and reaches the restored file', async () => {
  const path = join(one!.userData, 'company.morvane-backup');
  await backUp(one!, path);
  await other!.ask('openPurchaseInvoiceWindow');
  const purchase = await typeIn(other!, 'purchase-invoice', 'مواد الفاتورة');
  await purchase.find('المورد', 'الندى');
  await purchase.find('المستودع', 'الرئيسي');
  await purchase.type('11', '10', '6');
  await restore(one!, path);

  await purchase.page.getByRole('button', { name: 'حفظ', exact: true }).click();
  await purchase.page.getByRole('button', { name: 'تأكيد الحفظ' }).click();
  await purchase.page.getByText('استُبدلت بيانات ملف الشركة بنسخة احتياطية').waitFor();
  const password = await other!.window('password');
  await shot('restored');
  await password.locator('[name="password"]').fill('secret-1');
  await other!.surface.keyboard.press('Enter');
  await other!.surface.waitForSelector('iframe[data-route="purchase-invoice"][data-active]');
  await purchase.save(/PI-0001/);
}, 120_000);

test('who works in a file whose year is ended elsewhere is told at once where to go on', async () => {
  await signIn(one!);
  const { accounts } = (await one!.ask('listAccountCards')) as { accounts: AccountCard[] };
  const retainedAccountId = accounts.find(({ accountNumber }) => accountNumber === '21101')!.id;
  const ending = one!.ask('runBalanceRollover', { retainedAccountId });
  await pressInQuestion(one!, 'بدء التدوير');
  await other!.surface.getByRole('alertdialog').getByText('أُغلقت السنة المالية').waitFor();
  await shot('year-ended');
  await pressInQuestion(one!, 'موافق');
  expect(await ending).toMatchObject({ ok: true });
  const year = String(new Date().getFullYear());
  expect(await other!.ask('getFileYear')).toMatchObject({ year: { yearCode: year, isEnded: true } });
  expect(
    await other!.ask('saveWarehouseCard', { warehouseNumber: '2', warehouseName: 'متأخر' }),
  ).toMatchObject({
    ok: true,
  });

  // What he saves here all the same is missing in the new file, so he decides it once.
  const told = other!.surface.getByRole('alertdialog', { name: 'أُغلقت السنة المالية' });
  await told.getByRole('button', { name: 'موافق' }).click();
  const entry = entryForm({
    ...{ entryDate: `${year}-12-01`, currencyName: 'SYP' },
    rows: [debit('131', 5), credit('121500', 5)],
  });
  const refused = other!.ask('saveJournalEntry', entry);
  await other!.surface.getByRole('alertdialog', { name: 'السنة مغلقة' }).waitFor();
  await shot('ended-year');
  await pressInQuestion(other!, 'إلغاء');
  expect(await refused).toMatchObject({ ok: false, error: `لم يُغيَّر شيء في سنة ${year} المغلقة.` });

  // Reports end with that year, not today.
  await other!.ask('openTrialBalanceSelectorWindow');
  const period = await other!.window('trial-balance-selector');
  await period.getByText(`31/12/${year}`).waitFor();
}, 120_000);
