/** The entry that an operation makes of itself: what it has consumed and spent becomes finished goods. */
import { round } from '../../shared/values.ts';

/** As the rows of entries name an account. */
interface NamedAccount {
  account_id: number | null;
  account_name: string;
}

export interface SpentCost {
  account: NamedAccount;
  description: string;
  currencyName: string;
  equivalentRate: number;
  exchangeRate: number;
  amountForeign: number;
  amountBase: number;
}

export interface OperationValue {
  consumedValue: number;
  costs: readonly SpentCost[];
  notes: string;
}

export interface StockAccounts {
  rawMaterials: NamedAccount;
  finishedGoods: NamedAccount;
}

/** What the last stock of a material took along can be worth less than nothing. That belongs on the other side. */
const onSide = (debit: number) => ({ debit: Math.max(debit, 0), credit: Math.max(-debit, 0) });

/** Without a line there is no entry. */
export function buildOperationEntry(
  { consumedValue, costs, notes }: OperationValue,
  { rawMaterials, finishedGoods }: StockAccounts,
  baseCurrencyName: string,
) {
  const spent = costs.filter(({ amountBase }) => amountBase > 0);
  const consumed = round(consumedValue);
  const made = round(spent.reduce((sum, { amountBase }) => sum + amountBase, consumed));
  const inBase = {
    currency_name: baseCurrencyName,
    equivalent_rate: 1,
    exchange_rate: 1,
    description: notes,
  };
  const lines = [
    { ...finishedGoods, ...inBase, ...onSide(made) },
    { ...rawMaterials, ...inBase, ...onSide(-consumed) },
    ...spent.map((cost) => ({
      ...cost.account,
      currency_name: cost.currencyName,
      equivalent_rate: cost.equivalentRate,
      exchange_rate: cost.exchangeRate,
      description: cost.description || notes,
      ...onSide(-cost.amountForeign),
    })),
  ];
  return lines
    .filter(({ debit, credit }) => debit > 0 || credit > 0)
    .map((line, index) => ({ line_no: index + 1, ...line }));
}
