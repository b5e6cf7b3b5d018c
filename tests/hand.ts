/**
 * A hand that types documents without a look at the screen, and remembers what it meant by them. `documentKinds` says how each
 * kind is typed, and how it reads once it is stored.
 */
import type { InvoiceRecord } from '../src/contract/invoice-records.ts';
import type { JournalEntry } from '../src/contract/journal-records.ts';
import type { ManufacturingOperation } from '../src/contract/manufacturing-records.ts';
import type { TransferOperation } from '../src/contract/stock-document-records.ts';
import type { RequestName } from '../src/contract/bridge.ts';
import {
  CREDIT_PAYMENT,
  defaultDocumentPatternsSettings,
  INVOICE_DOCUMENT_PATTERN_IDS,
} from '../src/shared/documents/document-patterns.ts';
import { todayIsoDate } from '../src/shared/dates.ts';
import type { Random } from '../src/shared/testing/random.ts';
import { invoiceForm, line } from '../src/documents/testing/invoices.ts';
import type { TestProgram } from './program.ts';

/**
 * Draws random documents and makes two things from each draw: the keys that type it and the text
 * it has to read as once stored. `type` sends the keys to the program, and `readStored` turns the
 * program's lists into text of the same form, so that a test can compare plain strings. Numbers
 * and names of parties and materials come from the tables below, which also feed the cards, so a
 * change there reaches the set-up, the typing and the expected text together.
 */
const materials = { '11': 'أرز', '12': 'شاي', '25': 'سكر' };
const customers = { '121501': 'بقالة الندى', '121502': 'مطعم الشام' };
const suppliers = { '221501': 'مستودع الغذاء', '221502': 'شركة السكر' };
/**
 * Looked up by account number, both for the names in expected texts and to tell a party's number
 * from a quantity.
 */
const parties: Record<string, string> = { ...customers, ...suppliers };
const box = { accountNumber: '131', accountName: 'الصندوق' };

const settings = defaultDocumentPatternsSettings();
// With payment type and warehouse set beforehand, an invoice needs no keys for either.
for (const pattern of settings.patterns) {
  if (!INVOICE_DOCUMENT_PATTERN_IDS.has(pattern.id)) continue;
  pattern.defaultPaymentType = CREDIT_PAYMENT;
  pattern.defaultWarehouse = 'الرئيسي';
}
/**
 * Takes the type first, so that the result can be handed to `map` over the number and name pairs.
 */
const party = (partyType: string) => (account: [string, string]) =>
  ['saveAccountCard', { accountNumber: account[0], accountName: account[1], partyType }] as const;
const stock = Object.values(materials).map((item) => line(item, 10_000, 5));

/** The firm for which the hand works. Of each material there is more than it can sell. */
export const cards: readonly (readonly [RequestName, object])[] = [
  ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
  ['saveWarehouseCard', { warehouseNumber: '2', warehouseName: 'المعرض', isActive: true }],
  ...Object.entries(materials).map(
    ([materialNumber, materialName]) =>
      ['saveMaterialCard', { materialNumber, materialName, groupName: 'عام', unitName: 'قطعة' }] as const,
  ),
  ...Object.entries(customers).map(party('customer')),
  ...Object.entries(suppliers).map(party('supplier')),
  ['saveCashAccount', box],
  ['savePaymentVoucherCashAccount', box],
  ['saveReceiptVoucherCashAccount', box],
  ['saveDocumentPatterns', settings],
  [
    'savePurchaseInvoice',
    invoiceForm({
      invoiceDate: todayIsoDate(),
      supplier: suppliers['221501'],
      currencyName: 'SYP',
      rows: stock,
    }),
  ],
];
/** What the firm has bought before the hand begins. */
export const firstPurchase = [
  suppliers['221501'],
  ...Object.values(materials).map((item) => `10000 ${item} × 5`),
].join(', ');

/** A window is waited for where the hand looks at the screen. */
export type Keys = (string | { sees: string })[];
/** A document as it is typed from the first field of its blank window on, and as it shall read. */
interface Meant {
  keys: Keys;
  reads: string;
}
interface Sale {
  number: string;
  reads: string;
}
interface DocumentKind {
  /** Among the quick actions, which have hotkeys. */
  action?: string;
  route: string;
  opens: RequestName;
  lists: RequestName;
  saves: RequestName;
  deletes: RequestName;
  /**
   * The field of the stored record in which its notes are found.
   */
  notes: 'notes' | 'description';
  /** Cells whose number is corrected, each in its line, and where the text says it. */
  figures: [cells: [name: string, row: number][], text: RegExp];
  /** `sale`: the one that is returned. */
  mean: (random: Random, sale: Sale) => Meant;
  /** Empty: what other documents have posted. */
  read: (answer: never) => string[];
}

