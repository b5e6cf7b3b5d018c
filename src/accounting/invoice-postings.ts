/**
 * Keeps the ledger entry and the locked rate of every invoice in line with it. The save of an invoice does so for its own, in
 * the same transaction; a rebuild does it for all. Only what differs is written.
 */
import type { SqlRow, SqlServerClient } from '../data/server/client.ts';
import { STOCK_MUTATION_LOCK_SQL } from '../data/saving/stock-safety.ts';
import { writeRows, type Writing } from '../schema/engine/differing-rows.ts';
import { groupRows, listed } from '../schema/engine/json-rows.ts';
import {
  DOCUMENTS,
  hasAutomaticPosting,
  isBinding,
  type AccountDirectory,
  type InvoiceSourceType,
  type LedgerAccount,
  type PostedDocumentKind,
} from '../shared/documents/posting-rules.ts';
import { wholeNumber } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';
import { loadAccounts, loadCashAccount } from './account-directory.ts';
import { compareCurrencyLocks, getMissingRate, lockColumns, lockDocumentCurrency } from './currency-locks.ts';
import {
  buildInvoicePosting,
  summarizeRebuiltPostings,
  type AutomaticPosting,
  type DocumentCurrencyLock,
  type PostingRebuildSummary,
  type StoredInvoiceAccountLine,
} from './invoice-posting.ts';
import { keepDatedRates, readDatedRates, type DatedRates } from './rate-history.ts';
import { comparePostings, readPostings } from './stored-postings.ts';

const POSTINGS_LOCK_SQL =
  "EXEC sp_getapplock @Resource=N'morvane-accounting-postings-rebuild', @LockMode='Exclusive', @LockOwner='Transaction'";

type QueryingClient = Pick<SqlServerClient, 'query'>;

export interface PostingContext {
  baseCurrencyName: string;
  accounts: AccountDirectory;
  cashAccount: LedgerAccount;
}

export async function loadPostingContext(
  client: QueryingClient,
  baseCurrencyName: string,
): Promise<PostingContext> {
  const accounts = await loadAccounts(client);
  return { baseCurrencyName, accounts, cashAccount: await loadCashAccount(client, accounts) };
}

// ── some invoices of one kind ────────────────────────────────────────────────────────────────────────────────

/** Goods before discounts are only asked for where a percentage may be of them. */
const readInvoices = ({ tableName, sourceType, partyNameColumn }: PostedDocumentKind): string => {
  const accountLines = `dbo.invoice_account_lines AS a
WHERE a.document_type = N'${sourceType}' AND a.document_id IN ${listed('$1')}`;
  return `SELECT d.id, d.invoice_number, d.invoice_date, d.currency_name, d.equivalent_rate, d.exchange_rate, d.payment_type,
  d.subtotal, d.total, d.tax_total, d.pattern_snapshot, d.notes, d.party_account_id, d.${partyNameColumn} AS party_name,
  d.journal_mode, d.document_status
FROM dbo.${tableName} AS d WHERE d.id IN ${listed('$1')} ORDER BY d.invoice_date, d.id;
SELECT a.document_id, a.account_id, a.account_label, a.counter_account_id, a.counter_account_label, a.discount_amount,
  a.discount_percent, a.addition_amount, a.addition_percent, a.statement
FROM ${accountLines} ORDER BY a.document_id, a.line_no, a.id;
SELECT l.invoice_id, SUM(CAST(l.quantity * l.price AS NUMERIC(24, 4))) AS gross FROM dbo.${tableName.slice(0, -1)}_lines AS l
WHERE l.invoice_id IN (
  SELECT a.document_id FROM ${accountLines} AND (a.discount_percent > 0 OR a.addition_percent > 0)
) GROUP BY l.invoice_id;
SELECT k.id, ${lockColumns.map((name) => `k.${name}`).join(', ')} FROM dbo.accounting_document_currency_locks AS k
WHERE k.document_type = N'${sourceType}' AND k.document_id IN ${listed('$1')};
${readPostings(sourceType, '$1')}`;
};

const statements = new Map(DOCUMENTS.map((kind) => [kind, readInvoices(kind)]));

