/** The small settings of the open company: a name and a JSON object each. Every read is fresh, other desktops write too. */
import { inTransaction, withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import { carryTableVersions, holdTableVersions } from '../data/proven-parts.ts';
import type { DocumentServices } from '../data/saving/document-services.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { requireActiveDatabaseName } from '../data/session.ts';
import { DOCUMENTS } from '../shared/documents/posting-rules.ts';
import { cleanText, parseStoredJsonObject } from '../shared/values.ts';

export type SettingValue = Record<string, unknown>;

/** Entries of cash invoices look it up. No other setting changes what the books say. */
export const CASH_ACCOUNT_SETTING_KEY = 'cash_account';

function requireSettingKey(settingKey: unknown): string {
  const key = cleanText(settingKey);
  if (!key) throw new Error('Missing setting key');
  return key;
}

/** Null where the company has no such setting, or holds something else than an object under its name. */
export async function getCompanySetting(settingKey: string): Promise<SettingValue | null> {
  const databaseName = requireActiveDatabaseName();
  const key = requireSettingKey(settingKey);
  return withCompanyClient(databaseName, (client) => readCompanySetting(client, key));
}

/** Answers the value as it was stored. */
export async function saveCompanySetting(
  settingKey: string,
  settingValue: object | null = null,
): Promise<SettingValue> {
  const databaseName = requireActiveDatabaseName();
  const key = requireSettingKey(settingKey);
  return withCompanyTransaction(databaseName, (client) => writeCompanySetting(client, key, settingValue));
}

/** For settings that are read and written together with others. */
export async function readCompanySetting(client: SqlServerClient, key: string): Promise<SettingValue | null> {
  const { rows } = await client.query('SELECT setting_value FROM app_settings WHERE setting_key = $1', [key]);
  return parseStoredJsonObject(rows[0]?.setting_value, null);
}

export const writeCompanySetting = (
  client: SqlServerClient,
  key: string,
  value: object | null,
): Promise<SettingValue> =>
  inTransaction(client, async () => {
    await holdTableVersions(client);
    const written = await write(client, key, value);
    if (key !== CASH_ACCOUNT_SETTING_KEY || !(await isCashAccountUsed(client)))
      await carryTableVersions(client);
    return written;
  });

/** By cash invoices of older files. Since then each keeps the account that was chosen in it. */
async function isCashAccountUsed(client: SqlServerClient): Promise<boolean> {
  const { rows } = await client.query(
    DOCUMENTS.map(
      ({ tableName }) => `SELECT TOP (1) 1 AS found FROM dbo.${tableName}
WHERE payment_type <> N'آجل' AND NOT EXISTS (
  SELECT 1 FROM dbo.account_cards
  WHERE id = TRY_CAST(CASE WHEN ISJSON(pattern_snapshot) = 1 THEN JSON_VALUE(pattern_snapshot, '$.accountIds.cash') END AS BIGINT)
)`,
    ).join('\nUNION ALL '),
  );
  return rows.length > 0;
}

async function write(client: SqlServerClient, key: string, value: object | null): Promise<SettingValue> {
  const { rows } = await client.query(
    `INSERT INTO app_settings (setting_key, setting_value, updated_at) VALUES ($1, $2, SYSUTCDATETIME())
     ON CONFLICT (setting_key) DO UPDATE SET setting_value = EXCLUDED.setting_value, updated_at = SYSUTCDATETIME()
     RETURNING setting_value`,
    [key, JSON.stringify(value ?? {})],
  );
  return parseStoredJsonObject(rows[0]?.setting_value);
}

export const companySettingServices = {
  'company-setting': {
    async save({ settingKey, settingValue }) {
      const key = cleanText(settingKey);
      return { id: key, settingKey: key, settingValue: await saveCompanySetting(key, settingValue) };
    },
  },
} satisfies Partial<DocumentServices>;
