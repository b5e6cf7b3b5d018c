/** The history of a firm as a list of steps, each of them plain data: whatever is dropped, the others can still be taken. */
import type { Random } from '../../shared/testing/random.ts';
import {
  parties,
  type Invoice,
  type Opening,
  type Payment,
  type Production,
  type SetOff,
  type Transfer,
} from './plain-book.ts';
import type { Question } from './plain-reports.ts';

export const MATERIALS = 4;
export const WAREHOUSES = 3;

export type Card = 'party' | 'material' | 'warehouse';

/**
 * The key is the place of its step in the history, so later steps can name the document. Documents
 * saved at once add tenths to it: step 37 gives 37, 37.1 and 37.2, which cannot meet the 38 of the
 * next step.
 */
export type NewDocument = (Invoice | Transfer | Production | Payment | SetOff | Opening) & { key: number };

/** A document whose key is known already is corrected. */
export type Step =
  | NewDocument
  /** Several desktops save in the same moment. */
  | { do: 'atOnce'; documents: NewDocument[] }
  /** Of each line what is left, or half of it: whole cartons, or pieces. */
  | { do: 'takeBack'; key: number; of: number; day: string; isAll: boolean; inPieces?: boolean }
  | { do: 'delete'; key: number }
  | { do: 'endYear' }
  /** Another number, and another name. */
  | { do: 'rename'; card: Card; index: number; as: number }
  /** Another name for its carton, or another number of pieces in it. */
  | { do: 'unit'; material: number; name?: string; carton?: number }
  | { do: 'rate'; currency: 'EUR' | 'TRY'; day: string; rate: number }
  /** Opens all reports under these filters. */
  | ({ do: 'ask' } & Question);

const CURRENCIES = ['USD', 'EUR', 'TRY'] as const;
export const FIRST_YEAR = 2026;
/**
 * Counted from 2 January, the last place, 359, is 27 December, so no day runs over into the next
 * year.
 */
const DAYS = 360;
/** How often reports are opened. */
const QUESTIONS_EACH = 10;
/** Something has to be there. */
const FIRST_PURCHASES = 4;

/** A year, its end, and something of the next one. */
export function makeHistory(random: Random, length: number, names: number): Step[] {
  // A length of 50 gives keys 0 to 39 before the year's end and 40 to 49 after it. The end itself
  // takes no key, and the second year never uses one of the first again.
  const first = Math.ceil(length * 0.8);
  return [
    ...makeYear(random, { from: 0, to: first }, names, FIRST_YEAR),
    { do: 'endYear' },
    ...makeYear(random, { from: first, to: length }, names, FIRST_YEAR + 1),
  ];
}

/**
 * Everything remembered here lasts for one year only, so corrections, deletions and returns never
 * reach back over the year's end.
 */
