import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { replaceDocumentService } from '../data/saving/document-services.ts';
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

test('pinned accounts stand once each, in the order of the user', async () => {
  const accounts = [
    { accountId: 5 },
    { accountName: 'Cash' },
    { id: 5, accountName: 'الصندوق' },
    { accountName: ' cash ' },
    { currencyName: 'USD' },
    { accountNumber: '121' },
  ];
  const saved = await saveWorkspaceAccountShortcuts(company.databaseName.toLowerCase(), accounts);
  expect(saved).toEqual({
    database: company.databaseName,
    accounts: [
      { ...noAccount, accountId: 5 },
      { ...noAccount, accountName: 'Cash' },
      { ...noAccount, accountNumber: '121' },
    ],
  });
  expect(await getWorkspaceAccountShortcuts('')).toEqual(saved);
});

test('pins of another company are neither read nor written', async () => {
  const before = await getWorkspaceAccountShortcuts('');
  const message = 'Active database changed before saving account shortcuts';
  await expect(saveWorkspaceAccountShortcuts('MorDb999', [])).rejects.toThrow(message);
  await expect(getWorkspaceAccountShortcuts('MorDb999')).rejects.toThrow(message);
  expect(await getWorkspaceAccountShortcuts('')).toEqual(before);
});