/** Each material once: where it stands already, it is counted there. */
function meanLines(random: Random, hasPrices: boolean): { keys: Keys; reads: string[] } {
  const keys: Keys = [];
  // Lines run on from a random start and wrap around: from index 2, three lines are 25, 11 and 12.
  const first = random.whole(0, 3);
  const numbers = Object.keys(materials) as (keyof typeof materials)[];
  const reads = random.list(random.whole(1, 4), (index) => {
    const number = numbers[(first + index) % 3]!;
    const [quantity, price] = [random.whole(1, 30), random.whole(1, 900)];
    // One Enter leaves the material and one the quantity. A price follows only in documents that
    // have one, since a spare Enter would shift everything after it.
    keys.push(number, 'Enter', String(quantity), 'Enter');
    if (hasPrices) keys.push(String(price), 'Enter');
    return `${quantity} ${materials[number]}${hasPrices ? ` × ${price}` : ''}`;
  });
  return { keys, reads };
}

/**
 * Stored numbers may be texts such as 5.00. `Number` makes them 5, as they were typed. Without a
 * price the × is left out too.
 */
const readLines = (rows: readonly { item: string; quantity: number | string; price?: number | string }[]) =>
  rows.map(
    ({ item, quantity, price }) =>
      `${Number(quantity)} ${item}${price === undefined ? '' : ` × ${Number(price)}`}`,
  );

/**
 * The first number in the text is the quantity of the first line, because party names hold no
 * digits. That is the cell in row 0 which `figures` names.
 */
const invoices = {
  notes: 'notes',
  figures: [[['الكمية', 0]], /\d+/] as DocumentKind['figures'],
  // The field `supplier` holds the customer in sales, so one reader serves both sides.
  read: ({ invoices }: { invoices: InvoiceRecord[] }) =>
    invoices.map(({ supplier, rows }) => [supplier, ...readLines(rows)].join(', ')),
} as const;
/**
 * The parties given here decide whether it types a sale or a purchase. The party's number comes
 * first, then the lines.
 */
const meanInvoice =
  (parties: Record<string, string>) =>
  (random: Random): Meant => {
    const number = random.pick(Object.keys(parties));
    const { keys, reads } = meanLines(random, true);
    return { keys: [number, 'Enter', ...keys], reads: [parties[number], ...reads].join(', ') };
  };

/**
 * Finds amounts and no account numbers: an amount is followed by a comma or the end, a number by
 * its name. It is global because a corrected journal entry has to change on both sides to stay
 * balanced.
 */
const amounts = / \d+(?=,|$)/g;
const meanVoucher =
  (parties: Record<string, string>) =>
  (random: Random): Meant => {
    const lines = random.list(random.whole(1, 4), () => ({
      number: random.pick(Object.keys(parties)),
      amount: random.whole(1, 1_000_000),
    }));
    // The third Enter passes over the last cell of the line. One party may come up in several
    // lines.
    return {
      keys: lines.flatMap(({ number, amount }) => [number, 'Enter', String(amount), 'Enter', 'Enter']),
      reads: lines.map(({ number, amount }) => `${number} - ${parties[number]} ${amount}`).join(', '),
    };
  };
/**
 * An entry posted by another document becomes an empty text, which `readStored` drops. The cash
 * line of a voucher is left out because nobody typed it. A typed line has only one side filled, so
 * debit plus credit is its amount.
 */
const readVouchers = ({ entries }: { entries: JournalEntry[] }) =>
  entries.map(({ isAutomatic, rows }) =>
    isAutomatic
      ? ''
      : rows
          .filter(({ account }) => !account.startsWith(box.accountNumber))
          .map(({ account, debit, credit }) => `${account} ${Number(debit) + Number(credit)}`)
          .join(', '),
  );
const vouchers = { notes: 'description', read: readVouchers } as const;

/**
 * Everything that differs between the kinds stands in this table, so that typing, listing and
 * correcting need no cases of their own. `satisfies` checks each entry but keeps the exact names,
 * from which `KindName` is made.
 */
