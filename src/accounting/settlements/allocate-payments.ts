/** Which receipts, payments and returns paid which credit invoice, first in, first out, and what exchange rates made of it. */
import type { InvoiceSettlementStatus, SettlementSummary } from '../../contract/engine-reports.ts';
import { isSameCurrency, rateToBaseFromStored } from '../../shared/currencies/currency-rates.ts';
import { toIsoDate } from '../../shared/dates.ts';
import type { AutomaticPostingLine } from '../postings/build-posting.ts';
import { normalizeKey } from '../../shared/lookup.ts';
import { EPSILON, type InvoiceSourceType, type LedgerAccount } from '../../shared/documents/posting-rules.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, compareTexts, readField, round } from '../../shared/values.ts';

export type SettlementDirection = 'payable' | 'receivable';
export type SettlementSourceType =
  'receipt_voucher' | 'payment_voucher' | 'return_sales_invoice' | 'return_purchase_invoice';
type Id = string | number;

/** What a party owed when the books were opened is older than every invoice in them. */
export const OPENING_DEBT = 'opening_entry';

export interface SettlementObligation {
  invoiceType: InvoiceSourceType | typeof OPENING_DEBT;
  id: Id;
  invoiceNumber: string;
  date: string;
  partyAccountId: Id | null;
  partyName: string;
  partyKey: string;
  direction: SettlementDirection;
  currencyName: string;
  rate: number;
  totalForeign: number;
}

export interface SettlementPayment {
  sourceType: SettlementSourceType;
  sourceId: Id;
  date: string;
  partyAccountId: Id | null;
  partyKey: string;
  /** In which it was typed. */
  currencyName: string;
  rate: number;
  amountForeign: number;
  /** What a voucher was stored in, where the party's account has another currency. */
  stored?: { currencyName: string; rate: number };
  direction: SettlementDirection;
}

export interface InvoiceSettlement {
  invoiceType: SettlementObligation['invoiceType'];
  invoiceId: Id;
  invoiceNumber: string;
  paymentSourceType: SettlementSourceType;
  paymentSourceId: Id;
  partyAccountId: Id | null;
  allocationDate: string;
  invoiceCurrencyName: string;
  paymentCurrencyName: string;
  invoiceExchangeRate: number;
  paymentExchangeRate: number;
  invoiceForeignAmount: number;
  paymentForeignAmount: number;
  invoiceBaseAmount: number;
  paymentBaseAmount: number;
  /** Positive is a gain. */
  realizedFxBase: number;
  direction: SettlementDirection;
}

export interface ObligationBalance extends SettlementObligation {
  paidForeign: number;
  paidBase: number;
  remainingForeign: number;
  remainingBase: number;
  totalBase: number;
  status: InvoiceSettlementStatus;
}

/** Names a party by its account, or by its name where the document names none. */
export const partyKey = (accountId: Id | null | undefined, name: unknown): string =>
  accountId != null && accountId !== '' ? `id:${accountId}` : `name:${normalizeKey(name)}`;

// ── allocation ───────────────────────────────────────────────────────────────────────────────────────────────

/** Half a cent: what is less has been paid, and pays nothing. Invoices have four decimals, money two. */
const LEAST_PAYMENT = 0.005;

interface OpenObligation {
  obligation: SettlementObligation;
  remaining: number;
  paidBase: number;
}

const isOpeningDebt = ({ obligation }: OpenObligation): boolean => obligation.invoiceType === OPENING_DEBT;

/** The obligations of one party in one direction; those before `firstOpen` are settled for good. */
interface PartyQueue {
  open: OpenObligation[];
  firstOpen: number;
}

const SOURCE_ORDER: SettlementSourceType[] = [
  'payment_voucher',
  'receipt_voucher',
  'return_purchase_invoice',
  'return_sales_invoice',
];
const queueKey = (item: { direction: SettlementDirection; partyKey: string }) =>
  `${item.direction}|${item.partyKey}`;

export function allocateFifo(
  obligations: readonly SettlementObligation[],
  payments: readonly SettlementPayment[],
): {
  settlements: InvoiceSettlement[];
  balances: ObligationBalance[];
  payments: (SettlementPayment & { remainingForeign: number })[];
} {
  const open = obligations
    .map(openObligation)
    .sort(
      (left, right) =>
        Number(isOpeningDebt(right)) - Number(isOpeningDebt(left)) ||
        compareTexts(left.obligation.date, right.obligation.date) ||
        Number(left.obligation.id) - Number(right.obligation.id),
    );
  const queues = new Map<string, PartyQueue>();
  for (const item of open) {
    const key = queueKey(item.obligation);
    const queue = queues.get(key);
    if (queue) queue.open.push(item);
    else queues.set(key, { open: [item], firstOpen: 0 });
  }

  const settlements: InvoiceSettlement[] = [];
  const settled = payments
    .map((payment) => {
      const amountForeign = round(payment.amountForeign);
      return { ...payment, amountForeign, rate: cleanRate(payment.rate), remainingForeign: amountForeign };
    })
    .sort(
      (left, right) =>
        compareTexts(left.date, right.date) ||
        SOURCE_ORDER.indexOf(left.sourceType) - SOURCE_ORDER.indexOf(right.sourceType) ||
        Number(left.sourceId) - Number(right.sourceId),
    );
  for (const payment of settled) {
    const queue = queues.get(queueKey(payment));
    if (queue) payment.remainingForeign = settleQueue(queue, payment, settlements);
  }
  return { settlements, balances: open.map(toBalance), payments: settled };
}

