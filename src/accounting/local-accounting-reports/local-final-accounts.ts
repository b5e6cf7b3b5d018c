/** The trial balance and the final accounts of a period, from the documents of this desktop. */
import type {
  FinalAccountStatement,
  ReliableFinalAccounts,
  TrialBalanceAccount,
} from '../../contract/engine-reports.ts';
import { buildInventoryPeriodRows } from '../../shared/accounts/stock-in-accounts.ts';
import { addDays } from '../../shared/dates.ts';
import {
  DOCUMENTS,
  isCashPayment,
  totals,
  USUAL_CASH_ACCOUNT,
  type InvoiceSourceType,
} from '../../shared/documents/posting-rules.ts';
import { normalizeKeyText } from '../../shared/lookup.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';
import {
  buildFinalStatements,
  listTrialBalance,
  summarizeTrialBalance,
  type LedgerMovement,
} from '../final-accounts/statements.ts';
import { buildUnrealizedFxRows } from '../rates/unrealized-differences.ts';
import {
  baseCurrencyOf,
  byId,
  documentTotal,
  firstText,
  isoDate,
  isWithin,
  linesOf,
  localRateAt,
  recordRows,
  storedRate,
  type LocalCollections,
  type LocalPeriod,
  type LocalRecord,
  type LocalReportOptions,
} from './collections.ts';
import { localSettlementData } from './local-settlements.ts';
import { buildLocalInventoryReplay, valueStockAt } from './local-stock.ts';

/**
 * Amounts at or below this count as nothing, so crumbs left by decimal arithmetic neither post an
 * invoice nor revalue a settled one.
 */
const EPSILON = 1e-9;

/**
 * The name comes from an account card by way of accountOf. Movements built without a card lookup,
 * such as those on the cash account, leave it undefined, and getLocalFinalAccounts reads that as
 * empty.
 */
interface LocalMovement extends LedgerMovement {
  finalAccountName?: string;
}

type Cards = ReadonlyMap<string, LocalRecord>;

/**
 * A document whose date isoDate cannot read stays out, even when the period has no bounds.
 */
const isInPeriod = (date: unknown, period: LocalPeriod): boolean =>
  isoDate(date) !== '' && isWithin(date, period);

/** An account as its card calls it; without a card, as the document does. */
const accountOf = (card: LocalRecord | undefined, ...names: unknown[]) => ({
  accountNumber: cleanText(card?.accountNumber),
  accountName: firstText(card?.accountName, ...names),
  finalAccountName: cleanText(card?.finalAccountName),
});

// ── invoices ─────────────────────────────────────────────────────────────────────────────────────────────────

const SOURCE_NAMES: Readonly<Record<InvoiceSourceType, string>> = {
  purchase_invoice: 'Purchases',
  sales_invoice: 'Sales',
  return_purchase_invoice: 'Purchase returns',
  return_sales_invoice: 'Sales returns',
};

/**
 * An invoice gives two movements of the same amount on opposite sides, so it cannot unbalance the
 * trial balance. With sourceSide 'debit', a total of 100 at rate 1.5 debits the source account
 * with 150 and credits the counter account with 150.
 */
const moveInvoices = (collections: LocalCollections, period: LocalPeriod, cards: Cards): LocalMovement[] =>
  DOCUMENTS.flatMap(({ kind, sourceType, sourceAccountNumber: accountNumber, sourceSide }) =>
    recordRows(collections[kind])
      .filter(({ invoiceDate }) => isInPeriod(invoiceDate, period))
      .flatMap((invoice) => {
        // Rounding happens once, after conversion, and both movements share the result. Rounding
        // them apart could leave the two sides a fraction off.
        const amount = round(documentTotal(invoice) * storedRate(invoice));
        // Totals of zero or less post nothing.
        if (amount <= EPSILON) return [];
        const [debit, credit] = sourceSide === 'debit' ? [amount, 0] : [0, amount];
        // Cash invoices go against the usual cash account. The others go against the party's card,
        // and without a card the name falls back to the supplier, then the customer, then a
        // general label.
        const counterAccount = isCashPayment(invoice.paymentType)
          ? { accountNumber: USUAL_CASH_ACCOUNT, accountName: 'Cash' }
          : accountOf(
              cards.get(cleanText(invoice.partyAccountId)),
              invoice.supplier,
              invoice.customer,
              'Party account',
            );
        return [
          { accountNumber, accountName: SOURCE_NAMES[sourceType], debit, credit },
          { ...counterAccount, debit: credit, credit: debit },
        ];
      }),
  );

