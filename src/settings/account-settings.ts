/** Settings that name accounts: the cash accounts of invoices and vouchers, and the accounts pinned to the workspace. */
import type { AccountSetting, AccountSettingForm } from '../contract/master-data.ts';
import { withCompanyClient } from '../data/clients.ts';
import { saveSqlServerDocument } from '../data/saving/save-path.ts';
import { requireActiveDatabaseName } from '../data/session.ts';
import { listed } from '../schema/engine/json-rows.ts';
import { accountShortcutKey } from '../shared/accounts/accounts.ts';
import { idOrNull } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';
import { CASH_ACCOUNT_SETTING_KEY, getCompanySetting, saveCompanySetting } from './company-settings.ts';

export const voucherCashAccountSettingKeys = {
  payment: 'payment_voucher_cash_account',
  receipt: 'receipt_voucher_cash_account',
} as const;

export const WORKSPACE_ACCOUNT_SHORTCUTS_SETTING_KEY = 'workspace_account_shortcuts_v1';

export const normalizeAccountSettingPayload = (payload: AccountSettingForm | null): AccountSetting => ({
  accountId: idOrNull(payload?.accountId ?? payload?.id),
  accountNumber: cleanText(payload?.accountNumber ?? payload?.code),
  accountName: cleanText(payload?.accountName ?? payload?.label),
  currencyName: cleanText(payload?.currencyName),
});

export const getCashAccountSetting = async (): Promise<AccountSetting> =>
  normalizeAccountSettingPayload(await getCompanySetting(CASH_ACCOUNT_SETTING_KEY));

export function getVoucherCashAccountSettingKey(voucherType: unknown): string {
  const type = cleanText(voucherType);
  if (type !== 'payment' && type !== 'receipt') throw new Error('Unknown voucher cash account type');
  return voucherCashAccountSettingKeys[type];
}

/** In the currency that its card has by now. */
export async function getVoucherCashAccountSetting(voucherType: unknown): Promise<AccountSetting> {
  const stored = await getCompanySetting(getVoucherCashAccountSettingKey(voucherType));
  const account = normalizeAccountSettingPayload(stored);
  const [card] = await readCards(requireActiveDatabaseName(), [account]);
  return { ...account, currencyName: card?.currencyName ?? account.currencyName };
}

/** On the road of documents, so that every desktop hears of it. */
export async function saveSqlServerCompanyAccountSetting(
  settingKey: string,
  payload: AccountSettingForm,
): Promise<{ account: AccountSetting; queued: false; offline: false }> {
  const account = normalizeAccountSettingPayload(payload);
  if (!account.accountNumber && !account.accountName) throw new Error('اختر حساب النقدية');
  const { queued, offline } = await saveSqlServerDocument('company-setting', {
    settingKey,
    settingValue: account,
  });
  return { account, queued, offline };
}

/** The name of another company means that the user has switched since the window asked. */
export function assertWorkspaceAccountShortcutDatabase(requestedDatabaseName: unknown): string {
  const databaseName = requireActiveDatabaseName();
  const requested = cleanText(requestedDatabaseName);
  if (requested && requested.toLowerCase() !== databaseName.toLowerCase()) {
    throw new Error('Active database changed before saving account shortcuts');
  }
  return databaseName;
}

/** Each account once, where it stood first. */
export function normalizeWorkspaceAccountShortcutAccounts(accounts: unknown): AccountSetting[] {
  const byKey = new Map<string, AccountSetting>();
  for (const entry of Array.isArray(accounts) ? (accounts as AccountSettingForm[]) : []) {
    const account = normalizeAccountSettingPayload(entry);
    const key = accountShortcutKey(account);
    if (key && !byKey.has(key)) byKey.set(key, account);
  }
  return [...byKey.values()];
}

/** As their cards name them now. Accounts that have no card any more are left out. */
async function readCards(database: string, accounts: readonly AccountSetting[]): Promise<AccountSetting[]> {
  const { rows } = await withCompanyClient(database, (client) =>
    client.query(
      `SELECT id, account_number AS accountNumber, account_name AS accountName, currency_name AS currencyName
FROM account_cards WHERE id IN ${listed('$1', 'INT')}
  OR account_number IN ${listed('$2', 'NVARCHAR(255)')} OR account_name IN ${listed('$3', 'NVARCHAR(255)')}`,
      (['accountId', 'accountNumber', 'accountName'] as const).map((name) =>
        JSON.stringify(accounts.map((account) => account[name])),
      ),
    ),
  );
  const cards = rows.map(normalizeAccountSettingPayload);
  const cardOf = new Map(
    cards.flatMap((card) =>
      [
        { accountId: card.accountId },
        { accountNumber: card.accountNumber },
        { accountName: card.accountName },
      ].map((known) => [accountShortcutKey(known), card] as const),
    ),
  );
  return accounts.flatMap((account) => cardOf.get(accountShortcutKey(account)) ?? []);
}

export interface WorkspaceAccountShortcuts {
  database: string;
  accounts: AccountSetting[];
}

export async function getWorkspaceAccountShortcuts(
  requestedDatabaseName: unknown,
): Promise<WorkspaceAccountShortcuts> {
  const database = assertWorkspaceAccountShortcutDatabase(requestedDatabaseName);
  const setting = await getCompanySetting(WORKSPACE_ACCOUNT_SHORTCUTS_SETTING_KEY);
  const pinned = normalizeWorkspaceAccountShortcutAccounts(setting?.accounts);
  const accounts = pinned.length ? await readCards(database, pinned) : [];
  return { database, accounts: normalizeWorkspaceAccountShortcutAccounts(accounts) };
}

export async function saveWorkspaceAccountShortcuts(
  requestedDatabaseName: unknown,
  accounts: unknown,
): Promise<WorkspaceAccountShortcuts> {
  const database = assertWorkspaceAccountShortcutDatabase(requestedDatabaseName);
  await saveCompanySetting(WORKSPACE_ACCOUNT_SHORTCUTS_SETTING_KEY, {
    version: 1,
    accounts: normalizeWorkspaceAccountShortcutAccounts(accounts),
  });
  return getWorkspaceAccountShortcuts(database);
}
