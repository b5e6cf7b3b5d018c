/** Journal entries with the payment, receipt and daily vouchers, and opening entries: a header and its lines each. */
import { accountCards, costCenters } from './accounts.ts';
import {
  bigint,
  date,
  identity,
  int,
  longText,
  now,
  numeric,
  references,
  table,
  text,
  timestamp,
} from './engine/form.ts';
import type { Table } from './engine/form.ts';
import { baseAtPar, isEarliest, linkAccounts, nameBaseCurrency, reciprocalRates } from './older-rows.ts';

const ratePair = {
  currency_name: text().default('USD'),
  equivalent_rate: numeric(24, 10).default(1),
  exchange_rate: numeric(24, 10).default(1),
};

const patternColumns = (name: string) => ({
  pattern_id: text().default(''),
  pattern_snapshot: longText().default('', `DF_${name}_pattern_snapshot`),
  header_details: longText().default('', `DF_${name}_header_details`),
  posting_status: text().default('posted'),
});

const entryLines = (name: string, entries: Table): Table =>
  table(
    name,
    {
      id: identity(),
      entry_id: references(entries).onDelete('CASCADE').required(),
      line_no: int().required(),
      account_name: text(),
      account_id: references(accountCards),
      counter_account_name: text(),
      counter_account_id: references(accountCards),
      cost_center_id: references(costCenters),
      ...ratePair,
      description: longText(),
      debit: numeric(18, 4).default(0),
      credit: numeric(18, 4).default(0),
      line_details: longText().default('', `DF_${name}_line_details`),
    },
    {
      indexes: {
        [`${name}_account_entry_idx`]: ['account_id', 'entry_id'],
        [`${name}_entry_order_idx`]: ['entry_id', 'line_no', 'id'],
      },
      fill: [
        // Whoever has chosen a currency has left a text here, too, if an empty one.
        nameBaseCurrency(
          name,
          `exchange_rate = 1 AND counter_account_name IS NULL AND entry_id IN (SELECT id FROM dbo.${entries.name} WHERE ${isEarliest})`,
        ),
        nameBaseCurrency(
          entries.name,
          `exchange_rate = 1 AND ${isEarliest} AND id NOT IN (SELECT entry_id FROM dbo.${name} WHERE currency_name = N'USD')`,
        ),
        baseAtPar(name),
        reciprocalRates(name),
        ...linkAccounts(name, 'account_id', 'account_name'),
      ],
    },
  );

export const journalEntries = table(
  'journal_entries',
  {
    id: identity(),
    entry_number: text().required().unique(),
    voucher_type: text().default('journal'),
    entry_date: date().required(),
    ...ratePair,
    description: longText(),
    cash_account_name: text(),
    cash_account_id: references(accountCards),
    /** The document that an automatic entry comes from; empty for entries typed here. */
    source_type: text(),
    source_id: bigint(),
    created_at: timestamp().default(now),
    updated_at: timestamp().default(now),
    ...patternColumns('journal_entries'),
  },
  {
    indexes: {
      journal_entries_source_reference_unique: {
        columns: ['source_type', 'source_id'],
        unique: true,
        where: 'source_type IS NOT NULL AND source_id IS NOT NULL',
        ifRowsAllow: true,
      },
      journal_entries_ledger_date_idx: ['entry_date', 'posting_status', 'voucher_type'],
    },
    fill: [baseAtPar('journal_entries'), reciprocalRates('journal_entries')],
  },
);

export const openingEntries = table(
  'opening_entries',
  {
    id: identity(),
    entry_number: text().required().unique(),
    entry_date: date().required(),
    ...ratePair,
    description: longText(),
    created_at: timestamp().default(now),
    updated_at: timestamp().default(now),
    ...patternColumns('opening_entries'),
  },
  {
    indexes: { opening_entries_ledger_date_idx: ['entry_date', 'posting_status'] },
    fill: [baseAtPar('opening_entries'), reciprocalRates('opening_entries')],
  },
);

export const journalEntryLines = entryLines('journal_entry_lines', journalEntries);
export const openingEntryLines = entryLines('opening_entry_lines', openingEntries);
