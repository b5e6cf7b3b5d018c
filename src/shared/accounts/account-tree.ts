/** The tree of accounts below one account, and its figures summed up to it. */
import { normalizeKeyText } from '../lookup.ts';
import { EPSILON } from '../documents/posting-rules.ts';
import { storedNumber } from '../numbers.ts';
import { cleanText, round } from '../values.ts';

interface AccountIdentity {
  id: string;
  accountNumber: string;
  accountName: string;
  parentAccountName: string;
}

export interface HierarchyBalanceRow extends AccountIdentity {
  debit: number;
  credit: number;
  balance: number;
  /** 0 for the chosen account. */
  depth: number;
  hasChildren: boolean;
  isRoot: boolean;
}

type AccountRecord = object;
type Fields = Record<string, unknown>;

/** Arabic letters that people write for one another are made one. */
export const normalizeArabicName = (value: unknown): string =>
  normalizeKeyText(value).replace(/[أإآ]/g, 'ا').replaceAll('ة', 'ه').replaceAll('ى', 'ي');

function toAccountIdentity(record: AccountRecord): AccountIdentity {
  const fields = record as Fields;
  return {
    id: cleanText(fields.id) || cleanText(fields.accountId),
    accountNumber: cleanText(fields.accountNumber),
    accountName: cleanText(fields.accountName),
    parentAccountName: cleanText(fields.parentAccountName),
  };
}

function accountIdentityKeys(identity: AccountIdentity): string[] {
  const number = normalizeArabicName(identity.accountNumber);
  const name = normalizeArabicName(identity.accountName);
  return [identity.id && `id:${identity.id}`, number && `number:${number}`, name && `name:${name}`].filter(
    (key) => key !== '',
  );
}

const byBaseLetters = new Intl.Collator('ar', { numeric: true, sensitivity: 'base' });

/** Every list of accounts stands in this order: numbers by value, then names. */
export const compareAccountsByNumberAndName = (
  left: { accountNumber?: string; accountName?: string },
  right: { accountNumber?: string; accountName?: string },
): number =>
  byBaseLetters.compare(
    `${left.accountNumber ?? ''} ${left.accountName ?? ''}`,
    `${right.accountNumber ?? ''} ${right.accountName ?? ''}`,
  );

/** The account whose number is the longest beginning of this one. */
export function findParentAccountByNumberPrefix<Account>(
  accountNumber: string,
  byNumber: ReadonlyMap<string, Account>,
): Account | undefined {
  for (let length = accountNumber.length - 1; length > 0; length -= 1) {
    const parent = byNumber.get(accountNumber.slice(0, length));
    if (parent) return parent;
  }
  return undefined;
}

function accountMatchesIdentity(identity: AccountIdentity, filter: Fields): boolean {
  const id = cleanText(filter.accountId) || cleanText(filter.id);
  const number = normalizeArabicName(filter.accountNumber);
  const name = normalizeArabicName(filter.accountName);
  return (
    (id !== '' && id === identity.id) ||
    (number !== '' && number === normalizeArabicName(identity.accountNumber)) ||
    (name !== '' && name === normalizeArabicName(identity.accountName))
  );
}

/** Of items with one key the first counts; those without a key are left out. */
export const indexFirst = <Item>(
  items: readonly Item[],
  keyOf: (item: Item) => string,
): Map<string, Item> => {
  const index = new Map<string, Item>();
  for (const item of items) {
    const key = keyOf(item);
    if (key !== '' && !index.has(key)) index.set(key, item);
  }
  return index;
};

export function rollUpAccountHierarchy(
  accounts: readonly AccountRecord[],
  balanceRows: readonly AccountRecord[],
  filter: object,
): { isHierarchy: boolean; rows: HierarchyBalanceRow[] } {
  const identities = accounts
    .map(toAccountIdentity)
    .filter((identity) => identity.accountNumber !== '' || identity.accountName !== '')
    .sort(compareAccountsByNumberAndName);
  const root = identities.find((identity) => accountMatchesIdentity(identity, filter as Fields));
  if (!root) return { isHierarchy: false, rows: [] };

  const children = groupByParent(identities);
  if (!children.get(root)?.some((child) => child !== root)) return { isHierarchy: false, rows: [] };
  const ownAmounts = indexBalances(balanceRows);

  const rows: HierarchyBalanceRow[] = [];
  const onPath = new Set<AccountIdentity>();
  /** Adds the rows below an account behind its own, and answers their sum. Parents that form a loop count once. */
  const visit = (identity: AccountIdentity, depth: number): { debit: number; credit: number } => {
    onPath.add(identity);
    const own = ownAmounts(identity);
    const row: HierarchyBalanceRow = {
      ...identity,
      ...own,
      balance: 0,
      depth,
      hasChildren: false,
      isRoot: depth === 0,
    };
    const place = rows.push(row) - 1;
    for (const child of children.get(identity) ?? []) {
      if (onPath.has(child)) continue;
      row.hasChildren = true;
      const sums = visit(child, depth + 1);
      row.debit = round(row.debit + sums.debit);
      row.credit = round(row.credit + sums.credit);
    }
    row.balance = round(row.debit - row.credit);
    const isEmpty = [row.debit, row.credit, row.balance].every((amount) => Math.abs(amount) <= EPSILON);
    if (isEmpty && !row.isRoot) rows.splice(place, 1);
    onPath.delete(identity);
    return row;
  };
  visit(root, 0);
  return { isHierarchy: true, rows };
}

function groupByParent(identities: readonly AccountIdentity[]): Map<AccountIdentity, AccountIdentity[]> {
  const byName = indexFirst(identities, (identity) => normalizeArabicName(identity.accountName));
  const byNumber = indexFirst(identities, (identity) => identity.accountNumber);
  const children = new Map<AccountIdentity, AccountIdentity[]>();
  for (const identity of identities) {
    const parent =
      byName.get(normalizeArabicName(identity.parentAccountName)) ??
      findParentAccountByNumberPrefix(identity.accountNumber, byNumber);
    if (!parent) continue;
    const siblings = children.get(parent);
    if (siblings) siblings.push(identity);
    else children.set(parent, [identity]);
  }
  return children;
}

function indexBalances(balanceRows: readonly AccountRecord[]) {
  const byKey = new Map<string, Fields>();
  for (const row of balanceRows) {
    for (const key of accountIdentityKeys(toAccountIdentity(row))) {
      if (!byKey.has(key)) byKey.set(key, row as Fields);
    }
  }
  return (identity: AccountIdentity) => {
    const key = accountIdentityKeys(identity).find((candidate) => byKey.has(candidate));
    const row = key === undefined ? undefined : byKey.get(key);
    return { debit: storedNumber(row?.debit), credit: storedNumber(row?.credit) };
  };
}
