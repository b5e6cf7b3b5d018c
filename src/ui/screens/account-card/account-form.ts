/** What the account card shows of an account, and where a request of another window leads. */

import type { AccountCardPrefill } from '../../../contract/events.ts';
import type { AccountCard } from '../../../contract/records.ts';
import { accountLabel, suggestNextAccountNumber } from '../../../shared/accounts/accounts.ts';
import { normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { FINAL_ACCOUNT_NAMES } from '../../../shared/accounts/trial-balance.ts';
import { cleanText, isSetFlag } from '../../../shared/values.ts';
import { fieldsOf, positionOf, required, unique, type Place } from '../../kits/record-card/records.ts';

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

const usedBy = (text: string) => (other: AccountCard) =>
  `${text} مستخدم بالفعل في: ${accountLabel(other) || 'حساب آخر'}`;

export const accountChecks = [
  required<AccountForm>('accountNumber', 'رقم الحساب مطلوب'),
  unique<AccountCard, 'accountNumber'>('accountNumber', usedBy('رقم الحساب')),
  required<AccountForm>('accountName', 'اسم الحساب مطلوب'),
  unique<AccountCard, 'accountName'>('accountName', usedBy('اسم الحساب'), normalizeKey),
];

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
