/**
 * What the final accounts are made of where the accounting engine can't answer: the balances of all accounts, and the stock of
 * all warehouses at its moving average, from the documents themselves. Everything is in base currency.
 */

import { computeTrialBalance, type EntriesAnswer } from '../../../shared/accounts/trial-balance.ts';
import {
  buildDocumentTradingRows,
  buildOpeningStockCredits,
  joinPeriodRows,
  mergeFinalAccountRows,
  postedInvoiceKey,
  type FinalAccountRow,
} from '../../../shared/accounts/final-accounts.ts';
import { rateToBaseFromStored } from '../../../shared/currencies/currency-rates.ts';
import { findDocumentPattern } from '../../../shared/documents/pattern-settings.ts';
import { parseNumberOrZero } from '../../../shared/numbers.ts';
import { ask } from '../../bridge.ts';
import { describeFailure } from '../../failures.ts';
import { readAccountSums } from '../../kits/report/account-balances.ts';

interface Period {
  fromDate: string;
  toDate: string;
}

type Answers = Awaited<ReturnType<typeof readAccountSums>>;

const sumsInBase = ({ ok, error, loading, sums }: Answers['journal' | 'opening']): EntriesAnswer => ({
  ...{ ok, error, loading: loading ?? false },
  sums: (sums ?? []).map((sum) => ({ ...sum, debit: sum.baseDebit, credit: sum.baseCredit })),
});

export async function loadCompatibilityRows(period: Period) {
  const [{ accounts, journal, opening, baseCurrencyName }, documents] = await Promise.all([
    readAccountSums(period, { force: true }),
    loadDocumentTradingRows(period),
  ]);
  const { ok, error } = accounts;
  const cards = { ok, error, accounts: accounts.accounts ?? [] };
  const balances = computeTrialBalance({}, cards, sumsInBase(journal), sumsInBase(opening));
  const derived = documents.rows;
  return {
    currencyName: baseCurrencyName,
    loading: balances.loading || documents.loading,
    rows: {
      period: joinPeriodRows(balances.rows, derived),
      balances: mergeFinalAccountRows([
        ...balances.rows,
        ...buildOpeningStockCredits(balances.rows, derived),
      ]),
      endingStock: derived.find(({ id }) => id === 'derived-ending-inventory')?.credit ?? 0,
    },
  };
}

interface PricedDocument {
  equivalentRate?: unknown;
  exchangeRate?: unknown;
  rows: readonly { price?: unknown; cost?: unknown }[];
}

/** At the document's own rate. */
function inBase<Document extends PricedDocument>(document: Document): Document {
  const rate = rateToBaseFromStored(document.equivalentRate, document.exchangeRate);
  const convert = (amount: unknown) => parseNumberOrZero(amount) * rate;
  const rows = document.rows.map((line) => ({
    ...line,
    ...('price' in line && { price: convert(line.price) }),
    ...('cost' in line && { cost: convert(line.cost) }),
  }));
  return { ...document, rows };
}

/** What the documents themselves add to the trading account. Throws what the user reads. */
export async function loadDocumentTradingRows(
  period: Period,
): Promise<{ rows: FinalAccountRow[]; loading: boolean }> {
  const whole = { force: true };
  const [beginning, purchases, sales, returnPurchases, returnSales, transfers, journal, patterns] =
    await Promise.all([
      ask('getBeginningInventory', whole),
      ask('getPurchaseInvoices', whole),
      ask('getSalesInvoices', whole),
      ask('getReturnPurchaseInvoices', whole),
      ask('getReturnSalesInvoices', whole),
      ask('getTransferOperations', whole),
      ask('getJournalEntries'),
      ask('getDocumentPatterns'),
    ]);
  const answers = [beginning, purchases, sales, returnPurchases, returnSales, transfers, journal];
  const failed = answers.find(({ ok }) => !ok);
  if (failed) throw new Error(describeFailure(failed.error, 'تعذر قراءة الحسابات الختامية'));

  const documents = {
    beginningInventory: (beginning.entries ?? []).map(inBase),
    purchases: (purchases.invoices ?? []).map(inBase),
    sales: (sales.invoices ?? []).map(inBase),
    returnPurchases: (returnPurchases.invoices ?? []).map(inBase),
    returnSales: (returnSales.invoices ?? []).map(inBase),
    transfers: transfers.operations ?? [],
  };
  const posted = (journal.entries ?? []).map(({ sourceType, sourceId }) =>
    postedInvoiceKey(sourceType, sourceId),
  );
  const nameOf = (type: 'beginningInventory' | 'endingInventory') =>
    (patterns.ok && findDocumentPattern(patterns.settings, type)?.nameAr) || undefined;
  return {
    rows: buildDocumentTradingRows(documents, period, new Set(posted), {
      beginningInventory: nameOf('beginningInventory'),
      endingInventory: nameOf('endingInventory'),
    }),
    loading: answers.some(({ loading }) => loading),
  };
}
