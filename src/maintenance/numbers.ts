/** Documents numbered anew in the order of their days, without gaps. */
import type { SqlServerPool } from '../data/server/client.ts';
import { goOnBehindNumbers } from '../settings/document-numbers.ts';
import { documentKinds, voucherTypes } from '../shared/documents/document-kinds.ts';
import { DOCUMENTS } from '../shared/documents/posting-rules.ts';
import { changeBooks, type RebuildAccounting } from './context.ts';

interface NumberedTable {
  table: string;
  numberColumn: string;
  dateColumn: string;
  /** What stands before the digits, as the database works it out for a row `d`. */
  prefix: string;
  /** Where derived rows repeat the number. */
  copies?: readonly { table: string; type: string; id: string; number: string; is: string }[];
}

/** Each type of vouchers has its own numbers. */
const prefixOfVoucher = `CASE d.voucher_type ${Object.entries(voucherTypes)
  .map(([type, { prefix }]) => `WHEN N'${type}' THEN N'${prefix}'`)
  .join(' ')} ELSE N'${voucherTypes.journal.prefix}' END`;

export const numberedEntries: readonly NumberedTable[] = [
  { ...documentKinds['journal-entry'], prefix: prefixOfVoucher },
  { ...documentKinds['opening-entry'], prefix: `N'${documentKinds['opening-entry'].prefix}'` },
];

const ofSource = { type: 'source_type', id: 'source_id', number: 'source_number' };
const ofInvoice = { type: 'invoice_type', id: 'invoice_id', number: 'invoice_number' };

export const numberedInvoices: readonly NumberedTable[] = DOCUMENTS.map(({ kind }) => {
  const { table, numberColumn, dateColumn, prefix, posting, movements } = documentKinds[kind];
  return {
    table,
    numberColumn,
    dateColumn,
    prefix: `N'${prefix}'`,
    copies: [
      { table: 'accounting_auto_postings', ...ofSource, is: posting },
      { table: 'inventory_cost_movements', ...ofSource, is: movements[0] },
      { table: 'accounting_invoice_balances', ...ofInvoice, is: posting },
    ],
  };
});

/** As `formatDocumentNumber` writes them, in the order of their days. */
const renumber = ({ table, numberColumn, dateColumn, prefix }: NumberedTable): string =>
  `UPDATE d SET ${numberColumn} = CONCAT(r.prefix, N'-', REPLICATE(N'0', 4 - LEN(r.place)), r.place), updated_at = SYSUTCDATETIME()
FROM dbo.${table} AS d INNER JOIN (
  SELECT d.id, ${prefix} AS prefix,
    CAST(ROW_NUMBER() OVER (PARTITION BY ${prefix} ORDER BY d.${dateColumn}, d.id) AS NVARCHAR(20)) AS place
  FROM dbo.${table} AS d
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
      updatedRowCount += (await client.query(renumber(numbered))).rowCount;
      for (const statement of copyNumbers(numbered)) await client.query(statement);
    }
    const rebuilt = rebuild ? await rebuild(client) : null;
    // Last of all: other desktops wait for their next number from here on.
    await goOnBehindNumbers(client, { tables: tables.map(({ table }) => table), restarts: true });
    return { updatedRowCount, changedTableCount: tables.length, rebuild: rebuilt };
  });
