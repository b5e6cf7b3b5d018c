/** What a firm's documents come to by rules of accounting alone: an accountant's book, kept with pencil and paper. */

export type CurrencyName = 'USD' | 'EUR' | 'TRY';

export interface Party {
  isCustomer: boolean;
  /** Of the account, and of all that is bought or sold. */
  currency: CurrencyName;
  /** Trades in any currency. */
  isMixed?: true;
}

/** Customers owe us. All of them pay in any currency. */
export const parties: readonly Party[] = [
  { isCustomer: true, currency: 'USD' },
  { isCustomer: true, currency: 'EUR' },
  { isCustomer: true, currency: 'TRY' },
  { isCustomer: false, currency: 'USD' },
  { isCustomer: false, currency: 'EUR' },
  { isCustomer: true, currency: 'EUR', isMixed: true },
  { isCustomer: false, currency: 'USD', isMixed: true },
];

/** All that follows is plain data. Parties, materials and warehouses are told by their place in the firm's lists. */
export interface InvoiceLine {
  material: number;
  /** Another than that of the invoice. */
  warehouse?: number;
  isCarton: boolean;
  quantity: number;
  gifts: number;
  price: number;
  discountPercent: number;
}

export interface Invoice {
  do: 'invoice';
  day: string;
  party: number;
  /** Another than that of the account. */
  currency?: CurrencyName;
  warehouse: number;
  isSale: boolean;
  isCash: boolean;
  /** From the bank that holds euros, or into it. */
  isBank?: boolean;
  /** An offer tells a price, a draft waits: both mean nothing else. */
  status: 'posted' | 'offer' | 'draft';
  tax: 'none' | 'onTop' | 'inside';
  /** Of the whole invoice, in percent. */
  discountPercent: number;
  additionPercent: number;
  lines: InvoiceLine[];
}

export interface Return {
  do: 'return';
  day: string;
  /** The key of its invoice. */
  of: number;
  /** Of cartons some pieces came back. */
  inPieces: boolean;
  /** Of each line of the invoice, in its unit. */
  quantities: number[];
  /** Money is given back at the rate of the sale, and the bank counts at that of the day. */
  dayRates: Rates;
}

interface Moved {
  material: number;
  quantity: number;
}

export interface Transfer {
  do: 'transfer';
  day: string;
  from: number;
  to: number;
  lines: Moved[];
}

export interface Production {
  do: 'produce';
  day: string;
  from: number;
  to: number;
  used: Moved[];
  made: Moved[];
  wages: number;
}

/** He pays, or below zero we do. */
export interface Payment {
  do: 'pay';
  day: string;
  party: number;
  amount: number;
  currency: CurrencyName;
  isBank?: boolean;
  isDraft: boolean;
}

/** One party pays for another. */
export interface SetOff {
  do: 'setOff';
  day: string;
  more: number;
  less: number;
  /** In dollars. */
  amount: number;
}

/** Goods that the owners bring along. */
export interface Opening {
  do: 'open';
  day: string;
  warehouse: number;
  lines: (Moved & { cost: number })[];
}

export type Rates = Record<CurrencyName, number>;

/** What the year before has left. */
export interface Carried extends Pick<Book, 'owed' | 'box' | 'euros' | 'taxPaid' | 'taxCharged' | 'stock'> {
  do: 'carry';
  day: string;
}

/** With what each currency was worth in dollars when it was saved. */
export type Document = (Invoice | Return | Transfer | Production | Payment | SetOff | Opening | Carried) & {
  rates: Rates;
};
export type Documents = ReadonlyMap<number, Document>;

export const TAX = 0.1;

const sumOf = (amounts: readonly number[]): number => amounts.reduce((sum, amount) => sum + amount, 0);

/** Of each line the goods' amount without tax, and the tax. */
export function amountsOf({
  lines,
  tax,
  discountPercent,
  additionPercent,
}: Invoice): { goods: number; tax: number }[] {
  return lines.map(({ quantity, price, discountPercent: ofLine }) => {
    const amount = quantity * price * (1 - ofLine / 100) * (1 + (additionPercent - discountPercent) / 100);
    if (tax === 'inside') return { goods: amount / (1 + TAX), tax: amount - amount / (1 + TAX) };
    return { goods: amount, tax: tax === 'onTop' ? amount * TAX : 0 };
  });
}

export const currencyOf = ({ currency, party }: Pick<Invoice, 'currency' | 'party'>): CurrencyName =>
  currency ?? parties[party]!.currency;

/** In the currency of each. */
export const setOffAmounts = ({ more, less, amount }: SetOff, rates: Rates): [number, number] => {
  const inCurrencyOf = (party: number) => Number((amount / rates[parties[party]!.currency]).toFixed(2));
  return [inCurrencyOf(more), inCurrencyOf(less)];
};