/** A cash invoice is paid by itself: it has a balance, but no settlement. */
export function toPaidBalance(cashInvoice: SettlementObligation): ObligationBalance {
  const { obligation } = openObligation(cashInvoice);
  return toBalance({ obligation, remaining: 0, paidBase: round(obligation.totalForeign * obligation.rate) });
}

function openObligation(invoice: SettlementObligation): OpenObligation {
  const totalForeign = round(invoice.totalForeign);
  const obligation = { ...invoice, totalForeign, rate: cleanRate(invoice.rate) };
  return { obligation, remaining: totalForeign, paidBase: 0 };
}

/** With all its digits, as postings convert. */
const cleanRate = (rate: number) => storedNumber(rate) || 1;

/** Pays a party's invoices in their order as far as the payment reaches; answers what is left of it. */
function settleQueue(
  queue: PartyQueue,
  payment: SettlementPayment,
  settlements: InvoiceSettlement[],
): number {
  let left = payment.amountForeign;
  for (let index = queue.firstOpen; index < queue.open.length && left >= LEAST_PAYMENT; index += 1) {
    const item = queue.open[index]!;
    // A payment never settles what was owed on a later day only. Invoices after that one are later still.
    if (item.obligation.date > payment.date) {
      if (isOpeningDebt(item)) continue;
      break;
    }
    if (item.remaining >= LEAST_PAYMENT) {
      const settlement = settle(item, payment, left);
      if (settlement) {
        settlements.push(settlement);
        left = round(left - settlement.paymentForeignAmount);
        item.remaining = round(item.remaining - settlement.invoiceForeignAmount);
        item.paidBase = round(item.paidBase + settlement.invoiceBaseAmount);
      }
    }
    if (item.remaining < LEAST_PAYMENT && index === queue.firstOpen) queue.firstOpen += 1;
  }
  return left;
}

function settle(item: OpenObligation, payment: SettlementPayment, left: number): InvoiceSettlement | null {
  const { obligation } = item;
  const [invoiceForeign, paymentForeign] = isSameCurrency(obligation.currencyName, payment.currencyName)
    ? [Math.min(item.remaining, left), Math.min(item.remaining, left)]
    : splitByValue(item.remaining, getRateOfDebt(obligation, payment), left, payment.rate);
  if (invoiceForeign <= EPSILON || paymentForeign <= EPSILON) return null;
  const invoiceBase = round(invoiceForeign * obligation.rate);
  const paymentBase = round(paymentForeign * payment.rate);
  return {
    invoiceType: obligation.invoiceType,
    invoiceId: obligation.id,
    invoiceNumber: obligation.invoiceNumber,
    paymentSourceType: payment.sourceType,
    paymentSourceId: payment.sourceId,
    partyAccountId: obligation.partyAccountId ?? payment.partyAccountId ?? null,
    allocationDate: payment.date,
    invoiceCurrencyName: obligation.currencyName,
    paymentCurrencyName: payment.currencyName,
    invoiceExchangeRate: obligation.rate,
    paymentExchangeRate: payment.rate,
    invoiceForeignAmount: invoiceForeign,
    paymentForeignAmount: paymentForeign,
    invoiceBaseAmount: invoiceBase,
    paymentBaseAmount: paymentBase,
    realizedFxBase: round(
      obligation.direction === 'receivable' ? paymentBase - invoiceBase : invoiceBase - paymentBase,
    ),
    direction: obligation.direction,
  };
}

/** Each side counts at its own rate, unless the voucher says what the debt's currency was worth when it was paid. */
const getRateOfDebt = (
  { currencyName, rate }: SettlementObligation,
  { stored }: SettlementPayment,
): number => (stored && isSameCurrency(stored.currencyName, currencyName) ? stored.rate : rate);

/** In two currencies the smaller value in base currency passes; the side that is used up passes whole. */
function splitByValue(
  invoice: number,
  invoiceRate: number,
  payment: number,
  paymentRate: number,
): [number, number] {
  const value = Math.min(invoice * invoiceRate, payment * paymentRate);
  return [Math.min(round(value / invoiceRate), invoice), Math.min(round(value / paymentRate), payment)];
}

