/** What an operation spends beside its materials: labour, energy, services. Each is charged to an account of its own. */
import type { ManufacturingExtraCostForm } from '../../contract/manufacturing-records.ts';
import type { AccountCard } from '../../contract/records.ts';
import { refusalAt } from '../../data/saving/refused-places.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { getBaseCurrencyName } from '../../data/session.ts';
import { resolveDocumentRate } from '../../masters/day-rates.ts';
import { resolveRequiredAccounts } from '../../masters/resolve-references.ts';
import { rateToBaseFromStored } from '../../shared/currencies/currency-rates.ts';
import { cardLabel } from '../../shared/lookup.ts';
import { cleanNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';

interface PreparedCost {
  lineNo: number;
  description: string;
  account: string;
  accountId: unknown;
  amount: number;
  currencyName: string;
  equivalentRate: unknown;
  exchangeRate: unknown;
}

/** Costs keep the places that they had in the window. Without an amount there is none. */
export const prepareExtraCosts = (costs: readonly ManufacturingExtraCostForm[] = []): PreparedCost[] =>
  costs
    .map((cost, index) => ({
      lineNo: index + 1,
      description: cleanText(cost.description),
      account: cleanText(cost.account),
      accountId: cost.accountId,
      amount: round(cleanNumber(cost.amount)),
      currencyName: cleanText(cost.currencyName),
      equivalentRate: cost.equivalentRate,
      exchangeRate: cost.exchangeRate,
    }))
    .filter(({ amount }) => amount > 0);

const placeOf = ({ lineNo }: PreparedCost, field: string) => ({ list: 'extraCosts', line: lineNo, field });

async function toRow(client: SqlServerClient, cost: PreparedCost, account: AccountCard, day: string) {
  const currencyName = cost.currencyName || cleanText(account.currencyName) || getBaseCurrencyName();
  const { equivalentRate, exchangeRate } = await resolveDocumentRate(client, {
    ...{ currencyName, date: day },
    ...{ equivalentRate: cost.equivalentRate, exchangeRate: cost.exchangeRate },
    place: placeOf(cost, 'amount'),
  });
  const amountBase = round(cost.amount * rateToBaseFromStored(equivalentRate, exchangeRate));
  return {
    line_no: cost.lineNo,
    description: cost.description,
    account_label: cardLabel(account.accountNumber, account.accountName),
    account_id: account.id,
    amount: amountBase,
    currency_name: currencyName,
    equivalent_rate: equivalentRate,
    exchange_rate: exchangeRate,
    amount_foreign: cost.amount,
    amount_base: amountBase,
  };
}

/** The rows to be stored, with the accounts and the rates of the day. */
export async function resolveExtraCosts(
  client: SqlServerClient,
  costs: readonly PreparedCost[],
  day: string,
) {
  const accounts = await resolveRequiredAccounts(
    client,
    costs.map((cost) => ({
      ...{ reference: cost.account, id: cost.accountId, label: 'additional-cost account' },
      place: placeOf(cost, 'account'),
    })),
  );
  const rows: Awaited<ReturnType<typeof toRow>>[] = [];
  for (const [index, cost] of costs.entries()) {
    const row = await toRow(client, cost, accounts[index]!, day);
    if (rows.some(({ account_id }) => account_id === row.account_id)) {
      throw refusalAt(
        placeOf(cost, 'account'),
        `الحساب ${row.account_label} مضاف مسبقاً في التكاليف الإضافية`,
      );
    }
    rows.push(row);
  }
  return rows;
}
