import { describe, expect, test } from 'vitest';
import type { AccountCard } from '../../../contract/records.ts';
import { accountChecks, accountForm, placeOfRequest } from './account-form.ts';

const account = (
  id: number,
  accountNumber: string,
  accountName: string,
  parentAccountName = '',
  finalAccountName = 'الميزانية',
) =>
  ({
    id,
    accountNumber,
    accountName,
    parentAccountName,
    finalAccountName,
    currencyName: 'dollar',
  }) as AccountCard;

const chart = [
  account(1, '1', 'الاصول'),
  account(2, '12', 'الاصول المتداولة', 'الاصول'),
  account(3, '00', 'الميزانية'),
  account(4, '5', 'المصاريف', '', 'الأرباح والخسائر'),
  account(5, '501', 'رواتب', 'المصاريف', 'الأرباح والخسائر'),
  account(6, '509', 'Rent', 'المصاريف', 'الأرباح والخسائر'),
  account(7, '121', 'الزبائن', 'الاصول المتداولة'),
];

describe('a request of another window leads to', () => {
  const nothing = {
    action: '',
    accountId: '',
    accountNumber: '',
    accountName: '',
    parentAccountName: '',
    finalAccountName: '',
    currencyName: '',
  };
  const underExpenses = {
    accountName: '',
    accountNumber: '510',
    parentAccountName: 'المصاريف',
    finalAccountName: '',
    currencyName: '',
    partyType: '',
  };
  test.each([
    ['the named account', { accountId: '5' }, 5],
    ['the account of this id, whoever bears its name by now', { accountId: '5', accountName: 'المصاريف' }, 5],
    ['an account named in other letters', { accountName: ' rent ' }, 6],
    ['a new account under its parent', { action: 'new', parentAccountName: 'المصاريف' }, underExpenses],
    [
      'a new account where the named one is gone',
      { accountId: '99', parentAccountName: 'المصاريف' },
      underExpenses,
    ],
    [
      'a new customer below the customers, with the name that was looked for',
      { action: 'new', partyType: 'customer', accountName: 'مخبز السلام' },
      {
        accountName: 'مخبز السلام',
        accountNumber: '12101',
        parentAccountName: 'الزبائن',
        finalAccountName: 'الميزانية',
        currencyName: '',
        partyType: 'customer',
      },
    ],
    [
      'a new party whose group has to be chosen',
      { action: 'new', partyType: 'party-card' },
      { ...underExpenses, accountNumber: '', parentAccountName: '', partyType: 'party-card' },
    ],
    ['no place of its own', {}, undefined],
  ])('%s', (_name, request, place) => {
    expect(placeOfRequest({ ...nothing, ...request }, chart)).toEqual(place);
  });
});

test.each([
  ['رقم الحساب مطلوب', { accountNumber: ' ' }],
  ['رقم الحساب مستخدم بالفعل في: 501 - رواتب', { accountNumber: ' 501 ', accountName: '' }],
  ['اسم الحساب مطلوب', { accountNumber: '510' }],
  ['اسم الحساب مستخدم بالفعل في: 509 - Rent', { accountNumber: '510', accountName: 'RENT' }],
  [undefined, { accountNumber: '510', accountName: 'قرطاسية' }],
])('a card is refused with: %s', (message, fields) => {
  const form = { ...accountForm(account(0, '', '')), ...fields };
  const problems = accountChecks.map((check) => check(form, chart, null)?.message);
  expect(problems.find(Boolean)).toBe(message);
});
