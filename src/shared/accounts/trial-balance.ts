/** Debit, credit and balance of every account in a period, from the posted entries. */
import { sortAccounts, normalizeArabicName } from './account-tree.ts';
import {
  accountMatchKeys,
  filterPostedEntries,
  parseAccountLabel,
  toAccountRef,
  type AccountLike,
  type ParsedAccountLabel,
} from './accounts.ts';
import { normalizeCurrencyCode } from '../currencies/currencies.ts';
import { parseNumberOrZero } from '../numbers.ts';
import { isDateWithinRange, type LedgerEntry, type LedgerEntryLine } from './ledger-rows.ts';
import { normalizeKey } from '../lookup.ts';
import { EPSILON } from '../documents/posting-rules.ts';
import { cleanText, round } from '../values.ts';

// ── the final account that an account closes into ────────────────────────────────────────────────────────────

export const FINAL_ACCOUNT_NAMES = {
  balanceSheet: 'الميزانية',
  profitLoss: 'الأرباح والخسائر',
  trading: 'المتاجرة',
} as const;

/**
 * The union of the three Arabic texts themselves, so a new entry in the constant above widens the
 * type with it.
 */
export type FinalAccountName = (typeof FINAL_ACCOUNT_NAMES)[keyof typeof FINAL_ACCOUNT_NAMES];

/** Names of final accounts are written as freely as those of accounts. */
export const normalizeArabicKey = normalizeArabicName;

/**
 * Finds parts of words, so a stem matches with any prefix or ending around it.
 */
const holdsAny = (text: string, words: readonly string[]) => words.some((word) => text.includes(word));

/**
 * Never answers with nothing: a name that holds none of the known stems, an empty one included,
 * falls to the balance sheet. Callers that must tell "unknown" apart use finalAccountByNumber or
 * classifyUnlinkedAccountLabel instead.
 */
export function classifyFinalAccountName(name: unknown): FinalAccountName {
  const key = normalizeArabicKey(name);
  if (holdsAny(key, ['رباح', 'خسائر', 'تشغيل'])) return FINAL_ACCOUNT_NAMES.profitLoss;
  return key.includes('متاجر') ? FINAL_ACCOUNT_NAMES.trading : FINAL_ACCOUNT_NAMES.balanceSheet;
}

/**
 * The two-digit numbers 00 to 03 must match whole, the others go by their first digit: "411" gives
 * trading, "52" profit and loss. "9", "011" and an empty number give an empty text, which leaves
 * the decision to the caller.
 */
export function finalAccountByNumber(accountNumber: unknown): FinalAccountName | '' {
  const number = cleanText(accountNumber);
  if (number === '00' || /^[12]/.test(number)) return FINAL_ACCOUNT_NAMES.balanceSheet;
  if (number === '01' || number === '03' || /^[568]/.test(number)) return FINAL_ACCOUNT_NAMES.profitLoss;
  return number === '02' || /^[347]/.test(number) ? FINAL_ACCOUNT_NAMES.trading : '';
}

/** Assets and liabilities with equity; the other accounts start each year at nothing. A card may say where its account closes. */
export const isBalanceSheetAccount = (accountNumber: unknown, finalAccountName: unknown = ''): boolean =>
  cleanText(finalAccountName)
    ? normalizeArabicKey(finalAccountName) === normalizeArabicKey(FINAL_ACCOUNT_NAMES.balanceSheet)
    : /^[12]/.test(cleanText(accountNumber));

/** Of an account that is closed each year. */
export const describeResultTwice = (account: string): string =>
  `«${account}» لا يظهر في الميزانية، فتُحسب نتيجة هذه السنة مرة ثانية في السنة الجديدة. اختر غيره، مثل رأس المال، أو اجعل حسابه الختامي «الميزانية» في بطاقته.`;

/** What the account's card says, else what its number says. */
export const finalAccountOfRow = (row: {
  finalAccountName?: unknown;
  accountNumber?: unknown;
}): FinalAccountName =>
  classifyFinalAccountName(cleanText(row.finalAccountName) || finalAccountByNumber(row.accountNumber));

// ── accounts ─────────────────────────────────────────────────────────────────────────────────────────────────

