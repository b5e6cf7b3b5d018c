import { expect, test } from 'vitest';
import {
  accountMatches,
  accountMatchKeys,
  filterPostedEntries,
  hasAccountRef,
  matchesPartyType,
  parseAccountLabel,
  resolvePartyType,
  suggestNextAccountNumber,
  toAccountRef,
} from './accounts.ts';

test('a reference is taken from cards and from tree nodes alike', () => {
  expect(toAccountRef({ id: 7, code: 131, label: ' الصندوق ' })).toEqual({
    accountId: '7',
    accountNumber: '131',
    accountName: 'الصندوق',
    currencyName: '',
    requireCostCenter: false,
    defaultCostCenterId: '',
    defaultCostCenter: '',
  });
  expect(hasAccountRef({ id: 7 })).toBe(false);
});

test.each([
  ['131 - الصندوق', '131', 'الصندوق'],
  ['الصندوق - 131', '131', 'الصندوق'],
  ['الصندوق - الرئيسي - 131', '131', 'الصندوق - الرئيسي'],
  ['131-الصندوق', '', '131-الصندوق'],
])('the label %s names account "%s"', (label, accountNumber, accountName) => {
  expect(parseAccountLabel(label)).toEqual({ accountNumber, accountName, rawLabel: label });
});

test.each([
  { name: 'other ids', left: { id: 5, accountName: 'أ' }, right: { id: 6, accountName: 'أ' }, same: false },
  {
    name: 'an id on one side only',
    left: { id: 5, accountName: 'أ' },
    right: { accountName: 'أ' },
    same: true,
  },
  {
    name: 'a longer label',
    left: { accountName: '131 - الصندوق' },
    right: { accountNumber: '131' },
    same: true,
  },
  { name: 'nothing on the left', left: {}, right: { accountName: 'أ' }, same: false },
])('accounts with $name: same is $same', ({ left, right, same }) => {
  expect(accountMatches(left, right)).toBe(same);
});

test('match keys hold every way of writing an account, once', () => {
  expect(accountMatchKeys({ id: 3, accountNumber: '181', accountName: 'الصندوق' })).toEqual([
    'id:3',
    'الصندوق',
    '181',
    '181 - الصندوق',
    'الصندوق - 181',
    '181-الصندوق',
    'الصندوق-181',
  ]);
});

test('drafts are no postings; entries without a status are', () => {
  const entries = [{ postingStatus: ' Posted ' }, {}, { postingStatus: 'draft' }];
  expect(filterPostedEntries(entries)).toEqual(entries.slice(0, 2));
});

test.each([
  [{ accountNumber: '2211' }, 'supplier'],
  [{ accountName: 'زبائن المدينة' }, 'customer'],
  [{ accountName: 'x', parentAccountName: 'الموردون - مورد' }, 'supplier'],
  [{ accountNumber: '2211', partyType: 'customer' }, 'customer'],
  [{ accountNumber: '41' }, ''],
  [{ accountNumber: '510', accountName: 'ديون زبائن معدومة' }, ''],
  [{ accountNumber: '121050', accountName: 'مكتبة المورد' }, 'customer'],
])('the party type of %j is "%s"', (account, type) => expect(resolvePartyType(account)).toBe(type));

test('party filters', () => {
  const both = { partyType: 'customer-supplier' };
  expect(matchesPartyType(both, 'supplier')).toBe(true);
  expect(matchesPartyType({ accountNumber: '2211' }, 'party-card')).toBe(false);
  expect(matchesPartyType({}, ' ')).toBe(true);
});

const card = (accountNumber: string, accountName = accountNumber, parentAccountName = '') => ({
  accountNumber,
  accountName,
  parentAccountName,
});

test.each([
  { name: 'main accounts', cards: [card('1'), card('2'), card('05')], parent: '', next: '3' },
  { name: 'a number taken elsewhere', cards: [card('1'), card('2', 'x', '1')], parent: '', next: '3' },
  { name: 'no children', cards: [card('181', 'أ')], parent: 'أ', next: '18101' },
  {
    name: 'two children',
    cards: [card('181', 'أ'), card('18101', 'ب', 'أ'), card('18102', 'ج', 'أ')],
    parent: 'أ',
    next: '18103',
  },
  { name: 'a short child', cards: [card('181', 'أ'), card('1819', 'ب', 'أ')], parent: 'أ', next: '18110' },
  {
    name: 'the place of a tax account, 125',
    cards: [card('12', 'أ'), card('124', 'ب', 'أ')],
    parent: 'أ',
    next: '126',
  },
  {
    name: 'all of one digit taken',
    cards: [card('13', 'أ'), ...'123456789'.split('').map((digit) => card(`13${digit}`, digit, 'أ'))],
    parent: 'أ',
    next: '1301',
  },
  {
    name: 'one more of them',
    cards: [card('13', 'أ'), card('131', 'ب', 'أ'), card('139', 'ج', 'أ'), card('1301', 'د', 'أ')],
    parent: 'أ',
    next: '1302',
  },
  {
    name: 'a thousand customers',
    cards: [card('121', 'أ'), card('121100', 'ب', 'أ'), card('121999', 'ج', 'أ')],
    parent: 'أ',
    next: '1210001',
  },
  { name: 'an unknown parent', cards: [card('181', 'أ')], parent: 'ب', next: '' },
  {
    name: 'numbers beyond exact counting',
    cards: [card('1', 'أ'), card('199999999999999999999', 'ب', 'أ')],
    parent: 'أ',
    next: '1100000000000000000000',
  },
])('the next account number with $name is $next', ({ cards, parent, next }) => {
  expect(suggestNextAccountNumber(cards, parent)).toBe(next);
});
