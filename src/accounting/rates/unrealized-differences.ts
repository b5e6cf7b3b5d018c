/** What open amounts in foreign currencies have gained or lost by a day: cash, banks and unpaid invoices. */
import type { SqlServerClient } from '../../data/server/client.ts';
import { isSameCurrency } from '../../shared/currencies/currency-rates.ts';
import {
  EPSILON,
  standAloneAccount,
  type AccountDirectory,
  type LedgerAccount,
} from '../../shared/documents/posting-rules.ts';
import { normalizeKey } from '../../shared/lookup.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, readField, round } from '../../shared/values.ts';
import type { AccountMovement } from '../ledger/account-movements.ts';
import type { LedgerMovement } from '../final-accounts/statements.ts';
import { readDatedRates } from './rate-history.ts';
import { deriveInvoiceBalancesAsOf } from '../settlements/allocate-payments.ts';

export interface ForeignMonetaryBalance {
  accountNumber: string;
  accountName: string;
  currencyName: string;
  /** Positive is a debit balance. */
  foreignBalance: number;
  /** At the rates of its own movements. */
  historicalBase: number;
}

type AccountNames = Pick<LedgerAccount, 'accountNumber' | 'accountName'>;

export function buildUnrealizedFxRows(
  balance: Omit<ForeignMonetaryBalance, 'currencyName'>,
  closingRate: number,
  gainAccount: AccountNames,
  lossAccount: AccountNames,
): LedgerMovement[] {
  const difference = round(round(balance.foreignBalance * closingRate) - round(balance.historicalBase));
  if (Math.abs(difference) <= EPSILON) return [];
  const [gain, loss] = [Math.max(difference, 0), Math.max(-difference, 0)];
  const row = ({ accountNumber, accountName }: AccountNames, debit: number, credit: number) => ({
    accountNumber,
    accountName,
    debit,
    credit,
  });
  return [row(balance, gain, loss), row(gain ? gainAccount : lossAccount, loss, gain)];
}

const CASH_AND_BANKS = /^13[12]/;

/** Customers and suppliers by their open invoices: what was paid before the day at another rate is realised already. */
const OPEN_INVOICES = `FROM dbo.accounting_invoice_balances AS b
WHERE b.invoice_date <= $1 AND b.currency_name <> $2 AND b.invoice_type IN (N'sales_invoice', N'purchase_invoice')
  AND (b.status <> N'paid' OR EXISTS (
    SELECT 1 FROM dbo.accounting_invoice_settlements AS later
    WHERE later.invoice_type = b.invoice_type AND later.invoice_id = b.invoice_id AND later.allocation_date > $1
  ))`;

const READ_INVOICES = `SELECT i.*, a.account_number, a.account_name FROM (
  SELECT b.invoice_type, b.invoice_id, b.party_account_id, b.party_name, b.currency_name, b.total_foreign, b.total_base,
    b.paid_foreign, b.remaining_foreign, b.remaining_base, b.status ${OPEN_INVOICES}
) AS i LEFT JOIN dbo.account_cards AS a ON a.id = i.party_account_id;
SELECT s.invoice_type, s.invoice_id, s.allocation_date, s.invoice_foreign_amount, s.invoice_base_amount
FROM dbo.accounting_invoice_settlements AS s INNER JOIN (SELECT b.invoice_type, b.invoice_id ${OPEN_INVOICES}) AS i
  ON i.invoice_type = s.invoice_type AND i.invoice_id = s.invoice_id;`;

async function readOpenInvoices(
  client: Pick<SqlServerClient, 'query'>,
  toDate: string,
  baseCurrencyName: string,
): Promise<ForeignMonetaryBalance[]> {
  const { recordsets } = await client.query(READ_INVOICES, [toDate, baseCurrencyName]);
  const [balances = [], settlements = []] = recordsets;
  return deriveInvoiceBalancesAsOf(balances, settlements, toDate)
    .filter((row) => readField(row, 'status') !== 'paid')
    .map((row) => {
      const isSale = readField(row, 'invoice_type') === 'sales_invoice';
      const sign = isSale ? 1 : -1;
      const hasCard = cleanText(readField(row, 'account_number')) !== '';
      return {
        accountNumber: hasCard ? cleanText(readField(row, 'account_number')) : isSale ? '121' : '221',
        accountName: cleanText(readField(row, hasCard ? 'account_name' : 'party_name')),
        currencyName: cleanText(readField(row, 'currency_name')),
        foreignBalance: sign * storedNumber(readField(row, 'remaining_foreign')),
        historicalBase: sign * storedNumber(readField(row, 'remaining_base')),
      };
    });
}

/** One for each account and currency. Cash that is spent leaves a difference, too, where it was spent at another rate. */
function addUp(parts: readonly ForeignMonetaryBalance[]): ForeignMonetaryBalance[] {
  const balances = new Map<string, ForeignMonetaryBalance>();
  for (const part of parts) {
    const key = JSON.stringify([part.accountNumber, normalizeKey(part.currencyName)]);
    const known = balances.get(key) ?? { ...part, foreignBalance: 0, historicalBase: 0 };
    known.foreignBalance = round(known.foreignBalance + part.foreignBalance);
    known.historicalBase = round(known.historicalBase + part.historicalBase);
    balances.set(key, known);
  }
  return [...balances.values()];
}

const isOpen = ({ foreignBalance }: ForeignMonetaryBalance): boolean => Math.abs(foreignBalance) > EPSILON;

export interface Revaluation extends LedgerMovement {
  /** Of the balance that was revalued. */
  currencyName: string;
}

/** From the beginning of the books, whatever the period. Refuses where a currency has no rate by then. */
export async function loadUnrealizedFxRows(
  client: Pick<SqlServerClient, 'query'>,
  toDate: string,
  baseCurrencyName: string,
  accounts: Pick<AccountDirectory, 'byNumber'>,
  movements: readonly AccountMovement[],
): Promise<Revaluation[]> {
  const cash = movements
    .filter(({ accountNumber }) => CASH_AND_BANKS.test(accountNumber))
    .map((movement) => ({ ...movement, historicalBase: movement.debit - movement.credit }));
  const invoices = await readOpenInvoices(client, toDate, baseCurrencyName);
  const balances = addUp(
    [...cash, ...invoices].filter(
      ({ currencyName }) => currencyName && !isSameCurrency(currencyName, baseCurrencyName),
    ),
  );
  const atClosing = ({ currencyName }: ForeignMonetaryBalance) => ({
    currencyName,
    baseCurrencyName,
    date: toDate,
  });
  const rates = await readDatedRates(client, balances.filter(isOpen).map(atClosing));
  const gainAccount =
    accounts.byNumber.get('609') ?? standAloneAccount('609', 'أرباح فروقات العملة غير المحققة');
  const lossAccount =
    accounts.byNumber.get('509') ?? standAloneAccount('509', 'خسائر فروقات العملة غير المحققة');
  return balances.flatMap((balance) =>
    buildUnrealizedFxRows(
      balance,
      isOpen(balance) ? rates.get(atClosing(balance)) : 0,
      gainAccount,
      lossAccount,
    ).map((row) => ({ ...row, currencyName: balance.currencyName })),
  );
}
