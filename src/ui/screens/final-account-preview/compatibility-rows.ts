/**
 * What the final accounts are made of where the accounting engine can't answer: the balances of all accounts, invoices that
 * the ledger doesn't hold, and the stock of all warehouses as costing values it. Everything is in base currency.
 */

import { mergeFinalAccountRows, type FinalAccountRow } from '../../../shared/accounts/final-accounts.ts';
import {
  buildDocumentTradingRows,
  computeBeginningStock,
  postedInvoiceKey,
} from '../../../shared/accounts/trading-rows.ts';
import {
  buildInventoryRows,
  type BookedAmounts,
  type StockValues,
} from '../../../shared/accounts/stock-in-accounts.ts';
import { computeTrialBalance } from '../../../shared/accounts/trial-balance.ts';
import { rateToBaseFromStored } from '../../../shared/currencies/currency-rates.ts';
import { addDays } from '../../../shared/dates.ts';
import { parseNumberOrZero } from '../../../shared/numbers.ts';
import { ask } from '../../bridge.ts';
import { describeFailure } from '../../failures.ts';
import { readAccountSums } from '../../kits/report/account-balances.ts';

const READ_FAILED = 'تعذر قراءة الحسابات الختامية';

interface Period {
  fromDate: string;
  toDate: string;
}

/** As the engine makes them, so that both come to the same. */
export async function loadCompatibilityRows(period: Period) {
  const [before, within, documents] = await Promise.all([
    period.fromDate ? readBookedAmounts({ fromDate: '', toDate: addDays(period.fromDate, -1) }, true) : null,
    readBookedAmounts(period, false),
    loadDocumentTradingRows(period),
  ]);
  const booked = [...(before?.amounts ?? []), ...within.amounts];
  const stock = buildInventoryRows(documents.stock, booked, within.nameOf).map((row) => ({
    ...row,
    sourceNote: 'محسوبة من حركة المخزون',
  }));
  return {
    currencyName: within.currencyName,
    loading: within.loading,
    rows: mergeFinalAccountRows([...within.amounts, ...documents.rows, ...stock]),
  };
}

async function readBookedAmounts(period: Period, isBefore: boolean) {
  const { accounts, journal, opening, baseCurrencyName } = await readAccountSums(period, { force: true });
  const { ok, error } = accounts;
  const cards = { ok, error, accounts: accounts.accounts ?? [] };
  const results = [
    { source: 'journal' as const, answer: journal },
    { source: 'opening' as const, answer: opening },
  ].map(({ source, answer }) => {
    const sums = (answer.sums ?? []).map((sum) => ({ ...sum, debit: sum.baseDebit, credit: sum.baseCredit }));
    const { rows, loading } = computeTrialBalance(
      {},
      cards,
      { ok: answer.ok, error: answer.error, sums },
      null,
    );
    return {
      loading,
      amounts: rows.map((row): BookedAmounts & typeof row => ({ ...row, source, isBefore })),
    };
  });
  return {
    currencyName: baseCurrencyName,
    loading: results.some(({ loading }) => loading),
    amounts: results.flatMap(({ amounts }) => amounts),
    nameOf: (accountNumber: string) =>
      cards.accounts.find((card) => card.accountNumber === accountNumber)?.accountName,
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

/** What the documents themselves say of trade, with the host's valuation of the stock. Throws what the user reads. */
export async function loadDocumentTradingRows(
  period: Period,
): Promise<{ rows: FinalAccountRow[]; stock: StockValues }> {
  const whole = { force: true };
  const [opening, closing, beginning, purchases, sales, returnPurchases, returnSales, journal] =
    await Promise.all([
      period.fromDate ? readStockValue(addDays(period.fromDate, -1)) : 0,
      readStockValue(period.toDate),
      ask('getBeginningInventory', whole),
      ask('getPurchaseInvoices', whole),
      ask('getSalesInvoices', whole),
      ask('getReturnPurchaseInvoices', whole),
      ask('getReturnSalesInvoices', whole),
      ask('getJournalEntries'),
    ]);
  const answers = [beginning, purchases, sales, returnPurchases, returnSales, journal];
  const failed = answers.find(({ ok }) => !ok);
  if (failed) throw new Error(describeFailure(failed.error, READ_FAILED));

  const entries = (beginning.entries ?? []).map(inBase);
  const documents = {
    purchases: (purchases.invoices ?? []).map(inBase),
    sales: (sales.invoices ?? []).map(inBase),
    returnPurchases: (returnPurchases.invoices ?? []).map(inBase),
    returnSales: (returnSales.invoices ?? []).map(inBase),
  };
  const posted = (journal.entries ?? []).map(({ sourceType, sourceId }) =>
    postedInvoiceKey(sourceType, sourceId),
  );
  return {
    rows: buildDocumentTradingRows(documents, period, new Set(posted)),
    stock: {
      available: [entries, ...Object.values(documents)].some((list) => list.length > 0),
      opening,
      closing,
      beginning: computeBeginningStock(entries, period),
    },
  };
}

async function readStockValue(toDate: string): Promise<number> {
  const answer = await ask('getInventoryCostValuation', { toDate });
  if (!answer.ok) throw new Error(describeFailure(answer.error, READ_FAILED));
  return answer.totalInventoryValue;
}