const toAccountLine = (row: SqlRow): StoredInvoiceAccountLine => ({
  accountId: row.account_id as string | null,
  accountLabel: cleanText(row.account_label),
  counterAccountId: row.counter_account_id as string | null,
  counterAccountLabel: cleanText(row.counter_account_label),
  discountAmount: row.discount_amount,
  discountPercent: row.discount_percent,
  additionAmount: row.addition_amount,
  additionPercent: row.addition_percent,
  statement: cleanText(row.statement),
});

interface WorkedOutPostings {
  postings: AutomaticPosting[];
  rates: DatedRates;
  writings: Writing[];
}

/** Reads and computes. An invoice that is gone, a draft or posted by hand has no entry, and loses the one that it had. */
async function workOutPostings(
  client: QueryingClient,
  kind: PostedDocumentKind,
  ids: readonly number[],
  context: PostingContext,
): Promise<WorkedOutPostings> {
  const { baseCurrencyName, accounts, cashAccount } = context;
  const { recordsets } = await client.query(statements.get(kind)!, [JSON.stringify(ids)]);
  const [invoices = [], accountLines = [], gross = [], storedLocks = [], ...storedPostings] = recordsets;
  const binding = invoices.filter((row) => isBinding(row.document_status));
  const rates = await readDatedRates(
    client,
    binding.flatMap((row) => getMissingRate(row, baseCurrencyName)),
  );
  const linesOf = groupRows(accountLines, 'document_id');
  const grossOf = new Map(gross.map((row) => [String(row.invoice_id), row.gross]));
  const lockOf = new Map(storedLocks.map((row) => [String(row.document_id), row]));
  const locks: DocumentCurrencyLock[] = [];
  const postings: AutomaticPosting[] = [];
  for (const row of binding) {
    const id = String(row.id);
    const lock = lockDocumentCurrency(kind.sourceType, row, lockOf.get(id), baseCurrencyName, rates);
    locks.push(lock);
    if (!hasAutomaticPosting({ journalMode: row.journal_mode, documentStatus: row.document_status }))
      continue;
    postings.push(
      buildInvoicePosting({
        definition: kind,
        invoice: {
          id,
          sourceNumber: cleanText(row.invoice_number),
          documentDate: row.invoice_date,
          paymentType: row.payment_type,
          subtotal: row.subtotal,
          grossSubtotal: grossOf.get(id) ?? row.subtotal,
          total: row.total,
          taxTotal: row.tax_total,
          patternSnapshot: row.pattern_snapshot,
          notes: row.notes,
          partyAccountId: row.party_account_id as string | null,
          partyName: row.party_name,
        },
        accountLines: (linesOf.get(id) ?? []).map(toAccountLine),
        currencyLock: lock,
        accounts,
        cashAccount,
      }),
    );
  }
  return {
    postings,
    rates,
    writings: [
      ...compareCurrencyLocks(locks, storedLocks),
      ...comparePostings(kind.sourceType, postings, storedPostings),
    ],
  };
}

async function postInvoices(
  client: QueryingClient,
  kind: PostedDocumentKind,
  ids: readonly number[],
  context: PostingContext,
): Promise<AutomaticPosting[]> {
  const { postings, rates, writings } = await workOutPostings(client, kind, ids, context);
  await keepDatedRates(client, rates);
  await writeRows(client, writings);
  return postings;
}

// ── one invoice ──────────────────────────────────────────────────────────────────────────────────────────────

/** In the transaction that has saved or deleted the invoice, after its last line was written. */
export async function rebuildUnifiedPostingForDocument(
  client: SqlServerClient,
  document: { sourceType: InvoiceSourceType; sourceId: string | number; baseCurrencyName: string },
): Promise<PostingRebuildSummary> {
  const kind = DOCUMENTS.find(({ sourceType }) => sourceType === document.sourceType);
  const id = wholeNumber(document.sourceId);
  if (!kind || !id) throw new Error('Unsupported accounting posting document');
  await lockPostings(client);
  const context = await loadPostingContext(client, document.baseCurrencyName);
  return summarizeRebuiltPostings(await postInvoices(client, kind, [id], context));
}

/** Always in this order, or two desktops wait for each other. */
async function lockPostings(client: SqlServerClient): Promise<void> {
  await client.query(STOCK_MUTATION_LOCK_SQL);
  await client.query(POSTINGS_LOCK_SQL);
}
