/** Documents numbered anew in the order of their days, without gaps. */
import type { SqlServerPool } from '../data/server/client.ts';
import { changeBooks, INVOICE_TABLES, type RebuildAccounting } from './context.ts';

export interface NumberedTable {
  table: string;
  numberColumn: string;
  dateColumn: string;
  prefix: string;
}

export const numberedEntries: readonly NumberedTable[] = ['journal_entries', 'opening_entries'].map(
  (table) => ({ table, numberColumn: 'entry_number', dateColumn: 'entry_date', prefix: '' }),
);

export const numberedInvoices: readonly NumberedTable[] = INVOICE_TABLES.map((table) => ({
  table,
  numberColumn: 'invoice_number',
  dateColumn: 'invoice_date',
  prefix: '',
}));

const DIGITS = 8;

const renumber = ({ table, numberColumn, dateColumn }: NumberedTable): string =>
  `UPDATE d SET ${numberColumn} = CONCAT($1, RIGHT(CONCAT(N'${'0'.repeat(DIGITS)}', r.place), ${DIGITS})),
  updated_at = SYSUTCDATETIME()
FROM dbo.${table} AS d INNER JOIN (
  SELECT id, ROW_NUMBER() OVER (ORDER BY ${dateColumn}, id) AS place FROM dbo.${table}
) AS r ON r.id = d.id`;

/** Ledger, stock and settlements name documents by their numbers, so they are rebuilt with them. */
export const renumberTables = (
  pool: SqlServerPool | null | undefined,
  tables: readonly NumberedTable[],
  rebuild?: RebuildAccounting,
) =>
  changeBooks(pool, async (client) => {
    let updatedRowCount = 0;
    for (const numbered of tables) {
      updatedRowCount += (await client.query(renumber(numbered), [numbered.prefix])).rowCount;
    }
    return {
      updatedRowCount,
      changedTableCount: tables.length,
      rebuild: rebuild ? await rebuild(client) : null,
    };
  });