function toBalance({ obligation, remaining, paidBase }: OpenObligation): ObligationBalance {
  const paidForeign = round(obligation.totalForeign - remaining);
  const totalBase = round(obligation.totalForeign * obligation.rate);
  const status = getStatus(paidForeign, remaining);
  return {
    ...obligation,
    paidForeign,
    paidBase,
    remainingForeign: status === 'paid' ? 0 : remaining,
    remainingBase: status === 'paid' ? 0 : round(totalBase - paidBase),
    totalBase,
    status,
  };
}

const getStatus = (paid: number, remaining: number): InvoiceSettlementStatus =>
  remaining < LEAST_PAYMENT ? 'paid' : paid > EPSILON ? 'partial' : 'unpaid';

// ── vouchers as payments ─────────────────────────────────────────────────────────────────────────────────────

/** A line of a receipt or payment voucher with its account's card. */
export interface VoucherPaymentLine extends TypedLine {
  entryId: Id;
  voucherType: 'receipt' | 'payment';
  entryDate: string;
  accountId: Id | null;
  accountName: string;
  accountNumber: string;
  partyType: string;
  debit: number;
  credit: number;
}

/** What a line is stored in, and in which currency its voucher was typed. */
export interface TypedLine {
  entryCurrency: string;
  entryEquivalentRate: unknown;
  entryExchangeRate: unknown;
  lineCurrency: string;
  equivalentRate: unknown;
  exchangeRate: unknown;
}

/** A voucher may be typed in dollars and stored in the pounds of the party's account: it has paid dollars. */
export function readTypedCurrency(line: TypedLine, baseCurrencyName: string) {
  const entryCurrency = line.entryCurrency || baseCurrencyName;
  const rate = rateToBaseFromStored(line.equivalentRate, line.exchangeRate);
  const stored = { currencyName: line.lineCurrency || entryCurrency, rate };
  if (isSameCurrency(stored.currencyName, entryCurrency)) {
    return { ...stored, toTyped: (amount: number) => amount };
  }
  const typedRate = rateToBaseFromStored(line.entryEquivalentRate, line.entryExchangeRate);
  return {
    currencyName: entryCurrency,
    rate: typedRate,
    stored,
    toTyped: (amount: number) => round((amount * rate) / typedRate),
  };
}

const PARTIES = {
  receivable: { words: ['customer', 'زبون'], numbers: '121' },
  payable: { words: ['supplier', 'مورد'], numbers: '221' },
} as const;

/** Whether an account is that of a customer, or of a supplier. */
export function isPartyAccount(
  direction: SettlementDirection,
  { partyType, accountNumber }: Pick<LedgerAccount, 'partyType' | 'accountNumber'>,
): boolean {
  const { words, numbers } = PARTIES[direction];
  const type = partyType.toLowerCase();
  return words.some((word) => type.includes(word)) || accountNumber.startsWith(numbers);
}

/** The side of the party's line, and what it pays. */
export const VOUCHERS = {
  receipt: { amount: 'credit', sourceType: 'receipt_voucher', direction: 'receivable' },
  payment: { amount: 'debit', sourceType: 'payment_voucher', direction: 'payable' },
} as const;

/** One payment for each voucher and party: a voucher can settle an invoice once only. */
export function groupVoucherPayments(
  lines: readonly VoucherPaymentLine[],
  baseCurrencyName: string,
): SettlementPayment[] {
  const payments = new Map<string, SettlementPayment>();
  for (const line of lines) {
    const { amount: side, sourceType, direction } = VOUCHERS[line.voucherType];
    if (line[side] <= EPSILON || !isPartyAccount(direction, line)) continue;
    const key = partyKey(line.accountId, line.accountName);
    const { toTyped, ...currency } = readTypedCurrency(line, baseCurrencyName);
    const amount = toTyped(line[side]);
    const group = `${line.voucherType}|${line.entryId}|${key}`;
    const payment = payments.get(group);
    if (payment) payment.amountForeign = round(payment.amountForeign + amount);
    else {
      payments.set(group, {
        sourceType,
        sourceId: line.entryId,
        date: line.entryDate,
        partyAccountId: line.accountId,
        partyKey: key,
        ...currency,
        amountForeign: round(amount),
        direction,
      });
    }
  }
  return [...payments.values()];
}

// ── realised exchange differences ────────────────────────────────────────────────────────────────────────────

