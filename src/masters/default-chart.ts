/** The accounts that every company file has. Postings and reports find several of them by their numbers. */
import { inTransaction } from '../data/clients.ts';
import { markCompanySchemaReady } from '../data/prepared.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { inferAccountCardRelations } from '../shared/accounts/account-relations.ts';
import { isBelowParties, resolvePartyType } from '../shared/accounts/accounts.ts';
import { KEPT_ACCOUNT_NUMBERS } from '../shared/accounts/kept-numbers.ts';
import { FINAL_ACCOUNT_NAMES } from '../shared/accounts/trial-balance.ts';
import { cardKey } from '../shared/meant-cards.ts';
import { cleanText, splitList } from '../shared/values.ts';
import { moveAccountsBelow, readPlaces, type PlacedAccount } from './account-places.ts';

const { balanceSheet: BALANCE_SHEET, profitLoss: PROFIT_AND_LOSS, trading: TRADING } = FINAL_ACCOUNT_NAMES;

type ChartRow = readonly [number: string, name: string, parentName: string, finalAccountName: string];

// prettier-ignore
const chart: readonly ChartRow[] = [
  ['00', 'الميزانية', '', BALANCE_SHEET],
  ['01', 'الأرباح والخسائر', 'الميزانية', PROFIT_AND_LOSS],
  ['02', 'المتاجرة', 'الميزانية', TRADING],
  ['1', 'الاصول', '', BALANCE_SHEET],
  ['11', 'الاصول الثابتة', 'الاصول', BALANCE_SHEET],
  ['12', 'الاصول المتداولة', 'الاصول', BALANCE_SHEET],
  ['121', 'الزبائن', 'الاصول المتداولة', BALANCE_SHEET],
  ['121001', 'الزبون رقم 1', 'الزبائن', BALANCE_SHEET],
  ['123', 'مسحوبات الشركاء', 'الاصول المتداولة', BALANCE_SHEET],
  ['12301', 'مسحوبات الشريك 1', 'مسحوبات الشركاء', BALANCE_SHEET],
  ['124', 'المخزون', 'الاصول المتداولة', BALANCE_SHEET],
  ['1241', 'مخزون بضاعة جاهزة آخر المدة', 'المخزون', BALANCE_SHEET],
  ['13', 'الأموال الجاهزة', 'الاصول', BALANCE_SHEET],
  ['131', 'الصندوق', 'الأموال الجاهزة', BALANCE_SHEET],
  ['132', 'البنك', 'الأموال الجاهزة', BALANCE_SHEET],
  ['2', 'المطاليب', '', BALANCE_SHEET],
  ['21', 'المطاليب الثابتة', 'المطاليب', BALANCE_SHEET],
  ['211', 'رأس المال', 'المطاليب الثابتة', BALANCE_SHEET],
  ['21101', 'رأسمال الشريك 1', 'رأس المال', BALANCE_SHEET],
  ['22', 'المطاليب المتداولة', 'المطاليب', BALANCE_SHEET],
  ['221', 'الموردون', 'المطاليب المتداولة', BALANCE_SHEET],
  ['221001', 'مورد رقم 1', 'الموردون', BALANCE_SHEET],
  ['3', 'صافي المشتريات', '', TRADING],
  ['31', 'المشتريات', 'صافي المشتريات', TRADING],
  ['32', 'مرتجع المشتريات', 'صافي المشتريات', TRADING],
  ['33', 'مصاريف نقل المشتريات', 'صافي المشتريات', TRADING],
  ['34', 'الحسم المكتسب', 'صافي المشتريات', TRADING],
  ['4', 'صافي المبيعات', '', TRADING],
  ['41', 'المبيعات', 'صافي المبيعات', TRADING],
  ['42', 'مرتجع المبيعات', 'صافي المبيعات', TRADING],
  ['43', 'الحسم الممنوح', 'صافي المبيعات', TRADING],
  ['5', 'المصاريف', '', PROFIT_AND_LOSS],
  ['501', 'رواتب واجور', 'المصاريف', PROFIT_AND_LOSS],
  ['509', 'خسائر فروقات العملة', 'المصاريف', PROFIT_AND_LOSS],
  ['6', 'الايرادات', '', PROFIT_AND_LOSS],
  ['601', 'ايرادات مختلفة', 'الايرادات', PROFIT_AND_LOSS],
  ['609', 'أرباح فروقات العملة', 'الايرادات', PROFIT_AND_LOSS],
  ['7', 'البضاعة', '', TRADING],
  ['71', 'بضاعة اول المدة', 'البضاعة', TRADING],
  ['72', 'بضاعة آخر المدة', 'البضاعة', TRADING],
];

