/**
 * What some operations add to a company file: files that never went through them lack it, and need it no more than the
 * rest of the program does. A backup may bring it into such a file.
 */
import type { SqlServerClient } from '../data/server/client.ts';
import { accountCards } from '../schema/accounts.ts';
import {
  bigint,
  date,
  identity,
  int,
  moreColumns,
  now,
  numeric,
  table,
  text,
  timestamp,
  type Table,
} from '../schema/engine/form.ts';
import { addColumn, createTable } from '../schema/engine/statements.ts';
import { materials } from '../schema/inventory-masters.ts';
import {
  purchaseInvoices,
  returnPurchaseInvoiceLines,
  returnPurchaseInvoices,
  returnSalesInvoices,
  salesInvoiceLines,
  salesInvoices,
} from '../schema/invoices.ts';
import { journalEntries, openingEntries } from '../schema/journal.ts';

export const expiryDates = [salesInvoiceLines, returnPurchaseInvoiceLines].map((lines) =>
  moreColumns(lines, { expiry_date: date() }),
);

export const confidentialityLevels = [
  purchaseInvoices,
  salesInvoices,
  returnPurchaseInvoices,
  returnSalesInvoices,
  journalEntries,
  openingEntries,
  accountCards,
  materials,
].map((owner) => moreColumns(owner, { confidentiality_level: int().default(0) }));

export const materialCosts = moreColumns(materials, {
  fixed_weighted_average_cost: numeric(18, 6),
  previous_year_cost: numeric(18, 6),
});

/** Made anew in every run. */
export const cashInvoiceGroups = table('accounting_cash_invoice_groups', {
  id: identity(),
  invoice_type: text().required(),
  invoice_date: date().required(),
  warehouse_id: bigint(),
  party_account_id: bigint(),
  currency_name: text().required(),
  invoice_count: int().required(),
  total: numeric(18, 6).required(),
  rebuilt_at: timestamp().default(now),
});

const statementsFor = (made: Table): string[] =>
  made.extension
    ? Object.entries(made.columns).map(([name, column]) => addColumn(made, name, column))
    : [createTable(made)];

export async function addMissingStructure(
  client: Pick<SqlServerClient, 'query'>,
  ...added: readonly Table[]
): Promise<void> {
  await client.query(added.flatMap(statementsFor).join('\n'));
}

interface NamedColumns {
  name: string;
  columns: readonly { name: string }[];
}

/** Before the rows of these tables are written into a file that may be without it. */
export async function addStructureOfBackup(
  client: Pick<SqlServerClient, 'query'>,
  tables: readonly NamedColumns[],
): Promise<void> {
  const columnsOf = new Map(tables.map(({ name, columns }) => [name, columns.map((column) => column.name)]));
  const found = [...expiryDates, ...confidentialityLevels, materialCosts, cashInvoiceGroups].filter(
    ({ name, columns }) => Object.keys(columns).some((column) => columnsOf.get(name)?.includes(column)),
  );
  if (found.length) await addMissingStructure(client, ...found);
}
