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

const materials = { '11': 'أرز', '12': 'شاي', '25': 'سكر' };
const customers = { '121501': 'بقالة الندى', '121502': 'مطعم الشام' };
const suppliers = { '221501': 'مستودع الغذاء', '221502': 'شركة السكر' };
const box = { accountNumber: '131', accountName: 'الصندوق' };

const settings = defaultDocumentPatternsSettings();
for (const pattern of settings.patterns) {
  if (!INVOICE_DOCUMENT_PATTERN_IDS.has(pattern.id)) continue;
  pattern.defaultPaymentType = CREDIT_PAYMENT;
  pattern.defaultWarehouse = 'الرئيسي';
}
const party = (partyType: string) => (account: [string, string]) =>
  ['saveAccountCard', { accountNumber: account[0], accountName: account[1], partyType }] as const;
const stock = Object.values(materials).map((item) => line(item, 10_000, 5));
export const firstPurchase = invoiceForm({
  invoiceDate: todayIsoDate(),
  supplier: suppliers['221501'],
  currencyName: 'SYP',
  rows: stock,
});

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
  ['savePurchaseInvoice', firstPurchase],
];

/** A window is waited for where the hand looks at the screen. */
export type Keys = (string | { sees: string })[];
/** A document as it is typed from the first field of its blank window on, and as it shall read. */
interface Meant {
  keys: Keys;
  reads: string;
}
interface DocumentKind {
  /** Among the quick actions. */
  action: string;
  route: string;
  /** Stands before its number, where the ledger of its party leads to it. */
  prefix?: string;
  opens: RequestName;
  lists: RequestName;
  /** How many the firm has before the hand begins. */
  before?: number;
  /** `sold`: what the hand has sold before, each sale by its number. */
  mean: (random: Random, sold: Map<string, string>) => Meant;
  read: (answer: never) => string[];
}

/** Each material once: where it stands already, it is counted there. */
function meanLines(random: Random, hasPrices: boolean): { keys: Keys; reads: string[] } {
  const keys: Keys = [];
  const first = random.whole(0, 3);
  const numbers = Object.keys(materials) as (keyof typeof materials)[];
  const reads = random.list(random.whole(1, 4), (index) => {
    const number = numbers[(first + index) % 3]!;
    const [quantity, price] = [random.whole(1, 30), random.whole(1, 900)];
    keys.push(number, 'Enter', String(quantity), 'Enter');
    if (hasPrices) keys.push(String(price), 'Enter');
    return `${quantity} ${materials[number]}${hasPrices ? ` × ${price}` : ''}`;
  });
  return { keys, reads };
}

const readLines = (rows: readonly { item: string; quantity: number | string; price?: number | string }[]) =>
  rows.map(
    ({ item, quantity, price }) =>
      `${Number(quantity)} ${item}${price === undefined ? '' : ` × ${Number(price)}`}`,
  );

const meanInvoice =
  (parties: Record<string, string>) =>
  (random: Random): Meant => {
    const number = random.pick(Object.keys(parties));
    const { keys, reads } = meanLines(random, true);
    return { keys: [number, 'Enter', ...keys], reads: [parties[number], ...reads].join(', ') };
  };
const readInvoices = ({ invoices }: { invoices: InvoiceRecord[] }) =>
  invoices.map(({ supplier, rows }) => [supplier, ...readLines(rows)].join(', '));

const meanVoucher =
  (parties: Record<string, string>) =>
  (random: Random): Meant => {
    const lines = random.list(random.whole(1, 4), () => ({
      number: random.pick(Object.keys(parties)),
      amount: random.whole(1, 1_000_000),
    }));
    return {
      keys: lines.flatMap(({ number, amount }) => [number, 'Enter', String(amount), 'Enter', 'Enter']),
      reads: lines.map(({ number, amount }) => `${number} - ${parties[number]} ${amount}`).join(', '),
    };
  };
const readVouchers = ({ entries }: { entries: JournalEntry[] }) =>
  entries.map(({ rows }) =>
    rows
      .filter(({ account }) => !account.startsWith(box.accountNumber))
      .map(({ account, debit, credit }) => `${account} ${Number(debit) + Number(credit)}`)
      .join(', '),
  );

