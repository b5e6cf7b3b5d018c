import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import type { AccountCard } from '../contract/records.ts';
import { replaceDocumentService } from '../data/saving/document-services.ts';
import { deleteAccountCard } from '../masters/accounts.ts';
import { saveAccount } from '../masters/testing/cards.ts';
import {
  getCashAccountSetting,
  getVoucherCashAccountSetting,
  getWorkspaceAccountShortcuts,
  normalizeAccountSettingPayload,
  saveSqlServerCompanyAccountSetting,
  saveWorkspaceAccountShortcuts,
} from './account-settings.ts';
import { companySettingServices, getCompanySetting, saveCompanySetting } from './company-settings.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  replaceDocumentService('company-setting', companySettingServices['company-setting']);
});
afterAll(() => company.close());
beforeEach(() => void (company.events.length = 0));

const noAccount = { accountId: null, accountNumber: '', accountName: '', currencyName: '' };

test.each([
  {
    name: 'a picker answer',
    sent: { id: 7, accountName: ' الصندوق ' },
    accountId: 7,
    accountName: 'الصندوق',
  },
  {
    name: 'a tree node',
    sent: { code: '131', label: 'الصندوق' },
    accountNumber: '131',
    accountName: 'الصندوق',
  },
  { name: 'an id with rubbish behind it', sent: { accountId: '12abc' }, accountId: 12 },
  { name: 'an id of letters', sent: { accountId: 'abc', id: 7 }, accountId: null },
  { name: 'an empty number, which is no missing one', sent: { accountNumber: '', code: '131' } },
])('$name becomes an account setting', ({ name: _name, sent, ...expected }) => {
  expect(normalizeAccountSettingPayload(sent)).toEqual({ ...noAccount, ...expected });
});

test('a cash account is stored, told to every window and read again', async () => {
  const sent = { id: 5, accountNumber: '131', accountName: 'الصندوق', currencyName: 'USD' };
  const account = { accountId: 5, accountNumber: '131', accountName: 'الصندوق', currencyName: 'USD' };
  expect(await saveSqlServerCompanyAccountSetting('receipt_voucher_cash_account', sent)).toEqual({
    account,
    queued: false,
    offline: false,
  });
  expect(await getVoucherCashAccountSetting('receipt')).toEqual(account);
  expect(await getVoucherCashAccountSetting('payment')).toEqual(noAccount);
  expect(company.events).toMatchObject([
    {
      name: 'onAccountingDocumentsChanged',
      payload: {
        documentType: 'company-setting',
        documentId: 'receipt_voucher_cash_account',
        action: 'update',
      },
    },
  ]);
});

test('a cash account that was chosen before its card was corrected counts in the currency of that', async () => {
  const box = await saveAccount({ accountNumber: '9139', accountName: 'صندوق المطار', currencyName: 'USD' });
  await saveSqlServerCompanyAccountSetting('payment_voucher_cash_account', box);
  await saveAccount({ ...box, currencyName: 'EUR' });
  expect(await getVoucherCashAccountSetting('payment')).toMatchObject({
    accountNumber: '9139',
    currencyName: 'EUR',
  });
});

test('a cash account needs a number or a name', async () => {
  await expect(saveSqlServerCompanyAccountSetting('cash_account', { accountId: 5 })).rejects.toThrow(
    'اختر حساب النقدية',
  );
  expect(await getCompanySetting('cash_account')).toBeNull();
});

test.each(['[1, 2]', '"131"', 'not JSON'])('a stored %s reads as no setting', async (value) => {
  await saveCompanySetting('cash_account', { accountId: 1 });
  await company.query("UPDATE app_settings SET setting_value = $1 WHERE setting_key = 'cash_account'", [
    value,
  ]);
  expect(await getCashAccountSetting()).toEqual(noAccount);
});

test('pinned accounts stand once each, in the order of the user, as their cards name them', async () => {
  const cash = await saveAccount({ accountNumber: '9131', accountName: 'Cash', currencyName: 'USD' });
  const bank = await saveAccount({ accountNumber: '9132', accountName: 'البنك الأهلي' });
  const customers = await saveAccount({ accountNumber: '9121', accountName: 'زبائن الفرع' });
  const accounts = [
    { accountId: bank.id, accountNumber: '1', accountName: 'اسم قديم' },
    { accountName: ' cash ' },
    { id: bank.id, accountName: 'البنك' },
    { accountId: cash.id },
    { accountId: 99999, accountNumber: '9131', accountName: 'Cash' },
    { currencyName: 'USD' },
    { accountNumber: '9121' },
  ];
  const named = ({ id, accountNumber, accountName, currencyName }: AccountCard) => ({
    ...{ accountId: id, accountNumber, accountName, currencyName },
  });
  const saved = await saveWorkspaceAccountShortcuts(company.databaseName.toLowerCase(), accounts);
  expect(saved).toEqual({ database: company.databaseName, accounts: [bank, cash, customers].map(named) });

  const renamed = await saveAccount({ ...bank, id: bank.id, accountName: 'بنك الشام' });
  await deleteAccountCard(customers.id);
  const { accounts: left } = await getWorkspaceAccountShortcuts('');
  expect(left).toEqual([renamed, cash].map(named));
});

test('pins of another company are neither read nor written', async () => {
  const before = await getWorkspaceAccountShortcuts('');
  const message = 'Active database changed before saving account shortcuts';
  await expect(saveWorkspaceAccountShortcuts('MorDb999', [])).rejects.toThrow(message);
  await expect(getWorkspaceAccountShortcuts('MorDb999')).rejects.toThrow(message);
  expect(await getWorkspaceAccountShortcuts('')).toEqual(before);
});