// ── entries ──────────────────────────────────────────────────────────────────────────────────────────────────

/** What other documents have made counts with them. */
const isTyped = ({ isAutomatic, sourceType }: LocalRecord): boolean => !isAutomatic && !cleanText(sourceType);

/**
 * Opening entries are taken as they are, while journal entries must first pass isTyped; otherwise
 * an invoice with an entry of its own would count here and again in moveInvoices. Lines are
 * converted one by one and nothing evens them out, so an entry that does not balance shows up as a
 * difference in the trial balance.
 */
const moveEntries = (collections: LocalCollections, period: LocalPeriod, cards: Cards): LocalMovement[] =>
  [...recordRows(collections['opening-entry']), ...recordRows(collections['journal-entry']).filter(isTyped)]
    .filter(({ entryDate }) => isInPeriod(entryDate, period))
    .flatMap((entry) =>
      linesOf(entry).map((line) => {
        // Debit and credit of a line share one rate, read from the entry and the line together.
        const rate = storedRate(entry, line);
        return {
          ...accountOf(cards.get(cleanText(line.accountId)), line.account),
          debit: round(storedNumber(line.debit) * rate),
          credit: round(storedNumber(line.credit) * rate),
        };
      }),
    );

// ── foreign currencies ───────────────────────────────────────────────────────────────────────────────────────

const GAINS = { accountNumber: '609', accountName: 'Unrealized foreign-exchange gain' };
/**
 * getLocalFinalAccounts finds the revaluation results again by the numbers in GAINS and LOSSES, so
 * both places must go on using these constants.
 */
const LOSSES = { accountNumber: '509', accountName: 'Unrealized foreign-exchange loss' };

/** What is left of each invoice, at the rate of the last day. */
function revalue(
  collections: LocalCollections,
  toDate: string,
  baseCurrencyName: string,
  cards: Cards,
): LocalMovement[] {
  const { rows } = localSettlementData(collections, { baseCurrencyName });
  // A few currencies among thousands of invoices.
  const names = new Set(rows.map((row) => row.currency_name));
  // The keys are the names just as the rows spell them, since the lookup below uses
  // row.currency_name unchanged.
  const rates = new Map(
    [...names].map((name) => [name, localRateAt(collections, name, baseCurrencyName, toDate)]),
  );
  // The rows include paid invoices, because no status was asked for; the first condition drops
  // them. Names are normalized before they are compared, so another spelling of the base currency
  // is not revalued as a foreign one.
  return rows
    .filter(
      (row) =>
        row.remaining_foreign > EPSILON &&
        normalizeKeyText(row.currency_name) !== normalizeKeyText(baseCurrencyName),
    )
    .flatMap((row) => {
      const closingRate = rates.get(row.currency_name) ?? 0;
      // Without a closing rate the invoice keeps its booked value. Going on with 0 would value the
      // whole balance at nothing and show it as a difference.
      if (closingRate <= 0) return [];
      // What we owe is negative, so a rising rate works against us. With 100 left, booked at 150,
      // and a closing rate of 1.6, a receivable goes from 150 to 160, 10 better, and a payable
      // from -150 to -160, 10 worse.
      const sign = row.direction === 'payable' ? -1 : 1;
      const card = cards.get(cleanText(row.party_account_id));
      const balance = {
        ...accountOf(card, row.party_name, 'Foreign party balance'),
        foreignBalance: sign * row.remaining_foreign,
        historicalBase: sign * row.remaining_base,
      };
      return buildUnrealizedFxRows(balance, closingRate, GAINS, LOSSES);
    });
}

// ── the report ───────────────────────────────────────────────────────────────────────────────────────────────