const manufacturingChart: readonly ChartRow[] = [
  ['12401', 'مخزون المواد الأولية', 'المخزون', BALANCE_SHEET],
  ['12402', 'مخزون المواد الجاهزة', 'المخزون', BALANCE_SHEET],
];

export interface DefaultAccountCard {
  accountNumber: string;
  accountName: string;
  parentAccountName: string;
  finalAccountName: string;
}

export const DEFAULT_ACCOUNT_CARDS: readonly DefaultAccountCard[] = chart.map(
  ([accountNumber, accountName, parentAccountName, finalAccountName]) => ({
    accountNumber,
    accountName,
    parentAccountName,
    finalAccountName,
  }),
);

/** The accounts that the books go by, those above them, and the three final accounts. */
const isNeeded = ([number]: ChartRow): boolean =>
  number.startsWith('0') || KEPT_ACCOUNT_NUMBERS.some((kept) => kept.startsWith(number));

export const DEFAULT_ACCOUNTS_MARK = 'default accounts';

/**
 * Accounts hang together by names, which no rule of the database keeps apart: whoever adds or changes accounts has them
 * to himself until he commits.
 */
export async function lockAccountCards(client: SqlServerClient): Promise<void> {
  await client.query(
    "EXEC sp_getapplock @Resource=N'morvane-account-cards', @LockMode='Exclusive', @LockOwner='Transaction'",
  );
}

/**
 * A new company gets them all. Later those come back that the books need, not what somebody has deleted; and what is empty
 * in the others is filled.
 */
export async function ensureDefaultAccountCards(
  client: SqlServerClient,
  currencyName = 'USD',
  databaseName = '',
): Promise<void> {
  await completeChart(client, chart, currencyName, { returns: isNeeded });
  if (databaseName) markCompanySchemaReady(client, databaseName, DEFAULT_ACCOUNTS_MARK);
}

/** The stocks of raw materials and of finished products. */
export const ensureManufacturingAccounts = (client: SqlServerClient, currencyName = 'USD'): Promise<void> =>
  completeChart(client, manufacturingChart, currencyName, { fillsEmpty: false });

/** Postings may name accounts that have no card: these get one. Answers the ids of all cards by their numbers. */
export async function addMissingAccountCards(
  client: SqlServerClient,
  accounts: readonly { accountNumber: string; accountName: string }[],
  currencyName: string,
): Promise<Map<string, unknown>> {
  const numbers = new Set((await readPlaces(client)).map(({ accountNumber }) => accountNumber));
  const missing = new Map(
    accounts
      .filter(({ accountNumber }) => !numbers.has(accountNumber))
      .map(({ accountNumber, accountName }): [string, ChartRow] => [
        accountNumber,
        [accountNumber, accountName, '', ''],
      ]),
  );
  if (missing.size) await insertAccounts(client, [...missing.values()], currencyName);
  return new Map((await readPlaces(client)).map(({ accountNumber, id }) => [accountNumber, id]));
}

interface ChartGaps {
  fillsEmpty?: boolean;
  /** Of the missing accounts of a file that has others. */
  returns?: (row: ChartRow) => boolean;
}

