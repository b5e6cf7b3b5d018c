/** Documents numbered anew in the order of their days, without gaps. */
import type { SqlServerPool } from '../data/server/client.ts';
import { documentKinds } from '../shared/documents/document-kinds.ts';
import { DOCUMENTS } from '../shared/documents/posting-rules.ts';
import { changeBooks, type RebuildAccounting } from './context.ts';

interface NumberedTable {
  table: string;
  numberColumn: string;
  dateColumn: string;
  prefix: string;
  /** Where derived rows repeat the number. */
  copies?: readonly { table: string; type: string; id: string; number: string; is: string }[];
}

export const numberedEntries: readonly NumberedTable[] = (['journal-entry', 'opening-entry'] as const).map(
  (kind) => ({ ...documentKinds[kind], prefix: '' }),
);

const ofSource = { type: 'source_type', id: 'source_id', number: 'source_number' };
const ofInvoice = { type: 'invoice_type', id: 'invoice_id', number: 'invoice_number' };

export const numberedInvoices: readonly NumberedTable[] = DOCUMENTS.map(({ kind }) => {
  const { table, numberColumn, dateColumn, posting, movements } = documentKinds[kind];
  return {
    table,
    numberColumn,
    dateColumn,
    prefix: '',
    copies: [
      { table: 'accounting_auto_postings', ...ofSource, is: posting },
      { table: 'inventory_cost_movements', ...ofSource, is: movements[0] },
      { table: 'accounting_invoice_balances', ...ofInvoice, is: posting },
    ],
  };
});

const DIGITS = 8;

const renumber = ({ table, numberColumn, dateColumn }: NumberedTable): string =>
  `UPDATE d SET ${numberColumn} = CONCAT($1, RIGHT(CONCAT(N'${'0'.repeat(DIGITS)}', r.place), ${DIGITS})),
  updated_at = SYSUTCDATETIME()
FROM dbo.${table} AS d INNER JOIN (
  SELECT id, ROW_NUMBER() OVER (ORDER BY ${dateColumn}, id) AS place FROM dbo.${table}
) AS r ON r.id = d.id`;

/** All at once: the rebuild would write half a million rows some hundreds at a time. */
const copyNumbers = ({ table, numberColumn, copies = [] }: NumberedTable): string[] =>
  copies.map(
    ({ table: copy, type, id, number, is }) =>
      `UPDATE c SET ${number} = d.${numberColumn} FROM dbo.${copy} AS c INNER JOIN dbo.${table} AS d ON d.id = c.${id}
WHERE c.${type} = N'${is}'`,
  );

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
      for (const statement of copyNumbers(numbered)) await client.query(statement);
    }
    return {
      updatedRowCount,
      changedTableCount: tables.length,
      rebuild: rebuild ? await rebuild(client) : null,
    };
  });