const LABELS = {
  trading: 'Gross profit or loss',
  grossProfit: 'Gross profit',
  grossLoss: 'Gross loss',
  profitLoss: 'Net profit or loss',
  netProfit: 'Net profit',
  netLoss: 'Net loss',
  balanceSheet: 'Balance-sheet difference',
};

type LocalAccount = TrialBalanceAccount & { finalAccountName: string };

/**
 * Both dates are null where the period has no bound on that side. The three statements come from
 * buildFinalStatements, and all amounts are in the base currency.
 */
export interface LocalFinalAccounts {
  baseCurrencyName: string;
  fromDate: string | null;
  toDate: string | null;
  postingResult: { source: 'sqlite' };
  trialBalance: Omit<ReliableFinalAccounts['trialBalance'], 'accounts'> & { accounts: LocalAccount[] };
  inventory: Omit<ReliableFinalAccounts['inventory'], 'policy'>;
  /** Positive is a gain. */
  unrealizedFxAdjustmentBase: number;
  trading: FinalAccountStatement & { grossProfit: number };
  profitLoss: FinalAccountStatement & { netProfit: number };
  balanceSheet: FinalAccountStatement;
  local: true;
}

/**
 * The name belongs to the key because accounts without a card all have an empty number and would
 * otherwise fall together.
 */
const accountKey = ({ accountNumber, accountName }: Pick<LedgerMovement, 'accountNumber' | 'accountName'>) =>
  `${accountNumber}::${accountName}`;

/**
 * Stock is replayed once and valued at both ends of the period. Invoices, entries, stock and
 * currency differences then become one list of movements, from which the trial balance is drawn,
 * and from that the statements.
 */
export function getLocalFinalAccounts(
  collections: LocalCollections,
  options: LocalReportOptions = {},
): LocalFinalAccounts {
  const baseCurrencyName = baseCurrencyOf(options);
  const period = { fromDate: isoDate(options.fromDate), toDate: isoDate(options.toDate) };
  const cards = byId(recordRows(collections['account-card']));

  const stock = buildLocalInventoryReplay(collections, options);
  const closing = valueStockAt(stock, period.toDate).totalInventoryValue;
  // Opening stock is what stood at the end of the day before: a period from the 1st takes the last
  // day of the month before. Without a first day the period reaches back to the beginning, so it
  // opens with nothing.
  const opening = period.fromDate ? valueStockAt(stock, addDays(period.fromDate, -1)).totalInventoryValue : 0;
  const revaluations = revalue(collections, period.toDate, baseCurrencyName, cards);
  const movements: LocalMovement[] = [
    ...moveInvoices(collections, period, cards),
    ...moveEntries(collections, period, cards),
    ...buildInventoryPeriodRows(opening, closing),
    ...revaluations,
  ];
  const finalAccountNames = new Map<string, string>();
  for (const movement of movements) {
    const key = accountKey(movement);
    // The first name that is not empty wins; a later movement can fill a gap but not replace a
    // name.
    finalAccountNames.set(key, finalAccountNames.get(key) || (movement.finalAccountName ?? ''));
  }
  const accounts = listTrialBalance(movements).map((account) => ({
    ...account,
    finalAccountName: finalAccountNames.get(accountKey(account)) ?? '',
  }));
  // Just the gain and loss accounts are added up; a row on a party's account is no result. A
  // credit of 30 on gains and a debit of 12 on losses give 18.
  const differences = totals(
    revaluations.filter(({ accountNumber }) =>
      [GAINS, LOSSES].some((of) => of.accountNumber === accountNumber),
    ),
  );
  return {
    baseCurrencyName,
    fromDate: period.fromDate || null,
    toDate: period.toDate || null,
    postingResult: { source: 'sqlite' },
    trialBalance: summarizeTrialBalance(accounts),
    inventory: {
      source: 'sqlite-moving-weighted-average',
      available: true,
      openingValueBase: opening,
      subledgerValueBase: closing,
      reconciledValueBase: closing,
    },
    unrealizedFxAdjustmentBase: round(differences.credit - differences.debit),
    // Where an account closes is told by its number alone.
    ...buildFinalStatements(accounts, { byNumber: new Map() }, LABELS),
    local: true,
  };
}
