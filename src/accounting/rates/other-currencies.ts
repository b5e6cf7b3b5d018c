/**
 * In which currency accounts count in the entry of an invoice. A pound box that has paid for a dollar invoice has no dollars:
 * cash and banks count in the currency of their card, and so does who is named beside the invoice's own party, such as a carrier.
 */
import type { SqlRow } from '../../data/server/client.ts';
import { isMoneyAccount } from '../../shared/accounts/accounts.ts';
import { isSameCurrency } from '../../shared/currencies/currency-rates.ts';
import type { AccountDirectory, LedgerAccount } from '../../shared/documents/posting-rules.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';
import type { AutomaticPosting } from '../postings/build-posting.ts';
import { readOtherRates } from './currency-locks.ts';

/** The first two lines are the goods, and the party or the money. */
const OWN_LINES = 2;

const countsByItself = ({ accountNumber }: LedgerAccount, lineNo: number): boolean =>
  isMoneyAccount(accountNumber) || (lineNo > OWN_LINES && /^[12]/.test(accountNumber));

/** Third currencies, for which a rate is needed. */
export function findOtherCurrencies(
  { rows, currencyName, baseCurrencyName }: AutomaticPosting,
  accounts: AccountDirectory,
): string[] {
  const names = rows.flatMap(({ accountId, lineNo }) => {
    const account = accounts.byId.get(String(accountId));
    const own = account && countsByItself(account, lineNo) ? cleanText(account.currencyName) : '';
    return own && !isSameCurrency(own, currencyName) && !isSameCurrency(own, baseCurrencyName) ? [own] : [];
  });
  return [...new Set(names)].sort();
}

/** Lines of such accounts in another currency than their own. $2 is the last day. */
export const IN_INVOICES = `SELECT p.source_type, p.source_id, p.currency_name, a.currency_name AS own_currency, k.other_rates,
  l.account_id, l.foreign_debit, l.foreign_credit, l.base_debit, l.base_credit,
  CASE WHEN p.posting_date < $1 THEN 1 ELSE 0 END AS is_before
FROM dbo.account_cards AS a
  INNER JOIN dbo.accounting_auto_posting_lines AS l ON l.account_id = a.id
  INNER JOIN dbo.accounting_auto_postings AS p ON p.id = l.posting_id
  LEFT JOIN dbo.accounting_document_currency_locks AS k ON k.document_type = p.source_type AND k.document_id = p.source_id
WHERE p.posting_date <= $2 AND a.currency_name <> p.currency_name AND a.currency_name <> N''
  AND p.source_type <> N'realized_fx_settlement'
  AND (a.account_number LIKE N'13%' OR l.line_no > ${OWN_LINES} AND a.account_number LIKE N'[12]%');`;

/** Out of the invoice's currency, and into the account's own. Nothing where no rate was known. */
export function countInOwnCurrency(row: SqlRow, baseCurrencyName: string) {
  const own = cleanText(row.own_currency);
  const rate = isSameCurrency(own, baseCurrencyName) ? 1 : storedNumber(readOtherRates(row)[own]);
  if (!(rate > 0)) return [];
  const amount = (column: string) => storedNumber(row[column]);
  const base = amount('base_debit') - amount('base_credit');
  return [
    {
      currencyName: cleanText(row.currency_name),
      debit: -amount('foreign_debit'),
      credit: -amount('foreign_credit'),
      base: -base,
    },
    {
      currencyName: own,
      debit: round(amount('base_debit') / rate),
      credit: round(amount('base_credit') / rate),
      base,
    },
  ];
}