export interface AccountBalanceRow {
  id: string;
  accountNumber: string;
  accountName: string;
  parentAccountName: string;
  /**
   * What the card says, possibly empty. Only rows made for accounts without a card have it worked
   * out from their number or name.
   */
  finalAccountName: string;
  currencyName: string;
  debit: number;
  credit: number;
  /**
   * Debit less credit, so an account with more credit than debit is negative.
   */
  balance: number;
}

/**
 * Every field is optional and is cleaned where it is used. The three account fields are
 * alternatives: a row that meets one of them is chosen.
 */
export interface TrialBalanceFilter {
  fromDate?: unknown;
  toDate?: unknown;
  accountId?: unknown;
  accountNumber?: unknown;
  accountName?: unknown;
  currencyName?: unknown;
}

export interface AccountSource extends AccountLike {
  parentAccountName?: unknown;
  finalAccountName?: unknown;
}

export function newAccountBalanceRow(account: AccountSource): AccountBalanceRow {
  const { accountNumber, accountName, currencyName } = toAccountRef(account);
  // Sums start at zero because addToAccountTotals adds to this very object. An account without an
  // id gets one from its number and name, so that it still has a key in the map by id.
  return {
    id: cleanText(account.id) || `${accountNumber}-${accountName}`,
    accountNumber,
    accountName,
    parentAccountName: cleanText(account.parentAccountName),
    finalAccountName: cleanText(account.finalAccountName),
    currencyName,
    debit: 0,
    credit: 0,
    balance: 0,
  };
}

/**
 * Dates and currency don't count here: they limit the lines that are added, not the accounts that
 * are listed.
 */
export const hasAccountFilter = (filter: TrialBalanceFilter): boolean =>
  [filter.accountId, filter.accountNumber, filter.accountName].some((value) => cleanText(value) !== '');

/**
 * Each comparison first asks that its own criterion is filled; otherwise a filter by name alone
 * would also take every row whose number is empty.
 */
export function accountMatchesFilter(row: AccountBalanceRow, filter: TrialBalanceFilter): boolean {
  if (!hasAccountFilter(filter)) return true;
  const id = cleanText(filter.accountId);
  const number = normalizeKey(filter.accountNumber);
  const name = normalizeKey(filter.accountName);
  return (
    (id !== '' && id === row.id) ||
    (number !== '' && number === normalizeKey(row.accountNumber)) ||
    (name !== '' && name === normalizeKey(row.accountName))
  );
}

/** The chosen account, those numbered below it, and those whose parents or final account lead to it. */
export function isAccountInFilterSubtree(
  row: AccountBalanceRow,
  filter: TrialBalanceFilter,
  rowsByName: ReadonlyMap<string, AccountBalanceRow>,
): boolean {
  if (accountMatchesFilter(row, filter)) return true;
  const number = normalizeKey(filter.accountNumber);
  // Children are recognised by prefix: the filter "12" takes "121" and "1205" too, whatever their
  // cards name as parent.
  if (number !== '' && normalizeKey(row.accountNumber).startsWith(number)) return true;
  const name = normalizeKey(filter.accountName);
  // Parents and final accounts are linked by name only, so without a name in the filter there is
  // nothing more to follow.
  if (name === '') return false;
  // Choosing a final account by its name brings the accounts whose cards close into it.
  if (normalizeKey(row.finalAccountName) === name) return true;
  const seen = new Set<string>();
  let parent = normalizeKey(row.parentAccountName);
  // Climbs one parent at a time until the chosen name is met. Names already visited end the climb,
  // or two cards that name each other as parent would loop forever; so does a parent that has no
  // row.
  while (parent !== '' && !seen.has(parent)) {
    if (parent === name) return true;
    seen.add(parent);
    parent = normalizeKey(rowsByName.get(parent)?.parentAccountName);
  }
  return false;
}