/** Moves the difference between the party and the gain or loss account, in base currency only. */
export function buildRealizedFxPosting(
  settlement: Pick<InvoiceSettlement, 'realizedFxBase' | 'partyAccountId'>,
  accounts: { partyAccount: LedgerAccount; gainAccount: LedgerAccount; lossAccount: LedgerAccount },
): [AutomaticPostingLine, AutomaticPostingLine] | null {
  const amount = round(Math.abs(settlement.realizedFxBase));
  if (amount <= EPSILON) return null;
  const isGain = settlement.realizedFxBase > 0;
  const line = (lineNo: number, account: LedgerAccount, isDebit: boolean, partyAccountId: Id | null) => ({
    lineNo,
    accountId: account.id,
    accountNumber: account.accountNumber,
    accountName: account.accountName,
    partyAccountId,
    description: '',
    foreignDebit: 0,
    foreignCredit: 0,
    baseDebit: isDebit ? amount : 0,
    baseCredit: isDebit ? 0 : amount,
  });
  return [
    line(1, accounts.partyAccount, isGain, settlement.partyAccountId),
    line(2, isGain ? accounts.gainAccount : accounts.lossAccount, !isGain, null),
  ];
}

// ── balances as of a day ─────────────────────────────────────────────────────────────────────────────────────

/** Names the invoice of a settlement or of a balance; rows as stored (snake_case) or as computed (camelCase). */
const invoiceKey = (row: object): string =>
  `${cleanText(readField(row, 'invoice_type'))}:${cleanText(readField(row, 'invoice_id') ?? readField(row, 'id'))}`;

export const settlementBelongsToBalance = (settlement: object, balance: object): boolean =>
  invoiceKey(settlement) === invoiceKey(balance);

/** Half away from zero, as stored amounts are rounded. */
const roundStored = (value: number) => Math.sign(value) * round(Math.abs(value));

export interface BalanceAsOf {
  paid_foreign: number;
  paid_base: number;
  remaining_foreign: number;
  remaining_base: number;
  status: InvoiceSettlementStatus;
}

export function deriveInvoiceBalanceAsOf<Balance extends object>(
  balance: Balance,
  settlements: readonly object[],
  toDate?: unknown,
): Balance | (Balance & BalanceAsOf) {
  const cutOff = cleanText(toDate).slice(0, 10);
  if (!cutOff) return balance;
  const amount = (row: object, column: string) => storedNumber(readField(row, column));
  const own = settlements.filter((settlement) => settlementBelongsToBalance(settlement, balance));
  const counted = own.filter((settlement) => toIsoDate(readField(settlement, 'allocation_date')) <= cutOff);
  const totalForeign = amount(balance, 'total_foreign');
  const totalBase = amount(balance, 'total_base');
  // A cash invoice is paid by itself, without any settlement.
  const isCash =
    own.length === 0 &&
    readField(balance, 'status') === 'paid' &&
    amount(balance, 'paid_foreign') + EPSILON >= totalForeign;
  const sum = (column: string) => counted.reduce((total, row) => total + amount(row, column), 0);
  const paidForeign = isCash ? totalForeign : sum('invoice_foreign_amount');
  const paidBase = isCash ? totalBase : sum('invoice_base_amount');
  const remainingForeign = Math.max(roundStored(totalForeign - paidForeign), 0);
  const status = getStatus(paidForeign, remainingForeign);
  return {
    ...balance,
    paid_foreign: roundStored(paidForeign),
    paid_base: roundStored(paidBase),
    remaining_foreign: status === 'paid' ? 0 : remainingForeign,
    remaining_base: status === 'paid' ? 0 : Math.max(roundStored(totalBase - paidBase), 0),
    status,
  };
}

/** All balances as of a day. Each settlement is looked at once, however many invoices there are. */
export function deriveInvoiceBalancesAsOf<Balance extends object>(
  balances: readonly Balance[],
  settlements: readonly object[],
  toDate?: unknown,
): (Balance | (Balance & BalanceAsOf))[] {
  const byInvoice = new Map<string, object[]>();
  for (const settlement of settlements) {
    const known = byInvoice.get(invoiceKey(settlement));
    if (known) known.push(settlement);
    else byInvoice.set(invoiceKey(settlement), [settlement]);
  }
  return balances.map((balance) =>
    deriveInvoiceBalanceAsOf(balance, byInvoice.get(invoiceKey(balance)) ?? [], toDate),
  );
}

export function summarizeSettlements(
  balances: readonly { status: InvoiceSettlementStatus }[],
  settlements: readonly object[],
): SettlementSummary {
  const count = (status: InvoiceSettlementStatus) =>
    balances.filter((balance) => balance.status === status).length;
  return {
    invoiceCount: balances.length,
    settlementCount: settlements.length,
    unpaidCount: count('unpaid'),
    partialCount: count('partial'),
    paidCount: count('paid'),
    realizedFxBase: round(
      settlements.reduce((total, row) => total + storedNumber(readField(row, 'realized_fx_base')), 0),
    ),
  };
}
