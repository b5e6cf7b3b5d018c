/** What a firm's documents come to by rules of accounting alone: an accountant's book, kept with pencil and paper. */

export type CurrencyName = 'USD' | 'EUR' | 'TRY';

/** All that follows is plain data. Parties, materials and warehouses are told by their place in the firm's lists. */
export interface InvoiceLine {
  material: number;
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
  warehouse: number;
  isSale: boolean;
  isCash: boolean;
  /** Tells a price, and means nothing else. */
  isOffer: boolean;
  tax: 'none' | 'onTop' | 'inside';
  /** Of the whole invoice, in percent. */
  discountPercent: number;
  lines: InvoiceLine[];
}

export interface Return {
  do: 'return';
  day: string;
  /** The key of its invoice. */
  of: number;
  /** Of each line of the invoice, in its unit. */
  quantities: number[];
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

/** In the currency of the party: he pays, or below zero we do. */
export interface Payment {
  do: 'pay';
  day: string;
  party: number;
  amount: number;
}

/** With what one of its currency was worth when it was saved. */
export type Document = (Invoice | Return | Transfer | Production | Payment) & { rate: number };
export type Documents = ReadonlyMap<number, Document>;

export const CARTON = 12;
export const TAX = 0.1;

const sumOf = (amounts: readonly number[]): number => amounts.reduce((sum, amount) => sum + amount, 0);

/** Of each line the goods' amount without tax, and the tax. */
export function amountsOf({ lines, tax, discountPercent }: Invoice): { goods: number; tax: number }[] {
  return lines.map(({ quantity, price, discountPercent: ofLine }) => {
    const amount = quantity * price * (1 - ofLine / 100) * (1 - discountPercent / 100);
    if (tax === 'inside') return { goods: amount / (1 + TAX), tax: amount - amount / (1 + TAX) };
    return { goods: amount, tax: tax === 'onTop' ? amount * TAX : 0 };
  });
}

const piecesOf = ({ isCarton, quantity, gifts }: InvoiceLine): number =>
  (quantity + gifts) * (isCarton ? CARTON : 1);

/** What of a line comes back: with all of it its gifts, too. */
const shareOf = (line: InvoiceLine, quantity: number): number => quantity / line.quantity;

interface Holding {
  quantity: number;
  value: number;
}

export interface Book {
  /** Of each party, in its currency. Below zero we owe him. */
  owed: number[];
  box: number;
  taxPaid: number;
  taxCharged: number;
  /** By warehouse and material. */
  stock: Map<string, Holding>;
  revenue: number;
  cost: number;
  /** Somewhere was less than nothing. */
  isShort: boolean;
}

const NOTHING = 1e-6;

/** Each document that moves goods has a day of its own. */
export function keepBook(documents: Documents, parties: number, toDay = '9999'): Book {
  const book: Book = {
    owed: Array.from({ length: parties }, () => 0),
    ...{ box: 0, taxPaid: 0, taxCharged: 0, revenue: 0, cost: 0 },
    stock: new Map(),
    isShort: false,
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
  };
  /** Answers what it was worth. */
  const take = (warehouse: number, material: number, quantity: number, wanted?: number): number => {
    const held = holding(warehouse, material);
    if (held.quantity - quantity < -NOTHING) book.isShort = true;
    const isLast = held.quantity - quantity < NOTHING;
    const atAverage = held.quantity > NOTHING ? (held.value / held.quantity) * quantity : 0;
    const value = isLast ? held.value : wanted !== undefined && wanted <= held.value ? wanted : atAverage;
    held.quantity = isLast ? 0 : held.quantity - quantity;
    held.value = isLast ? 0 : held.value - value;
    return value;
  };
  /** An invoice, or what comes back of it. */
  const owe = ({ isSale, isCash, party }: Invoice, goods: number, tax: number, rate: number): void => {
    const sign = isSale ? 1 : -1;
    if (isCash) book.box += sign * (goods + tax) * rate;
    else book.owed[party]! += sign * (goods + tax);
    if (isSale) book.taxCharged += tax * rate;
    else book.taxPaid += tax * rate;
  };

  const inOrder = [...documents]
    .filter(([, { day }]) => day <= toDay)
    .sort(([, one], [, other]) => (one.day < other.day ? -1 : 1));
  for (const [key, document] of inOrder) {
    const { rate } = document;
    if (document.do === 'pay') {
      book.owed[document.party]! -= document.amount;
      book.box += document.amount * rate;
    } else if (document.do === 'invoice') {
      if (document.isOffer) continue;
      const amounts = amountsOf(document);
      owe(document, sumOf(amounts.map(({ goods }) => goods)), sumOf(amounts.map(({ tax }) => tax)), rate);
      const ofLines = document.lines.map((line, index) => {
        const [pieces, value] = [piecesOf(line), amounts[index]!.goods * rate];
        if (!document.isSale) {
          put(document.warehouse, line.material, pieces, value);
          return value / pieces;
        }
        const cost = take(document.warehouse, line.material, pieces);
        book.revenue += value;
        book.cost += cost;
        return cost / pieces;
      });
      costs.set(key, ofLines);
    } else if (document.do === 'return') {
      const source = documents.get(document.of) as Invoice;
      const amounts = amountsOf(source);
      for (const [index, line] of source.lines.entries()) {
        const share = shareOf(line, document.quantities[index]!);
        if (share === 0) continue;
        const pieces = piecesOf(line) * share;
        const [goods, tax] = [amounts[index]!.goods * share, amounts[index]!.tax * share];
        owe(source, -goods, -tax, rate);
        const cost = costs.get(document.of)![index]! * pieces;
        if (source.isSale) {
          put(source.warehouse, line.material, pieces, cost);
          book.revenue -= goods * rate;
          book.cost -= cost;
        } else take(source.warehouse, line.material, pieces, cost);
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
      book.box -= document.wages;
    }
  }
  return book;
}
