/**
 * What accounts hold in foreign currencies. For customers and suppliers that isn't what their lines are stored in: a payment
 * holds the currency in which its voucher was typed, and as far as it has paid a debt, the currency of that.
 */
import type { SqlServerClient } from '../../data/server/client.ts';
import { isSameCurrency } from '../../shared/currencies/currency-rates.ts';
import type { AccountDirectory, LedgerAccount } from '../../shared/documents/posting-rules.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText } from '../../shared/values.ts';
import type { AccountMovement, Period } from './account-movements.ts';
import { countAsTyped, partyTest, TRADED, TYPED } from './payment-currencies.ts';

export interface ForeignHolding {
  accountNumber: string;
  accountName: string;
  currencyName: string;
  /** Whether it came before the period. */
  isBefore: boolean;
  /** Positive is a debit balance. */
  foreignBalance: number;
  /** At the rates of its own movements. */
  historicalBase: number;
  /** Money and debts are worth what the currency is worth; a loan or a fixed asset stays at its price. */
  isRevalued: boolean;
}

/** A settlement takes back what the payment held, and cancels as much of the debt at the debt's own rate. */
const SETTLED = `SELECT s.party_account_id, s.direction, c.currency_name, CASE WHEN s.allocation_date < $1 THEN 1 ELSE 0 END AS is_before,
  SUM(c.foreign_amount) AS foreign_amount, SUM(c.base_amount) AS base_amount
FROM dbo.accounting_invoice_settlements AS s CROSS APPLY (VALUES
  (s.payment_currency_name, s.payment_foreign_amount, s.payment_base_amount),
  (s.invoice_currency_name, -s.invoice_foreign_amount, -s.invoice_base_amount)
) AS c (currency_name, foreign_amount, base_amount)
WHERE s.allocation_date <= $2 AND c.currency_name <> $3
GROUP BY s.party_account_id, s.direction, c.currency_name, CASE WHEN s.allocation_date < $1 THEN 1 ELSE 0 END;`;

const CASH_AND_BANKS = /^13[12]/;

export async function readForeignHoldings(
  client: Pick<SqlServerClient, 'query'>,
  { fromDate, toDate }: Period,
  baseCurrencyName: string,
  accounts: AccountDirectory,
  movements: readonly AccountMovement[],
): Promise<ForeignHolding[]> {
  const { recordsets } = await client.query(TYPED + SETTLED + TRADED, [fromDate, toDate, baseCurrencyName]);
  const [typed = [], settled = [], traded = []] = recordsets;
  const isParty = partyTest(traded);
  const holdings = movements.map(({ debit, credit, ...movement }): ForeignHolding => {
    const card = accounts.byNumber.get(movement.accountNumber);
    const isRevalued = CASH_AND_BANKS.test(movement.accountNumber) || (card !== undefined && isParty(card));
    return { ...movement, historicalBase: debit - credit, isRevalued };
  });
  const add = (
    account: LedgerAccount | undefined,
    holding: Omit<ForeignHolding, 'accountNumber' | 'accountName' | 'isRevalued'>,
  ) => {
    if (!account || !isParty(account)) return;
    const { accountNumber, accountName } = account;
    holdings.push({ accountNumber, accountName, ...holding, isRevalued: true });
  };
  for (const row of typed) {
    const account = accounts.byId.get(String(row.account_id));
    const isBefore = Boolean(row.is_before);
    for (const { currencyName, debit, credit, base } of countAsTyped(row, baseCurrencyName))
      add(account, { isBefore, currencyName, foreignBalance: debit - credit, historicalBase: base });
  }
  for (const row of settled) {
    const side = row.direction === 'payable' ? -1 : 1;
    add(accounts.byId.get(String(row.party_account_id)), {
      isBefore: Boolean(row.is_before),
      currencyName: cleanText(row.currency_name),
      foreignBalance: side * storedNumber(row.foreign_amount),
      historicalBase: side * storedNumber(row.base_amount),
    });
  }
  return holdings.filter(
    ({ currencyName }) => currencyName !== '' && !isSameCurrency(currencyName, baseCurrencyName),
  );
}