/** What of a line comes back: with all of it its gifts, too. */
const shareOf = (line: InvoiceLine, quantity: number): number => quantity / line.quantity;

export interface Holding {
  quantity: number;
  value: number;
}

/** The key of a document, and its day. */
interface Dated {
  key: number;
  day: string;
}

/** Goods that came, or below zero went, and the one with whom they were traded. */
export interface Move extends Dated {
  party?: number;
  warehouse: number;
  material: number;
  quantity: number;
}

/** What somebody owes more, or less, in his currency. */
export interface Due extends Dated {
  party: number;
  amount: number;
}

/** Of a line that was sold or came back. */
export interface Earning extends Dated {
  party: number;
  material: number;
  revenue: number;
  cost: number;
}

export interface Book {
  /** Of each party, in its currency. Below zero we owe him. */
  owed: number[];
  box: number;
  /** In the bank. */
  euros: number;
  taxPaid: number;
  taxCharged: number;
  /** By warehouse and material. */
  stock: Map<string, Holding>;
  revenue: number;
  cost: number;
  /** What the owners have brought along. */
  capital: number;
  /** Somewhere was less than nothing. */
  isShort: boolean;
  /** On a day with several documents, which may go in another order. */
  isUnclear: boolean;
  /** All that these sums consist of. */
  moves: Move[];
  dues: Due[];
  cash: (Dated & { amount: number })[];
  earnings: Earning[];
}

const NOTHING = 1e-6;

interface BookOptions {
  /** How many pieces a carton of each material has. */
  cartons: readonly number[];
  toDay?: string;
  withDrafts?: boolean;
}

/** Within a day goods come before they go, whenever all that was typed. */
function placeInDay(document: Document, documents: Documents): number {
  const source = document.do === 'return' ? (documents.get(document.of) as Invoice) : undefined;
  if (source) return source.isSale ? 7 : 3;
  if (document.do === 'invoice') return document.isSale ? 6 : 2;
  return { carry: 0, open: 1, transfer: 4, produce: 5 }[document.do as string] ?? 8;
}