export const documentKinds = {
  sale: {
    ...invoices,
    action: 'salesInvoice',
    route: 'sales-invoice',
    opens: 'openSalesInvoiceWindow',
    lists: 'getSalesInvoices',
    saves: 'saveSalesInvoice',
    deletes: 'deleteSalesInvoice',
    mean: meanInvoice(customers),
  },
  receipt: {
    ...vouchers,
    action: 'receiptVoucher',
    route: 'receipt-voucher',
    opens: 'openReceiptVoucherWindow',
    lists: 'getReceiptVouchers',
    saves: 'saveReceiptVoucher',
    deletes: 'deleteReceiptVoucher',
    figures: [[['دائن', 0]], / \d+(?=,|$)/],
    mean: meanVoucher(customers),
  },
  purchase: {
    ...invoices,
    action: 'purchaseInvoice',
    route: 'purchase-invoice',
    opens: 'openPurchaseInvoiceWindow',
    lists: 'getPurchaseInvoices',
    saves: 'savePurchaseInvoice',
    deletes: 'deletePurchaseInvoice',
    mean: meanInvoice(suppliers),
  },
  payment: {
    ...vouchers,
    action: 'paymentVoucher',
    route: 'payment-voucher',
    opens: 'openPaymentVoucherWindow',
    lists: 'getPaymentVouchers',
    saves: 'savePaymentVoucher',
    deletes: 'deletePaymentVoucher',
    figures: [[['مدين', 0]], / \d+(?=,|$)/],
    mean: meanVoucher(suppliers),
  },
  /** One piece of the first line, where the cursor waits once the sale is there, and all of the others. */
  saleReturn: {
    ...invoices,
    action: 'returnSalesInvoice',
    route: 'return-sales-invoice',
    opens: 'openReturnSalesInvoiceWindow',
    lists: 'getReturnSalesInvoices',
    saves: 'saveReturnSalesInvoice',
    deletes: 'deleteReturnSalesInvoice',
    // Only the first number is replaced: a sale of 12 at 300 in its first line reads as 1 at 300,
    // and its other lines stay whole.
    mean: (_random, { number, reads }) => ({
      keys: [number, 'Enter', '1', 'Enter'],
      reads: reads.replace(/\d+/, '1'),
    }),
  },
  journal: {
    ...vouchers,
    action: 'journalEntry',
    route: 'journal-entry',
    opens: 'openJournalEntryWindow',
    lists: 'getJournalEntries',
    saves: 'saveJournalEntry',
    deletes: 'deleteJournalEntry',
    figures: [
      [
        ['مدين', 0],
        ['دائن', 1],
      ],
      amounts,
    ],
    // The debit line passes over its credit cell, and the credit line over its empty debit cell.
    // Both get the same amount, so the entry balances.
    mean: (random) => {
      const [debit, credit] = [random.pick(Object.keys(suppliers)), random.pick(Object.keys(customers))];
      const amount = String(random.whole(1, 1_000_000));
      return {
        keys: [debit, 'Enter', amount, 'Enter', 'Enter', credit, 'Enter', 'Enter', amount, 'Enter'],
        reads: [debit, credit].map((number) => `${number} - ${parties[number]} ${amount}`).join(', '),
      };
    },
  },
  transfer: {
    route: 'transfer-operation',
    opens: 'openTransferOperationWindow',
    lists: 'getTransferOperations',
    saves: 'saveTransferOperation',
    deletes: 'deleteTransferOperation',
    notes: 'notes',
    figures: invoices.figures,
    // Warehouse 1 gives and warehouse 2 receives. Control+Enter then leads into the lines, which
    // have no prices.
    mean: (random) => {
      const { keys, reads } = meanLines(random, false);
      return { keys: ['1', 'Tab', '2', 'Control+Enter', ...keys], reads: reads.join(', ') };
    },
    read: ({ operations }: { operations: TransferOperation[] }) =>
      operations.map(({ rows }) => readLines(rows).join(', ')),
  },
  production: {
    route: 'manufacturing-operation',
    opens: 'openManufacturingOperationWindow',
    lists: 'getManufacturingOperations',
    saves: 'saveManufacturingOperation',
    deletes: 'deleteManufacturingOperation',
    notes: 'notes',
    figures: invoices.figures,
    // Material 11 is used up and 12 is made from it. The second Control+Enter goes on to the grid
    // of products.
    mean: (random) => {
      const [used, made] = [random.whole(1, 30), random.whole(1, 30)];
      return {
        keys: [
          ...['1', 'Tab', '2', 'Control+Enter', '11', 'Enter', String(used), 'Enter'],
          ...['Control+Enter', '12', 'Enter', String(made), 'Enter'],
        ],
        reads: `${used} أرز, ${made} شاي`,
      };
    },
    // Materials used come before those made, the order in which they were typed. The first number
    // is therefore the quantity that `figures` corrects.
    read: ({ operations }: { operations: ManufacturingOperation[] }) =>
      operations.map(({ consumedItems, producedItems }) =>
        [...consumedItems, ...producedItems]
          .map(({ item, quantity }) => `${Number(quantity)} ${item}`)
          .join(', '),
      ),
  },
} satisfies Record<string, DocumentKind>;
export type KindName = keyof typeof documentKinds;
export const kindNames = Object.keys(documentKinds) as KindName[];
/**
 * Widens the entry to the common type, so that `action` can be asked for on kinds that have none.
 */
