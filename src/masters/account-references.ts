/** Where an account's name stands beside its card: in documents, below it in the chart, and in settings. */
import type { AccountCard } from '../contract/records.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { accountingAutoPostingLines, accountingAutoPostings } from '../schema/accounting.ts';
import { accountCards } from '../schema/accounts.ts';
import { namesParty } from '../schema/card-references.ts';
import { accountLabel } from '../shared/accounts/accounts.ts';
import { voucherCashAccountSettingKeys } from '../settings/account-settings.ts';
import type { PatternAccountSlot } from '../shared/documents/document-patterns.ts';
import { DOCUMENTS } from '../shared/documents/posting-rules.ts';
import { ACCOUNT_DELETE_REFERENCE_ERROR } from '../shared/documents/stored-references.ts';
import { storedNumber } from '../shared/numbers.ts';
import { cleanText, parseStoredJsonObject } from '../shared/values.ts';
import { assertNoPatternProposes } from './pattern-defaults.ts';
import { findReference, referencesTo, renameReferences, type CardReference } from './references.ts';

const accountReferences = referencesTo(accountCards);
const partyNames = accountReferences.filter(namesParty);
const accountLabels = accountReferences.filter((reference) => !namesParty(reference));

type AccountName = Pick<AccountCard, 'id' | 'accountNumber' | 'accountName'>;

/** `previousNames`: under which rows without an id may know the account. No other account may bear one of them. */
export async function updateAccountReferencesForRename(
  client: SqlServerClient,
  before: AccountName,
  account: AccountName,
  previousNames: readonly string[],
): Promise<void> {
  const { id, accountName } = account;
  if (!id || !accountName) return;
  const rename = { id, knownAs: previousNames };
  await renameReferences(client, partyNames, { ...rename, from: before.accountName, to: accountName });
  await renameReferences(client, accountLabels, {
    id,
    knownAs: [...previousNames, accountLabel(before)],
    from: accountLabel(before),
    to: accountLabel(account),
  });
  await client.query(
    'UPDATE account_cards SET parent_account_name = $1 WHERE parent_account_name = ANY($2::text[])',
    [accountName, previousNames],
  );
  await renameInSettings(client, account, previousNames);
}

interface StoredSetting {
  setting_key: string;
  setting_value: string;
}

async function readSettings(client: SqlServerClient): Promise<StoredSetting[]> {
  return (await client.query<StoredSetting>('SELECT setting_key, setting_value FROM app_settings')).rows;
}

const settingAccountId = (setting: Record<string, unknown>): number =>
  storedNumber(setting.accountId ?? setting.id);

async function renameInSettings(
  client: SqlServerClient,
  { id, accountNumber, accountName }: AccountName,
  previousNames: readonly string[],
): Promise<void> {
  for (const { setting_key, setting_value } of await readSettings(client)) {
    const setting = parseStoredJsonObject(setting_value);
    const settingId = settingAccountId(setting);
    const meansAccount = settingId
      ? settingId === id
      : previousNames.includes(cleanText(setting.accountName));
    if (!meansAccount) continue;
    // Another desktop may have chosen another account meanwhile: its choice stays.
    await client.query(
      `UPDATE app_settings SET setting_value = $3, updated_at = SYSUTCDATETIME()
       WHERE setting_key = $1 AND setting_value = $2`,
      [
        setting_key,
        setting_value,
        JSON.stringify({ ...setting, accountId: id, accountNumber: accountNumber.trim(), accountName }),
      ],
    );
  }
}

/** Looks at the setting's own account alone, not at those inside of lists. */
export function settingReferencesAccount(
  settingValue: unknown,
  accountId: unknown,
  accountNames: readonly unknown[],
): boolean {
  const setting = parseStoredJsonObject(settingValue);
  const id = storedNumber(accountId);
  const name = cleanText(setting.accountName);
  return (
    (id !== 0 && settingAccountId(setting) === id) ||
    (name !== '' && accountNames.map(cleanText).includes(name))
  );
}

/** An invoice keeps the accounts of its pattern and its cash account in a text: its entry names them by their ids. */
const entriesOfInvoices: CardReference = {
  ...{ table: accountingAutoPostingLines.name, id: 'account_id', text: null },
  ...{ documents: accountingAutoPostings.name, holdsBack: true },
};

/** Entries can be deleted, and are made again: until then the texts of their invoices are all that is known. */
async function isNamedByUnpostedInvoice(client: SqlServerClient, account: AccountName): Promise<boolean> {
  const slots = (slot: PatternAccountSlot) =>
    [String(account.id), accountLabel(account)].map((text) => `"${slot}":${JSON.stringify(text)}`);
  for (const { tableName, sourceType } of DOCUMENTS) {
    const { rows } = await client.query(
      `SELECT TOP (1) 1 AS found FROM ${tableName} AS d
       WHERE NOT EXISTS (SELECT 1 FROM ${accountingAutoPostings.name} AS p WHERE p.source_type = $1 AND p.source_id = d.id)
         AND (CHARINDEX($2, d.pattern_snapshot) > 0 OR CHARINDEX($3, d.pattern_snapshot) > 0
           OR ((CHARINDEX($4, d.pattern_snapshot) > 0 OR CHARINDEX($5, d.pattern_snapshot) > 0)
             AND (COALESCE(d.payment_type, N'') IN (N'', N'cash') OR d.payment_type LIKE N'%نقد%')))`,
      [sourceType, ...slots('main'), ...slots('cash')],
    );
    if (rows.length) return true;
  }
  return false;
}

/** What a voucher proposes next: the account that was chosen last, whether or not the voucher was saved. */
const REMEMBERED_CHOICES: readonly string[] = Object.values(voucherCashAccountSettingKeys);

export async function assertAccountCanBeDeleted(
  client: SqlServerClient,
  account: AccountName,
): Promise<void> {
  const { id } = account;
  const name = cleanText(account.accountName);
  const names = [name, accountLabel(account)];
  const settings = (await readSettings(client)).filter((setting) =>
    settingReferencesAccount(setting.setting_value, id, names),
  );
  const isUsed =
    settings.some(({ setting_key }) => !REMEMBERED_CHOICES.includes(setting_key)) ||
    (await findReference(client, partyNames, { id, texts: [name] })) ||
    (await findReference(client, [...accountLabels, entriesOfInvoices], { id, texts: names })) ||
    (await isNamedByUnpostedInvoice(client, account)) ||
    (await hasChildren(client, name));
  if (isUsed) throw new Error(ACCOUNT_DELETE_REFERENCE_ERROR);
  await assertNoPatternProposes(
    client,
    'الحساب',
    id,
    ({ accountIds }) => Object.values(accountIds),
    accountLabel(account),
  );
  await client.query('DELETE FROM app_settings WHERE setting_key = ANY($1::text[])', [
    settings.map(({ setting_key }) => setting_key),
  ]);
}

async function hasChildren(client: SqlServerClient, accountName: string): Promise<boolean> {
  if (!accountName) return false;
  const { rows } = await client.query('SELECT TOP (1) id FROM account_cards WHERE parent_account_name = $1', [
    accountName,
  ]);
  return rows.length > 0;
}