export const documentKinds = {
  sale: {
    action: 'salesInvoice',
    route: 'sales-invoice',
    prefix: 'SI-',
    opens: 'openSalesInvoiceWindow',
    lists: 'getSalesInvoices',
    mean: meanInvoice(customers),
    read: readInvoices,
  },
  receipt: {
    action: 'receiptVoucher',
    route: 'receipt-voucher',
    opens: 'openReceiptVoucherWindow',
    lists: 'getReceiptVouchers',
    mean: meanVoucher(customers),
    read: readVouchers,
  },
  purchase: {
    action: 'purchaseInvoice',
    route: 'purchase-invoice',
    prefix: 'PI-',
    opens: 'openPurchaseInvoiceWindow',
    lists: 'getPurchaseInvoices',
    before: 1,
    mean: meanInvoice(suppliers),
    read: readInvoices,
  },
  payment: {
    action: 'paymentVoucher',
    route: 'payment-voucher',
    opens: 'openPaymentVoucherWindow',
    lists: 'getPaymentVouchers',
    mean: meanVoucher(suppliers),
    read: readVouchers,
  },
  /** One piece of the first line, where the cursor waits once the sale is there. */
  saleReturn: {
    action: 'returnSalesInvoice',
    route: 'return-sales-invoice',
    opens: 'openReturnSalesInvoiceWindow',
    lists: 'getReturnSalesInvoices',
    mean: (random, sold) => {
      const number = random.pick([...sold.keys()]);
      const [supplier, first] = sold.get(number)!.split(', ');
      sold.delete(number);
      return { keys: [number, 'Enter', '1', 'Enter'], reads: `${supplier}, ${first!.replace(/^\d+/, '1')}` };
    },
    read: (answer) => readInvoices(answer).map((text) => text.split(', ').slice(0, 2).join(', ')),
  },
  journal: {
    action: 'journalEntry',
    route: 'journal-entry',
    opens: 'openJournalEntryWindow',
    lists: 'getJournalEntries',
    mean: (random) => {
      const [debit, credit] = [random.pick(Object.keys(suppliers)), random.pick(Object.keys(customers))];
      const amount = String(random.whole(1, 1_000_000));
      return {
        keys: [debit, 'Enter', amount, 'Enter', 'Enter', credit, 'Enter', 'Enter', amount, 'Enter'],
        reads: [debit, credit]
          .map((number) => `${number} - ${{ ...suppliers, ...customers }[number]} ${amount}`)
          .join(', '),
      };
    },
    // Beside them it shows what other documents have posted.
    read: ({ entries }: { entries: JournalEntry[] }) =>
      entries.map((entry) => (entry.isAutomatic ? '' : readVouchers({ entries: [entry] })[0]!)),
  },
  transfer: {
    action: 'transferOperation',
    route: 'transfer-operation',
    opens: 'openTransferOperationWindow',
    lists: 'getTransferOperations',
    mean: (random) => {
      const { keys, reads } = meanLines(random, false);
      return { keys: ['1', 'Tab', '2', 'Control+Enter', ...keys], reads: reads.join(', ') };
    },
    read: ({ operations }: { operations: TransferOperation[] }) =>
      operations.map(({ rows }) => readLines(rows).join(', ')),
  },
  production: {
    action: 'manufacturingOperation',
    route: 'manufacturing-operation',
    opens: 'openManufacturingOperationWindow',
    lists: 'getManufacturingOperations',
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
    read: ({ operations }: { operations: ManufacturingOperation[] }) =>
      operations.map(({ consumedItems, producedItems }) =>
        [...consumedItems, ...producedItems]
          .map(({ item, quantity }) => `${Number(quantity)} ${item}`)
          .join(', '),
      ),
  },
} satisfies Record<string, DocumentKind>;
export type KindName = keyof typeof documentKinds;

/** Slips of the hand, each taken back before the right text stands there. `elsewhere` leads to another window. */
export const withMistakes = (random: Random, keys: Keys, elsewhere: Keys): Keys =>
  keys.flatMap((key): Keys => {
    if (typeof key !== 'string' || !/^\d+$/.test(key) || !random.chance(0.15)) return [key];
    const mistakes: Keys[] = [
      [`${key}7`, 'Backspace'],
      ['7', 'Escape', 'Control+a', key],
      [key.slice(0, 1), ...elsewhere, 'Control+F4', key.slice(1)],
    ];
    // Part of several numbers.
    if (key in customers || key in suppliers)
      mistakes.push(['150', 'Enter', { sees: 'account-picker' }, 'Escape', 'Control+a', key]);
    return random.pick(mistakes);
  });

/** As `keyboard.press` names them; anything else is typed letter by letter. */
export async function type(program: TestProgram, keys: Keys, pause: number): Promise<void> {
  const { keyboard } = program.surface;
  for (const key of keys) {
    if (typeof key !== 'string') {
      await (await program.window(key.sees)).waitForFunction(() => document.hasFocus());
    } else if (/^[A-Z][a-z]+/.test(key)) await keyboard.press(key);
    else await keyboard.type(key, { delay: pause });
    if (pause > 0) await new Promise((done) => setTimeout(done, pause));
  }
}

/** Of the one that a document names first. */
export const partyNumber = (reads: string): string =>
  Object.entries({ ...customers, ...suppliers }).find(([, name]) => reads.startsWith(name))![0];

export async function readAt(program: TestProgram, name: KindName, position: number) {
  const kind: DocumentKind = documentKinds[name];
  const answer = await program.ask(kind.lists, { show: { position } });
  return kind.read(answer as never)[0];
}

export async function readStored(program: TestProgram, name: KindName): Promise<string[]> {
  const kind: DocumentKind = documentKinds[name];
  const texts: string[] = [];
  for (let position = (kind.before ?? 0) + 1; ; position += 1) {
    const text = await readAt(program, name, position);
    if (text === undefined) return texts;
    if (text !== '') texts.push(text);
  }
}
