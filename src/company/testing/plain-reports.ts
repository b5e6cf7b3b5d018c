/** What reports must show under their filters, by a plain book. */
import {
  keepBook,
  parties,
  type CurrencyName,
  type Document,
  type Documents,
  type Holding,
} from './plain-book.ts';

export interface Question {
  fromDate: string;
  toDate: string;
  /** All by their places in the firm's lists. */
  party: number;
  material: number;
  warehouse: number;
  /** Of the ledger and the list of balances; without it each account has its own. */
  currency?: CurrencyName;
}

/** Materials are in two groups. */
export const groupOf = (material: number): number => material % 2;

const sum = (amounts: readonly number[]): number => amounts.reduce((total, amount) => total + amount, 0);

export function answerPlainly(
  documents: Documents,
  cartons: readonly number[],
  { fromDate, toDate, party, material, warehouse, currency }: Question,
): { quantities: Record<string, number>; amounts: Record<string, number> } {
  const book = keepBook(documents, { cartons, toDay: toDate });
  const isInPeriod = ({ day }: { day: string }) => day >= fromDate;
  const isBefore = ({ day }: { day: string }) => day < fromDate;
  const { currency: own, isMixed } = parties[party]!;
  const dues = book.dues.filter((due) => due.party === party && (currency ?? own) === own);
  const amountsOf = (rows: readonly { amount: number }[]) => sum(rows.map(({ amount }) => amount));

  const quantities: Record<string, number> = {};
  const moves = book.moves.filter((move) => move.material === material);
  for (const [name, isMeant] of Object.entries({
    statement: () => true,
    'statement of a warehouse': (move: (typeof moves)[number]) => move.warehouse === warehouse,
    'statement of a party': (move: (typeof moves)[number]) => move.party === party,
    'statement of a party and a warehouse': (move: (typeof moves)[number]) =>
      move.party === party && move.warehouse === warehouse,
  })) {
    const meant = moves.filter(isMeant);
    const moved = meant.filter(isInPeriod).map(({ quantity }) => quantity);
    quantities[`${name}, in`] = sum(moved.filter((quantity) => quantity > 0));
    quantities[`${name}, out`] = -sum(moved.filter((quantity) => quantity < 0));
    quantities[`${name}, balance`] = sum(meant.map(({ quantity }) => quantity));
  }
  quantities['movements of the material, in'] = quantities['statement, in']!;
  quantities['movements of the material, out'] = quantities['statement, out']!;

  const amounts: Record<string, number> = {};
  // What a payment in one currency has paid in another, settlements alone know.
  if (!isMixed) {
    amounts['ledger, debit less credit'] = amountsOf(dues.filter(isInPeriod));
    amounts['ledger, balance'] = amountsOf(dues.filter(isInPeriod));
    amounts['ledger, before'] = amountsOf(dues.filter(isBefore));
    if (currency) amounts['list of balances'] = amountsOf(dues.filter(isInPeriod));
  }
  const received = book.cash.filter(({ key }) => {
    const document = documents.get(key)!;
    return document.do === 'pay' && document.party === party;
  });
  // Only who owed something stands in the opening entry, beside the box.
  const isFirst = ({ do: kind, day }: Document) => kind === 'carry' && day >= fromDate;
  if (![...documents.values()].some(isFirst))
    amounts['box with the party'] = amountsOf(received.filter(isInPeriod));
  const held = [...book.stock].map(([key, holding]) => {
    const [place, what] = key.split('/').map(Number) as [number, number];
    return { ...holding, place, what };
  });
  const valueOf = (holdings: readonly Holding[]) => sum(holdings.map(({ value }) => value));
  amounts['value of the warehouse'] = valueOf(held.filter(({ place }) => place === warehouse));
  const earnings = book.earnings.filter(isInPeriod);
  for (const [name, isMeant] of Object.entries({
    material: (what: number) => what === material,
    group: (what: number) => groupOf(what) === groupOf(material),
  })) {
    const stock = held.filter(({ what }) => isMeant(what));
    quantities[`stock of the ${name}`] = sum(stock.map(({ quantity }) => quantity));
    amounts[`value of the ${name}`] = valueOf(stock);
    const sold = earnings.filter((one) => isMeant(one.material));
    amounts[`sales of the ${name}`] = sum(sold.map(({ revenue }) => revenue));
    amounts[`cost of the ${name}`] = sum(sold.map(({ cost }) => cost));
  }
  const toParty = earnings.filter((one) => one.party === party);
  amounts['sales to the party'] = sum(toParty.map(({ revenue }) => revenue));
  amounts['cost of sales to the party'] = sum(toParty.map(({ cost }) => cost));
  return { quantities, amounts };
}