export function listTrialBalanceAccounts(
  accounts: readonly AccountSource[],
  filter: TrialBalanceFilter,
): AccountBalanceRow[] {
  // A card with neither number nor name could not be shown or matched, so it is left out before
  // any filtering.
  const rows = accounts
    .map(newAccountBalanceRow)
    .filter((row) => row.accountNumber !== '' || row.accountName !== '');
  if (!hasAccountFilter(filter)) return sortAccounts(rows);
  // Built from all rows, not just the chosen ones, since the way up to the chosen account may lead
  // through any of them. A later entry of a Map replaces an earlier one, so reversing lets the
  // first of several accounts with one name win.
  const rowsByName = new Map(rows.toReversed().map((row) => [normalizeKey(row.accountName), row]));
  return sortAccounts(rows.filter((row) => isAccountInFilterSubtree(row, filter, rowsByName)));
}

// ── the balance ──────────────────────────────────────────────────────────────────────────────────────────────

/** A list as its request answers it. */
export type SourceAnswer<Key extends string, Item> = {
  ok?: boolean;
  error?: string;
  loading?: boolean;
} & { [Name in Key]?: readonly Item[] };

export interface TrialBalanceResult {
  rows: AccountBalanceRow[];
  loading: boolean;
}

type Maybe<Value> = Value | null | undefined;
type AccountsByKey = Map<string, AccountBalanceRow>;

/** Whole entries, or the sums of their lines, which the host has limited to the period and to what is posted. */
export type EntriesAnswer = SourceAnswer<'entries', LedgerEntry> & { sums?: readonly LedgerEntryLine[] };

/**
 * Lists the accounts first, then adds every line to their row objects in place, and only at the
 * end rounds and drops the empty ones. The rows array and the key map are shared with
 * resolveLedgerAccount, which may add accounts to both on the way.
 */
export function computeTrialBalance(
  filter: TrialBalanceFilter,
  accountsAnswer: Maybe<SourceAnswer<'accounts', AccountSource>>,
  journalAnswer: Maybe<EntriesAnswer>,
  openingAnswer: Maybe<EntriesAnswer>,
): TrialBalanceResult {
  const answers = [accountsAnswer, journalAnswer, openingAnswer];
  // Only an explicit false is a failure. An answer that is null or still loading counts as an
  // empty list, so a partial result can be shown meanwhile.
  const failed = answers.find((answer) => answer?.ok === false);
  if (failed) throw new Error(failed.error || 'تعذر قراءة ميزان المراجعة');

  const rows = listTrialBalanceAccounts(accountsAnswer?.accounts ?? [], filter);
  const byId = new Map(rows.map((row) => [row.id, row]));
  // Texts are compared where a line has no card: to write down those of 20,000 accounts would be felt.
  let byKey: AccountsByKey | undefined;
  // Built at the first line that no id links, then kept: resolveLedgerAccount writes its new
  // accounts into this same map.
  const getKeys = () =>
    (byKey ??= new Map(rows.flatMap((row) => accountMatchKeys(row).map((key) => [key, row]))));
  // Empty means all currencies. The check comes first because normalizeCurrencyCode turns an empty
  // name into USD, which would silently filter by dollars.
  const currency = cleanText(filter.currencyName) && normalizeCurrencyCode(filter.currencyName);
  // Thousands of lines name the same few hundred accounts.
  const found = new Map<string, AccountBalanceRow | null>();
  const findAccount = (line: LedgerEntryLine) => {
    // The quick way: most of the work below is spared when the line carries the id of a listed
    // card.
    const linked = byId.get(cleanText(line.accountId));
    if (linked) return linked;
    const key = `${String(line.accountId ?? '')}|${String(line.account ?? '')}`;
    let account = found.get(key);
    // Null is a remembered answer, "belongs to no row", and undefined means not looked up yet.
    // Testing for both would resolve the same unknown label again at every line.
    if (account === undefined)
      found.set(key, (account = resolveLedgerAccount(line, getKeys(), rows, filter)));
    return account;
  };

  const addLine = (line: LedgerEntryLine, currencyOfEntry?: unknown) => {
    const debit = parseNumberOrZero(line.debit);
    const credit = parseNumberOrZero(line.credit);
    // One side above zero is enough to count the line; both sides are then added as they stand.
    if (debit <= 0 && credit <= 0) return;
    // The line's own currency goes before that of its entry; sums have no entry and bring only
    // their own. Under a currency filter, a line with neither is taken as USD.
    const lineCurrency = cleanText(line.currencyName) || cleanText(currencyOfEntry);
    if (currency !== '' && normalizeCurrencyCode(lineCurrency) !== currency) return;
    addToAccountTotals(findAccount(line), debit, credit);
  };

  // Sums go in unchecked, for they are already limited to posted entries and the period. Whole
  // entries are still filtered here by both.
  for (const answer of [journalAnswer, openingAnswer]) {
    for (const sum of answer?.sums ?? []) addLine(sum);
    for (const entry of filterPostedEntries(answer?.entries ?? [])) {
      if (!isDateWithinRange(entry.entryDate, filter.fromDate, filter.toDate)) continue;
      for (const line of entry.rows ?? []) addLine(line, entry.currencyName);
    }
  }
  // Rounding comes before the test, so that crumbs alone don't keep a row. An account with 500 on
  // both sides stays although its balance is nothing. Accounts without a card follow the sorted
  // ones, in the order in which their lines came up.
  return {
    rows: rows
      .map(dropCrumbs)
      .filter((row) => [row.debit, row.credit, row.balance].some((amount) => Math.abs(amount) > EPSILON)),
    loading: answers.some((answer) => answer?.loading === true),
  };
}

