/** The account cards as postings look them up, and the company's cash account. */
import type { SqlServerClient } from '../data/server/client.ts';
import { CASH_ACCOUNT_SETTING_KEY } from '../settings/account-settings.ts';
import {
  createAccountDirectory,
  resolveCashAccount,
  type AccountDirectory,
  type LedgerAccount,
} from '../shared/documents/posting-rules.ts';
import { cleanText } from '../shared/values.ts';

type ReadingClient = Pick<SqlServerClient, 'query'>;

export async function loadAccounts(client: ReadingClient): Promise<AccountDirectory> {
  const { rows } = await client.query(
    'SELECT id, account_number, account_name, party_type, final_account_name FROM dbo.account_cards',
  );
  return createAccountDirectory(
    rows.map((row) => ({
      id: row.id as string,
      accountId: row.id as string,
      accountNumber: cleanText(row.account_number),
      accountName: cleanText(row.account_name),
      partyType: cleanText(row.party_type),
      finalAccountName: cleanText(row.final_account_name),
    })),
  );
}

export async function loadCashAccount(
  client: ReadingClient,
  accounts: AccountDirectory,
): Promise<LedgerAccount> {
  const { rows } = await client.query('SELECT setting_value FROM dbo.app_settings WHERE setting_key = $1', [
    CASH_ACCOUNT_SETTING_KEY,
  ]);
  return resolveCashAccount(accounts, rows[0]?.setting_value);
}
