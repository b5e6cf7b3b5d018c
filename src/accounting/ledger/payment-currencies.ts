/**
 * In which currencies the payments of customers and suppliers count. Their lines are stored in the currency of the party's
 * account; a payment holds the one in which its voucher was typed, and as far as it has paid a debt, that of the debt.
 */
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { FIRST_DAY } from '../../inventory/stock-documents.ts';
import { LAST_DAY } from '../../inventory/valuation.ts';
import { rateToBaseFromStored } from '../../shared/currencies/currency-rates.ts';
import type { LedgerAccount } from '../../shared/documents/posting-rules.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText } from '../../shared/values.ts';
import { loadAccounts } from '../postings/account-directory.ts';
import { isPartyAccount, readTypedCurrency } from '../settlements/allocate-payments.ts';

/** Receipts and payments that were typed in another currency than that of an account, which is the one they are stored in. */
export const TYPED = `SELECT e.id, e.voucher_type, e.posting_status, l.account_id, l.debit, l.credit,
  l.currency_name AS line_currency, l.equivalent_rate, l.exchange_rate, e.currency_name AS entry_currency,
  e.equivalent_rate AS entry_equivalent_rate, e.exchange_rate AS entry_exchange_rate,
  CASE WHEN e.entry_date < $1 THEN 1 ELSE 0 END AS is_before
FROM dbo.journal_entries AS e INNER JOIN dbo.journal_entry_lines AS l ON l.entry_id = e.id
WHERE e.voucher_type IN (N'receipt', N'payment') AND e.entry_date <= $2
  AND l.currency_name <> e.currency_name AND l.currency_name <> N'';`;

/** Whoever an invoice names is a party, whatever the card says. */
export const TRADED = `SELECT DISTINCT party_account_id FROM dbo.accounting_invoice_balances
WHERE currency_name <> $3 AND party_account_id IS NOT NULL;`;

export function partyTest(traded: readonly SqlRow[]): (account: LedgerAccount) => boolean {
  const partners = new Set(traded.map((row) => String(row.party_account_id)));
  return (account) =>
    partners.has(String(account.id)) ||
    isPartyAccount('receivable', account) ||
    isPartyAccount('payable', account);
}

/** What a line no longer holds in the currency it is stored in, and what it holds in the typed one. */
export function countAsTyped(row: SqlRow, baseCurrencyName: string) {
  const { currencyName, toTyped } = readTypedCurrency(
    {
      entryCurrency: cleanText(row.entry_currency),
      entryEquivalentRate: row.entry_equivalent_rate,
      entryExchangeRate: row.entry_exchange_rate,
      lineCurrency: cleanText(row.line_currency),
      equivalentRate: row.equivalent_rate,
      exchangeRate: row.exchange_rate,
    },
    baseCurrencyName,
  );
  const [debit, credit] = [storedNumber(row.debit), storedNumber(row.credit)];
  const base = (debit - credit) * rateToBaseFromStored(row.equivalent_rate, row.exchange_rate);
  return [
    { currencyName: cleanText(row.line_currency), debit: -debit, credit: -credit, base: -base },
    { currencyName, debit: toTyped(debit), credit: toTyped(credit), base },
  ];
}

/** Debts that were paid in another currency: the payment counts in that of the debt. */
const PAID_ELSEWHERE = `SELECT s.party_account_id, s.direction, s.payment_source_type, s.payment_source_id, c.currency_name,
  SUM(c.amount) AS amount
FROM dbo.accounting_invoice_settlements AS s CROSS APPLY (VALUES
  (s.payment_currency_name, -s.payment_foreign_amount), (s.invoice_currency_name, s.invoice_foreign_amount)
) AS c (currency_name, amount)
WHERE s.payment_currency_name <> s.invoice_currency_name AND s.allocation_date BETWEEN $1 AND $2
GROUP BY s.party_account_id, s.direction, s.payment_source_type, s.payment_source_id, c.currency_name;`;

/** To be added to what the lines of a payment come to in a currency. Below zero where it counts in another one. */
export interface PaymentShift {
  account: LedgerAccount;
  /** "receipt_voucher:12" */
  document: string;
  currencyName: string;
  debit: number;
  credit: number;
}

/** Of posted payments. An end of the period that is missing is open. */
export async function readPaymentShifts(
  client: Pick<SqlServerClient, 'query'>,
  { fromDate, toDate }: { fromDate?: unknown; toDate?: unknown },
  baseCurrencyName: string,
): Promise<PaymentShift[]> {
  const { recordsets } = await client.query(TYPED + PAID_ELSEWHERE + TRADED, [
    cleanText(fromDate) || FIRST_DAY,
    cleanText(toDate) || LAST_DAY,
    baseCurrencyName,
  ]);
  const [typed = [], paid = [], traded = []] = recordsets;
  if (typed.length === 0 && paid.length === 0) return [];
  const accounts = await loadAccounts(client);
  const isParty = partyTest(traded);
  const shiftsOf = (
    accountId: unknown,
    document: string,
    amounts: readonly Pick<PaymentShift, 'currencyName' | 'debit' | 'credit'>[],
  ): PaymentShift[] => {
    const account = accounts.byId.get(String(accountId));
    if (!account || !isParty(account)) return [];
    return amounts.map(({ currencyName, debit, credit }) => ({
      ...{ account, document, currencyName, debit, credit },
    }));
  };
  return [
    ...typed
      .filter((row) => !row.is_before && (cleanText(row.posting_status) || 'posted') === 'posted')
      .flatMap((row) =>
        shiftsOf(
          row.account_id,
          `${String(row.voucher_type)}_voucher:${String(row.id)}`,
          countAsTyped(row, baseCurrencyName),
        ),
      ),
    ...paid.flatMap((row) => {
      const [side, other] = row.direction === 'payable' ? ['debit', 'credit'] : ['credit', 'debit'];
      const amount = { [side!]: storedNumber(row.amount), [other!]: 0 } as Record<'debit' | 'credit', number>;
      const document = `${String(row.payment_source_type)}:${String(row.payment_source_id)}`;
      return shiftsOf(row.party_account_id, document, [
        { currencyName: cleanText(row.currency_name), ...amount },
      ]);
    }),
  ];
}