/**
 * Thousands of binary fractions add up to crumbs that a balance of nothing would show. The balance is that of the two sides as
 * they are then, in every report.
 */
export function dropCrumbs(row: AccountBalanceRow): AccountBalanceRow {
  // For example, 0.1 + 0.2 in debit against 0.3 in credit leaves a tiny rest in the running
  // balance; from the rounded sides it is 0.
  const [debit, credit] = [round(row.debit), round(row.credit)];
  return { ...row, debit, credit, balance: round(debit - credit) };
}

export function addToAccountTotals(row: AccountBalanceRow | null, debit: number, credit: number): void {
  // A line that belongs to no listed account is passed over.
  if (!row) return;
  row.debit += debit;
  row.credit += credit;
  row.balance += debit - credit;
}

export function findAccountByMatchKeys(account: object, byKey: AccountsByKey): AccountBalanceRow | null {
  // The order of the account's keys decides: the first one that the map knows wins, even if a
  // later one would lead to another row.
  const key = accountMatchKeys(account).find((candidate) => byKey.has(candidate));
  return key === undefined ? null : (byKey.get(key) ?? null);
}

/** The row of a line. An account without a card gets one of its own, if its number or name tells where it belongs. */
export function resolveLedgerAccount(
  line: LedgerEntryLine,
  byKey: AccountsByKey,
  rows: AccountBalanceRow[],
  filter: TrialBalanceFilter,
): AccountBalanceRow | null {
  const known = findAccountByMatchKeys({ accountId: line.accountId, accountName: line.account }, byKey);
  // Under an account filter the map holds just the chosen accounts, so a miss may well mean a card
  // outside the choice. No row may be made up for it then.
  if (known || hasAccountFilter(filter)) return known;
  const label = parseAccountLabel(line.account);
  const finalAccountName = label && classifyUnlinkedAccountLabel(label);
  if (!label || !finalAccountName) return null;
  const row = newAccountBalanceRow({
    id: `unlinked-${normalizeKey(line.account)}`,
    accountNumber: label.accountNumber,
    accountName: label.accountName,
    finalAccountName,
  });
  // Both steps are needed: the array is what the trial balance returns, and the keys let the next
  // line with this account find the row instead of adding a second one.
  rows.push(row);
  for (const key of accountMatchKeys(row)) byKey.set(key, row);
  return row;
}

export function classifyUnlinkedAccountLabel(label: ParsedAccountLabel): FinalAccountName | '' {
  const name = normalizeArabicKey(label.accountName);
  const byNumber = finalAccountByNumber(label.accountNumber);
  // The number outranks the name: "52" is profit and loss even if the name speaks of sales.
  if (byNumber) return byNumber;
  if (holdsAny(name, ['مصاريف', 'مصروف', 'ايراد'])) return FINAL_ACCOUNT_NAMES.profitLoss;
  // An empty answer makes resolveLedgerAccount leave the line out, rather than put it into the
  // balance sheet by default.
  return holdsAny(name, ['مشتريات', 'مبيعات', 'بضاعه']) ? FINAL_ACCOUNT_NAMES.trading : '';
}