function makeYear(random: Random, keys: { from: number; to: number }, names: number, year: number): Step[] {
  const dayOf = (place: number): string => new Date(Date.UTC(year, 0, 2 + place)).toISOString().slice(0, 10);
  // In rising order, and a day that is taken is never put back. Documents therefore share a day
  // only where that is drawn on purpose, and a year can take at most 360.
  const free = Array.from({ length: DAYS }, (_, place) => dayOf(place));
  /** What is bought comes mostly before what is sold. */
  const takeDay = (from: number, to: number): string =>
    free.splice(Math.floor(random.between(from, to) * free.length), 1)[0]!;
  // Days written as year, month and day compare as text in the order of the calendar. Undefined
  // when no later day is free, which the caller has to handle.
  const dayAfter = (day: string): string | undefined => {
    const later = free.filter((one) => one > day);
    return later.length > 0 ? free.splice(free.indexOf(random.pick(later)), 1)[0] : undefined;
  };
  const invoices: { key: number; day: string }[] = [];
  // The maker is kept, not the document: called again, it gives the same key and kind with
  // everything else drawn anew. Deleting removes nothing here, and the day stays the one first
  // drawn even after a correction.
  const known: { key: number; day: string; make: (day: string) => NewDocument }[] = [];
  /** Some goods are weighed. */
  const quantityTo = (most: number) =>
    random.chance(0.2) ? random.whole(1, most * 1000) / 1000 : random.whole(1, most);
  // Of a material drawn twice the first stays, so 2, 0, 2 becomes 2, 0. The first draw always
  // survives, so the list is never empty; production needs that, as the book divides by the
  // quantity made.
  const moved = (most: number) =>
    random
      .list(random.whole(1, 3), () => random.whole(0, MATERIALS))
      .filter((material, place, all) => all.indexOf(material) === place)
      .map((material) => ({ material, quantity: quantityTo(most) }));

  const makeInvoice =
    (key: number, isSale: boolean) =>
    (day: string): NewDocument => {
      // Places in the list of parties: 0, 1, 2 and 5 for a sale, 3, 4 and 6 for a purchase.
      const ofSide = parties.flatMap(({ isCustomer }, party) => (isCustomer === isSale ? [party] : []));
      // Some customers sell to us, too.
      const party = random.chance(0.9) ? random.pick(ofSide) : random.whole(0, parties.length);
      // A currency is set for mixed parties alone. For the others the field is absent, and
      // currencyOf falls back to that of the account.
      return {
        ...{ do: 'invoice', key, day, isSale, party },
        ...(parties[party]!.isMixed && { currency: random.pick(CURRENCIES) }),
        warehouse: random.whole(0, WAREHOUSES),
        ...{ isCash: random.chance(0.2), isBank: random.chance(0.3) },
        status: random.chance(0.85) ? 'posted' : random.pick(['offer', 'draft'] as const),
        tax: random.pick(['none', 'onTop', 'inside'] as const),
        discountPercent: random.chance(0.3) ? random.whole(1, 20) : 0,
        additionPercent: random.chance(0.2) ? random.whole(1, 10) : 0,
        lines: random.list(random.whole(1, 4), () => ({
          material: random.whole(0, MATERIALS),
          ...(random.chance(0.15) && { warehouse: random.whole(0, WAREHOUSES) }),
          isCarton: random.chance(isSale ? 0.2 : 0.6),
          quantity: quantityTo(9),
          gifts: random.chance(0.2) ? random.whole(1, 3) : 0,
          price: random.whole(100, 9000) / 100,
          discountPercent: random.chance(0.2) ? random.whole(1, 30) : 0,
        })),
      };
    };
  const makeTransfer =
    (key: number) =>
    (day: string): NewDocument => {
      const from = random.whole(0, WAREHOUSES);
      // The step is never a whole round, so the goods always go to another warehouse: from 2, a
      // step of 1 leads to 0.
      const to = (from + random.whole(1, WAREHOUSES)) % WAREHOUSES;
      return { do: 'transfer', key, day, from, to, lines: moved(15) };
    };
  const makeProduction =
    (key: number) =>
    (day: string): NewDocument => ({
      ...{ do: 'produce', key, day, used: moved(10), made: moved(10) },
      ...{ from: random.whole(0, WAREHOUSES), to: random.whole(0, WAREHOUSES) },
      wages: random.chance(0.5) ? random.whole(1, 5000) / 100 : 0,
    });
  // The direction is drawn once for the key, outside the inner function, so a correction may
  // change party, amount and currency but not the sign.
  const makePayment = (key: number) => {
    // A receipt never becomes a payment.
    const isReceipt = random.chance(0.6);
    return (day: string): NewDocument => {
      const usual = parties.flatMap(({ isCustomer }, party) => (isCustomer === isReceipt ? [party] : []));
      const party = random.chance(0.9) ? random.pick(usual) : random.whole(0, parties.length);
      const { currency, isMixed } = parties[party]!;
      return {
        ...{ do: 'pay', key, day, party, isDraft: !isMixed && random.chance(0.1) },
        currency: random.chance(0.7) ? currency : random.pick(CURRENCIES),
        isBank: random.chance(0.3),
        amount: ((isReceipt ? 1 : -1) * random.whole(100, 90_000)) / 100,
      };
    };
  };

  const makeSetOff =
    (key: number) =>
    (day: string): NewDocument => {
      const more = random.whole(0, parties.length);
      // Goes round the list as transfers do, so nobody is set off against himself.
      const less = (more + random.whole(1, parties.length)) % parties.length;
      return { do: 'setOff', key, day, more, less, amount: random.whole(10, 300) };
    };
  const makeOpening =
    (key: number) =>
    (day: string): NewDocument => ({
      ...{ do: 'open', key, day, warehouse: random.whole(0, WAREHOUSES) },
      lines: moved(40).map((one) => ({ ...one, cost: random.whole(100, 5000) / 100 })),
    });

  // Draws a kind in proportion to its share. With shares of 2 and 3 and a draw of 2.5, the first
  // leaves 0.5 and the second goes below zero, so the second is taken.
  const pickBy = <Kind extends string>(shares: Readonly<Record<Kind, number>>): Kind => {
    const all = Object.entries(shares) as [Kind, number][];
    let left = random.between(
      0,
      all.reduce((sum, [, share]) => sum + share, 0),
    );
    // A share of 0 cannot bring the rest below zero, so the search passes it over. The last kind
    // stands in if rounding leaves nothing found.
    return (all.find(([, share]) => (left -= share) < 0) ?? all.at(-1)!)[0];
  };
  /** Each year has its own: one firm transfers all day, another one only collects money. */
  const varied = <Kind extends string>(shares: Readonly<Record<Kind, number>>) =>
    Object.fromEntries(
      Object.entries<number>(shares).map(([kind, share]) => [kind, share * random.pick([0.2, 1, 1, 4])]),
    ) as Record<Kind, number>;
  // Drawn once, so the mix holds for the whole year: transfers weigh 3, 15 or 60.
  const usual = varied({ buy: 25, sell: 30, transfer: 15, produce: 10, open: 3, setOff: 5, pay: 12 });

  const makeNew = (key: number, { isApart = false } = {}): NewDocument => {
    const kind = key < keys.from + FIRST_PURCHASES ? 'buy' : pickBy(usual);
    const isBought = kind === 'buy';
    const isInvoice = isBought || kind === 'sell';
    // Functions, so that only the chosen maker is built; makePayment already draws when it is
    // called.
    const make = {
      buy: () => makeInvoice(key, false),
      sell: () => makeInvoice(key, true),
      transfer: () => makeTransfer(key),
      produce: () => makeProduction(key),
      open: () => makeOpening(key),
      setOff: () => makeSetOff(key),
      pay: () => makePayment(key),
    }[kind]();
    const isShared = !isApart && known.length > 0 && random.chance(0.3);
    // With all 360 days free, purchases take one of the first 216, other documents one from the
    // 73rd on. The ranges overlap, so a sale can still come before its goods.
    const day = isShared ? random.pick(known).day : isBought ? takeDay(0, 0.6) : takeDay(0.2, 1);
    known.push({ key, day, make });
    if (isInvoice) invoices.push({ key, day });
    return make(day);
  };

  const makeQuestion = (): Step => {
    // Sorted as text, which puts the earlier day first. The 1 January used instead at times lies
    // before every day that can be drawn, so the order holds.
    const [fromDate, toDate] = [dayOf(random.whole(0, DAYS)), dayOf(random.whole(0, DAYS))].sort() as [
      string,
      string,
    ];
    return {
      ...{ do: 'ask', fromDate: random.chance(0.3) ? `${year}-01-01` : fromDate, toDate },
      ...{ party: random.whole(0, parties.length), material: random.whole(0, MATERIALS) },
      warehouse: random.whole(0, WAREHOUSES),
      ...(random.chance(0.5) && { currency: random.pick(CURRENCIES) }),
    };
  };

  // A rate share of 0 stays 0 when varied, so in some years no rate changes at all.
  const steps = varied({
    ...{ new: 55, atOnce: 5, takeBack: 12, correct: 10, delete: 8, rename: 6, unit: 2 },
    rate: random.chance(0.6) ? 3 : 0,
  });
  return random.list(keys.to - keys.from, (place): Step => {
    const key = keys.from + place;
    if (key % QUESTIONS_EACH === QUESTIONS_EACH - 1) return makeQuestion();
    // At most one of the first four steps is a question, so at least three purchases exist before
    // anything picks from the known documents or invoices.
    const kind = place < FIRST_PURCHASES ? 'new' : pickBy(steps);
    if (kind === 'atOnce') {
      const corrected = new Set<number>();
      const documents = random.list(3, (desktop) => {
        const { key: own, make } = random.pick(known);
        // Documents made within this step have keys from its own upwards and are not corrected in
        // it. Each key drawn is noted, corrected or not, so no two desktops correct the same
        // document.
        const isFree = own < key && !corrected.has(own) && random.chance(0.4);
        corrected.add(own);
        // Both ways take a free day, so the three documents never share one.
        return isFree ? make(takeDay(0, 1)) : makeNew(key + desktop / 10, { isApart: true });
      });
      return { do: 'atOnce', documents };
    }
    if (kind === 'takeBack') {
      const { key: of, day } = random.pick(invoices);
      // On the same day the book still places the return after its invoice. Without a later free
      // day the step becomes a new document.
      const later = random.chance(0.2) ? day : dayAfter(day);
      const [isAll, inPieces] = [random.chance(0.4), random.chance(0.5)];
      return later ? { do: 'takeBack', key, of, day: later, isAll, inPieces } : makeNew(key);
    }
    if (kind === 'correct') {
      const { day, make } = random.pick(known);
      return make(random.chance(0.7) ? day : takeDay(0, 1));
    }
    if (kind === 'delete') return { do: 'delete', key: random.pick(known).key };
    if (kind === 'rename') {
      // Each card comes with its own count, so the index stays within its list.
      const [card, count] = random.pick([
        ['party', parties.length],
        ['material', MATERIALS],
        ['warehouse', WAREHOUSES],
      ] as const);
      return { do: 'rename', card, index: random.whole(0, count), as: random.whole(0, names) };
    }
    if (kind === 'unit') {
      const change = random.chance(0.5)
        ? { name: random.pick(['صندوق', 'كرتونة', 'علبة 12']) }
        : { carton: random.pick([10, 12, 24]) };
      return { do: 'unit', material: random.whole(0, MATERIALS), ...change };
    }
    if (kind === 'rate') {
      const currency = random.pick(['EUR', 'TRY'] as const);
      const rate = random.pick(currency === 'EUR' ? [1, 1.25, 1.6] : [0.02, 0.025, 0.04]);
      // The day is not taken from the free ones, so a rate can fall on the day of a document.
      return { do: 'rate', currency, day: dayOf(random.whole(0, DAYS)), rate };
    }
    return makeNew(key);
  });
}