export const kindOf = (name: KindName): DocumentKind => documentKinds[name];

/** Slips of the hand, each taken back before the right text stands there. `elsewhere` leads to another window. */
export const withMistakes = (random: Random, keys: Keys, elsewhere: Keys): Keys =>
  keys.flatMap((key): Keys => {
    // Slips happen only in numbers, and in about 15 of 100 of them. Named keys and waits pass
    // unchanged.
    if (typeof key !== 'string' || !/^\d+$/.test(key) || !random.chance(0.15)) return [key];
    // Either a digit too many is taken back, or a wrong one is escaped and the whole field typed
    // anew.
    const mistakes: Keys[] = [
      [`${key}7`, 'Backspace'],
      ['7', 'Escape', 'Control+a', key],
    ];
    // The number is broken off after its first digit and finished after the other window is
    // closed: 121501 becomes 1, then 21501.
    if (elsewhere.length > 0) mistakes.push([key.slice(0, 1), ...elsewhere, 'Control+F4', key.slice(1)]);
    if (key in parties) {
      // 150 occurs in the numbers of all four parties, so the program has to ask which one is
      // meant.
      const ofSeveral: Keys = ['150', 'Enter', { sees: 'account-picker' }];
      // The hand either leaves the picker and types the number in the field, or types it in the
      // picker itself. The Enter that follows in the document's own keys confirms it in both
      // cases.
      mistakes.push([...ofSeveral, 'Escape', 'Control+a', key], [...ofSeveral, 'Control+a', key]);
    }
    return random.pick(mistakes);
  });

/** Nobody reads what has come in less, and types on as if he had. */
export const read = (): Promise<void> => new Promise((done) => setTimeout(done, 400));

/** As `keyboard.press` names them; anything else is typed letter by letter. */
export async function type(program: TestProgram, keys: Keys, pause: number): Promise<void> {
  const { keyboard } = program.surface;
  for (const key of keys) {
    if (typeof key !== 'string') {
      // Waits for the window to be the active one, not merely present, since keys go to the active
      // window.
      await program.surface.waitForSelector(`iframe[data-route="${key.sees}"][data-active]`);
      await read();
    } else if (/^[A-Z][a-z]+/.test(key)) await keyboard.press(key);
    else await keyboard.type(key, { delay: pause });
    // A pause of 0 types without any wait between keys, except where a window has to be seen.
    if (pause > 0) await new Promise((done) => setTimeout(done, pause));
  }
}

/** Of the one that a document names first. */
export const partyNumber = (reads: string): string =>
  Object.entries(parties).find(([, name]) => reads.startsWith(name))![0];

/** As the host stores it. */
export interface Stored {
  id: string;
  number: string;
  /** Of its last change. */
  stamp: string;
  /** Among all of its kind, and what other documents have posted. */
  position: number;
  /**
   * The text from the kind's `read`, with any notes in brackets behind it.
   */
  reads: string;
  record: Record<string, unknown>;
}

export async function readStored(program: TestProgram, name: KindName): Promise<Stored[]> {
  const kind = kindOf(name);
  const answer = (await program.ask(kind.lists)) as Record<string, Record<string, unknown>[]>;
  // The list has another name in each answer, such as invoices, entries or operations, so the
  // first array is taken.
  const records = Object.values(answer).find(Array.isArray)!;
  // Runs parallel to `records`, so nothing may be filtered out before the two are joined by index.
  const texts = kind.read(answer as never);
  return records.flatMap((record, index) => {
    const notes = String(record[kind.notes] ?? '');
    // Each kind of record carries its number under one of these three names.
    const number = String(record.invoiceNumber ?? record.entryNumber ?? record.operationNumber);
    const { id, updatedAt } = record as { id: string; updatedAt: string };
    const reads = `${texts[index]}${notes && ` (${notes})`}`;
    // Dropped only after the position is counted: a voucher behind one automatic entry has
    // position 2, as in the program's own list.
    return texts[index] === ''
      ? []
      : [{ id: String(id), number, stamp: updatedAt, position: index + 1, reads, record }];
  });
}