async function completeChart(
  client: SqlServerClient,
  rows: readonly ChartRow[],
  currencyName: string,
  { fillsEmpty = true, returns = (): boolean => true }: ChartGaps = {},
): Promise<void> {
  const currency = cleanText(currencyName) || 'USD';
  const findGaps = async () => {
    const cards = await readCards(client, rows);
    const isNew = cards.size === 0;
    return {
      missing: rows.filter((row) => !cards.has(row[0]) && (isNew || returns(row))),
      incomplete: fillsEmpty ? rows.filter((row) => isIncomplete(row, cards.get(row[0]))) : [],
    };
  };
  const gaps = await findGaps();
  if (!gaps.missing.length && !gaps.incomplete.length) return;
  await inTransaction(client, async () => {
    await lockAccountCards(client);
    const { missing, incomplete } = await findGaps();
    if (missing.length) await insertAccounts(client, missing, currency);
    for (const row of incomplete) await fillEmptyCells(client, row, currency);
  });
}

interface StoredCells {
  account_number: string;
  account_name: string | null;
  parent_account_name: string | null;
  final_account_name: string | null;
  currency_name: string | null;
}

async function readCards(
  client: SqlServerClient,
  rows: readonly ChartRow[],
): Promise<Map<string, StoredCells>> {
  const stored = await client.query<StoredCells>(
    `SELECT account_number, account_name, parent_account_name, final_account_name, currency_name
     FROM account_cards WHERE account_number = ANY($1::text[])`,
    [rows.map(([number]) => number)],
  );
  return new Map(stored.rows.map((card) => [card.account_number, card]));
}

const isIncomplete = ([, , parentName]: ChartRow, card: StoredCells | undefined): boolean =>
  card !== undefined &&
  (!card.account_name ||
    !card.final_account_name ||
    !card.currency_name ||
    (parentName !== '' && !card.parent_account_name));

/** A server takes about 2,100 values in one statement. */
const MOST_ACCOUNTS = 400;

/** Each below the account whose number begins its own, whatever that is called by now. */
async function insertAccounts(
  client: SqlServerClient,
  rows: readonly ChartRow[],
  currency: string,
): Promise<void> {
  const accounts: Omit<PlacedAccount, 'id'>[] = await readPlaces(client);
  const names = new Set(accounts.flatMap((card) => [card.accountNumber, card.accountName].map(cardKey)));
  const added = rows.map(([accountNumber, name, parentName, finalAccountName]) => {
    // Accounts hang together by their names: no two may bear the same.
    const accountName = names.has(cardKey(name)) ? `${name} ${accountNumber}` : name;
    names.add(cardKey(accountName));
    const relations = inferAccountCardRelations(accountNumber, { parentAccountName: parentName }, accounts);
    const { parentAccountName } = relations;
    const account = {
      ...{ accountNumber, accountName, parentAccountName },
      finalAccountName: finalAccountName || relations.finalAccountName,
      partyType: isBelowParties(accountNumber) ? resolvePartyType({ accountNumber }) : '',
    };
    accounts.push(account);
    return account;
  });
  for (const some of splitList(added, MOST_ACCOUNTS)) {
    const places = some.map((_account, index) => {
      const first = 2 + index * 5;
      return `($${first}, $${first + 1}, $${first + 2}, $${first + 3}, $1, $${first + 4}, '')`;
    });
    await client.query(
      `INSERT INTO account_cards
         (account_number, account_name, parent_account_name, final_account_name, currency_name, party_type, notes)
       VALUES ${places.join(', ')}`,
      [currency, ...some.flatMap((account) => Object.values(account))],
    );
  }
  await moveAccountsBelow(
    client,
    added.map(({ accountNumber }) => accountNumber),
  );
}

async function fillEmptyCells(client: SqlServerClient, row: ChartRow, currency: string): Promise<void> {
  await client.query(
    `UPDATE account_cards SET
       account_name = COALESCE(NULLIF(account_name, ''), $2),
       parent_account_name = COALESCE(NULLIF(parent_account_name, ''), $3),
       final_account_name = COALESCE(NULLIF(final_account_name, ''), $4),
       currency_name = COALESCE(NULLIF(currency_name, ''), $5)
     WHERE account_number = $1`,
    [...row, currency],
  );
}
