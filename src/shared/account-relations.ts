/** Where an account belongs: its number decides over what a person has chosen. */
import { finalAccountByNumber } from './trial-balance.ts';
import { cleanText } from './values.ts';

interface ChartAccount {
  accountNumber?: string;
  accountName?: string;
  finalAccountName?: string;
}

/** The account whose number is the longest beginning of this one; "00" for other numbers that begin with 0. */
export function findParentAccountByNumber<Account extends ChartAccount>(
  accountNumber: unknown,
  accounts: readonly Account[],
): Account | undefined {
  const number = cleanText(accountNumber);
  let parent: Account | undefined;
  let length = 0;
  let root: Account | undefined;
  for (const account of accounts) {
    const candidate = cleanText(account.accountNumber);
    if (candidate === '00') root ??= account;
    if (candidate.length > length && candidate.length < number.length && number.startsWith(candidate)) {
      parent = account;
      length = candidate.length;
    }
  }
  return parent ?? (number.startsWith('0') && number !== '00' ? root : undefined);
}

export interface AccountRelations {
  parentAccountName: string;
  finalAccountName: string;
}

/** `accounts` are the others: an account is no parent of itself. */
export function inferAccountCardRelations(
  accountNumber: unknown,
  chosen: { parentAccountName?: unknown; finalAccountName?: unknown },
  accounts: readonly ChartAccount[],
): AccountRelations {
  const parent = findParentAccountByNumber(accountNumber, accounts);
  return {
    parentAccountName: cleanText(parent?.accountName) || cleanText(chosen.parentAccountName),
    finalAccountName:
      cleanText(parent?.finalAccountName) ||
      finalAccountByNumber(accountNumber) ||
      cleanText(chosen.finalAccountName),
  };
}