export function keepBook(
  documents: Documents,
  { cartons, toDay = '9999', withDrafts = false }: BookOptions,
): Book {
  const piecesOf = ({ material, isCarton, quantity, gifts }: InvoiceLine): number =>
    (quantity + gifts) * (isCarton ? cartons[material]! : 1);
  const book: Book = {
    owed: parties.map(() => 0),
    ...{ box: 0, euros: 0, taxPaid: 0, taxCharged: 0, revenue: 0, cost: 0, capital: 0 },
    stock: new Map(),
    ...{ isShort: false, isUnclear: false },
    ...{ moves: [], dues: [], cash: [], earnings: [] },
  };
  let now: Dated & { party?: number } = { key: 0, day: '' };
  const pay = (amount: number): void => {
    book.box += amount;
    book.cash.push({ ...now, amount });
  };
  const payBy = (isBank: boolean | undefined, amount: number, euroRate: number): void => {
    if (isBank) book.euros += amount / euroRate;
    else pay(amount);
  };
  const charge = (party: number, amount: number): void => {
    book.owed[party]! += amount;
    book.dues.push({ ...now, party, amount });
  };
  const sell = (material: number, revenue: number, cost: number): void => {
    book.revenue += revenue;
    book.cost += cost;
    book.earnings.push({ ...now, party: now.party!, material, revenue, cost });
  };
  /** Of a piece, by invoice and line. */
  const costs = new Map<number, number[]>();
  const holding = (warehouse: number, material: number): Holding => {
    const key = `${warehouse}/${material}`;
    if (!book.stock.has(key)) book.stock.set(key, { quantity: 0, value: 0 });
    return book.stock.get(key)!;
  };
  const put = (warehouse: number, material: number, quantity: number, value: number): void => {
    const held = holding(warehouse, material);
    held.quantity += quantity;
    held.value += value;
    book.moves.push({ ...now, warehouse, material, quantity });
  };
  /** Answers what it was worth. */
  const take = (warehouse: number, material: number, quantity: number, wanted?: number): number => {
    const held = holding(warehouse, material);
    if (held.quantity - quantity < -NOTHING) {
      book.isShort = true;
      book.isUnclear ||= inOrder.filter(([, { day }]) => day === now.day).length > 1;
    }
    const isLast = held.quantity - quantity < NOTHING;
    const atAverage = held.quantity > NOTHING ? (held.value / held.quantity) * quantity : 0;
    const value = isLast ? held.value : wanted !== undefined && wanted <= held.value ? wanted : atAverage;
    held.quantity = isLast ? 0 : held.quantity - quantity;
    held.value = isLast ? 0 : held.value - value;
    book.moves.push({ ...now, warehouse, material, quantity: -quantity });
    return value;
  };
  /** An invoice, or what comes back of it. */
  const owe = (invoice: Invoice, goods: number, tax: number, rates: Rates, dayRates = rates): void => {
    const { isSale, isCash, party } = invoice;
    const sign = isSale ? 1 : -1;
    const rate = rates[currencyOf(invoice)];
    if (isCash) {
      const euroRate = currencyOf(invoice) === 'EUR' ? rate : dayRates.EUR;
      payBy(invoice.isBank, sign * (goods + tax) * rate, euroRate);
    } else charge(party, (sign * (goods + tax) * rate) / rates[parties[party]!.currency]);
    if (isSale) book.taxCharged += tax * rate;
    else book.taxPaid += tax * rate;
  };

  const inOrder = [...documents]
    .filter(([, { day }]) => day <= toDay)
    .sort(
      ([, one], [, other]) =>
        one.day.localeCompare(other.day) || placeInDay(one, documents) - placeInDay(other, documents),
    );
  for (const [key, document] of inOrder) {
    const { rates, day } = document;
    now = { key, day };
    if (document.do === 'pay') {
      if (document.isDraft && !withDrafts) continue;
      const value = document.amount * rates[document.currency];
      charge(document.party, -value / rates[parties[document.party]!.currency]);
      payBy(document.isBank, value, rates.EUR);
    } else if (document.do === 'setOff') {
      const [more, less] = setOffAmounts(document, rates);
      charge(document.more, more);
      charge(document.less, -less);
    } else if (document.do === 'carry') {
      document.owed.forEach((amount, party) => charge(party, amount));
      pay(document.box);
      book.euros += document.euros;
      book.taxPaid += document.taxPaid;
      book.taxCharged += document.taxCharged;
      book.capital += document.box + document.euros * rates.EUR + document.taxPaid - document.taxCharged;
      for (const [index, { currency }] of parties.entries())
        book.capital += document.owed[index]! * rates[currency];
      for (const [place, { quantity, value }] of document.stock) {
        const [warehouse, material] = place.split('/').map(Number) as [number, number];
        if (quantity > 0) put(warehouse, material, quantity, value);
        book.capital += quantity > 0 ? value : 0;
      }
    } else if (document.do === 'open') {
      for (const { material, quantity, cost } of document.lines) {
        put(document.warehouse, material, quantity, quantity * cost);
        book.capital += quantity * cost;
      }
    } else if (document.do === 'invoice') {
      if (document.status !== 'posted') continue;
      now.party = document.party;
      const rate = rates[currencyOf(document)];
      const amounts = amountsOf(document);
      owe(document, sumOf(amounts.map(({ goods }) => goods)), sumOf(amounts.map(({ tax }) => tax)), rates);
      const ofLines = document.lines.map((line, index) => {
        const [pieces, value] = [piecesOf(line), amounts[index]!.goods * rate];
        if (!document.isSale) {
          put(line.warehouse ?? document.warehouse, line.material, pieces, value);
          return value / pieces;
        }
        const cost = take(line.warehouse ?? document.warehouse, line.material, pieces);
        sell(line.material, value, cost);
        return cost / pieces;
      });
      costs.set(key, ofLines);
    } else if (document.do === 'return') {
      const source = documents.get(document.of) as Invoice;
      const amounts = amountsOf(source);
      now.party = source.party;
      const rate = rates[currencyOf(source)];
      for (const [index, line] of source.lines.entries()) {
        const share = shareOf(line, document.quantities[index]!);
        if (share === 0) continue;
        const pieces = piecesOf(line) * share;
        const [goods, tax] = [amounts[index]!.goods * share, amounts[index]!.tax * share];
        owe(source, -goods, -tax, rates, document.dayRates);
        const cost = costs.get(document.of)![index]! * pieces;
        if (source.isSale) {
          put(line.warehouse ?? source.warehouse, line.material, pieces, cost);
          sell(line.material, -goods * rate, -cost);
        } else take(line.warehouse ?? source.warehouse, line.material, pieces, cost);
      }
    } else if (document.do === 'transfer') {
      for (const { material, quantity } of document.lines) {
        put(document.to, material, quantity, take(document.from, material, quantity));
      }
    } else {
      const used = sumOf(
        document.used.map(({ material, quantity }) => take(document.from, material, quantity)),
      );
      const all = sumOf(document.made.map(({ quantity }) => quantity));
      for (const { material, quantity } of document.made) {
        put(document.to, material, quantity, ((used + document.wages) * quantity) / all);
      }
      pay(-document.wages);
    }
  }
  return book;
}
