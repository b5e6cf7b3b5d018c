/** What the account card shows of an account, and where a request of another window leads. */

import type { AccountCardPrefill } from '../../../contract/events.ts';
import type { AccountCard } from '../../../contract/records.ts';
import { accountLabel, suggestNextAccountNumber } from '../../../shared/accounts/accounts.ts';
import { normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import { findParentAccountByNumberPrefix } from '../../../shared/accounts/account-tree.ts';
import { describeKeptNumber, describeNumberInUse } from '../../../shared/accounts/kept-numbers.ts';
import { FINAL_ACCOUNT_NAMES } from '../../../shared/accounts/trial-balance.ts';
import { cleanText, isSetFlag } from '../../../shared/values.ts';
import {
  distinct,
  fieldsOf,
  positionOf,
  required,
  type Check,
  type Place,
} from '../../kits/record-card/records.ts';

/** Party type and renewal date have no field: a save sends them back as they came. */
export const blankAccount = {
  accountNumber: '',
  accountName: '',
  parentAccountName: '',
  finalAccountName: '',
  /** Empty: the company's currency. */
  currencyName: '',
  requireCostCenter: false,
  defaultCostCenterId: '',
  partyType: '',
  renewalDate: '',
  notes: '',
};

export type AccountForm = typeof blankAccount;

export const accountForm = (account: AccountCard): AccountForm => ({
  ...fieldsOf(account, blankAccount),
  currencyName: normalizeCurrencyCode(account.currencyName, ''),
  requireCostCenter: isSetFlag(account.requireCostCenter),
});

const names = { number: 'accountNumber', name: 'accountName' } as const;
const usedBy = (text: string) => (other: AccountCard) =>
  `${text} مستخدم بالفعل في: ${accountLabel(other) || 'حساب آخر'}`;

/** The books go by some numbers, whatever their accounts are called. */
const keptNumber: Check<AccountCard, AccountForm> = ({ accountNumber }, _others, before) => {
  const message = describeKeptNumber(before?.accountNumber, accountNumber);
  return message ? { field: 'accountNumber', message } : undefined;
};

/** Below an account that nobody has the new one would stand beside the main accounts. */
const knownParent: Check<AccountCard, AccountForm> = ({ parentAccountName }, others, before) => {
  const parent = cleanText(parentAccountName);
  if (parent === '' || parent === cleanText(before?.parentAccountName)) return undefined;
  if (others.some(({ accountName }) => cleanText(accountName) === parent)) return undefined;
  return {
    field: 'parentAccountName',
    message: `لا يوجد حساب اسمه «${parent}». اختر الحساب الرئيسي من الدليل.`,
  };
};

export const accountChecks = [
  required<AccountForm>('accountNumber', 'رقم الحساب مطلوب'),
  keptNumber,
  distinct<AccountCard, 'accountNumber' | 'accountName'>(names, 'number', usedBy('رقم الحساب')),
  required<AccountForm>('accountName', 'اسم الحساب مطلوب'),
  distinct<AccountCard, 'accountNumber' | 'accountName'>(names, 'name', usedBy('اسم الحساب')),
  knownParent,
];

/** What another number changes beside its own card, for the question before it. */
export function describeNewNumber(
  { id, accountNumber }: Pick<AccountForm, 'accountNumber'> & { id: number | null },
  accounts: readonly AccountCard[],
): string {
  const number = cleanText(accountNumber);
  const others = accounts.filter((account) => account.id !== id);
  if (cleanText(accounts.find((account) => account.id === id)?.accountNumber) === number) return '';
  const byNumber = new Map(
    [...others.map((account) => account.accountNumber), number].map((one) => [one, one]),
  );
  const moving = others.filter(
    (account) => findParentAccountByNumberPrefix(account.accountNumber, byNumber) === number,
  );
  return [
    describeNumberInUse(number),
    moving.length > 0 && `ستنتقل تحته حسابات عددها ${moving.length}، لأن أرقامها تبدأ بالرقم ${number}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** A new account beside or under others, with the next free number. */
export const newAccount = (
  accounts: readonly AccountCard[],
  { parentAccountName, finalAccountName, currencyName }: Partial<AccountForm>,
): Partial<AccountForm> => ({
  accountNumber: suggestNextAccountNumber(accounts, parentAccountName),
  parentAccountName: cleanText(parentAccountName),
  finalAccountName: cleanText(finalAccountName),
  currencyName: cleanText(currencyName),
});

const partyGroups: Partial<Record<string, string>> = { customer: '121', supplier: '221' };

/**
 * Customers and suppliers stand below their group. With the next free number of the chart one would count as an expense, so
 * where the group isn't known the number waits for it.
 */
function newParty(accounts: readonly AccountCard[], partyType: string): Partial<AccountForm> {
  const number = partyGroups[partyType];
  const group = accounts.find(({ accountNumber }) => cleanText(accountNumber) === number);
  if (!group) return { ...newAccount(accounts, {}), accountNumber: '' };
  const { accountName: parentAccountName, finalAccountName } = group;
  return newAccount(accounts, { parentAccountName, finalAccountName });
}

type AccountRequest = Omit<AccountCardPrefill, 'notes' | 'partyType'> &
  Partial<Pick<AccountCardPrefill, 'partyType'>>;

/** The account that is asked for, else a new one where the request says so. */
export function placeOfRequest(
  request: AccountRequest,
  accounts: readonly AccountCard[],
): Place<AccountForm> | undefined {
  const { accountId: id, accountNumber, accountName } = request;
  const position = positionOf(accounts, { id, accountNumber, accountName });
  if (position !== undefined) return position;
  const { action, parentAccountName, finalAccountName, currencyName, partyType = '' } = request;
  const isNew = action === 'new' || [parentAccountName, finalAccountName, currencyName].some(cleanText);
  if (!isNew) return undefined;
  const place =
    partyType && !parentAccountName ? newParty(accounts, partyType) : newAccount(accounts, request);
  return { ...place, accountName: cleanText(accountName), partyType };
}

/** The usual three, the firm's own names for them, and whatever accounts name besides. */
export function finalAccountOptions(accounts: readonly AccountCard[]): string[] {
  const named = ['00', '01', '02'].map(
    (number) => accounts.find((account) => cleanText(account.accountNumber) === number)?.accountName,
  );
  const used = accounts.map((account) => account.finalAccountName);
  const names = [...Object.values(FINAL_ACCOUNT_NAMES), ...named, ...used].map(cleanText);
  return [...new Set(names)].filter((name) => name !== '');
}
