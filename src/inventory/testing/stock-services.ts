/**
 * The seven kinds of stock documents as their services save them, reduced to what moves stock: for tests of costing that
 * go the way of every save.
 */
import { withCompanyTransaction } from '../../data/clients.ts';
import { replaceDocumentService, type DocumentRecord } from '../../data/saving/document-services.ts';
import * as savePath from '../../data/saving/save-path.ts';
import { recordStockMutationMaterials } from '../../data/saving/stock-safety.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import type { DocumentKind } from '../../shared/documents/document-kinds.ts';

export type Values = Record<string, string | number | null>;

export interface StockDocument {
  id?: number;
  header: Values;
  lines: Values[];
}

// The road is the same for all kinds, also for those that no window saves yet.
export const saveStockDocument = savePath.saveSqlServerDocument as unknown as (
  kind: DocumentKind,
  document: StockDocument,
) => Promise<DocumentRecord>;
export const deleteStockDocument = savePath.deleteSqlServerDocument as unknown as (
  kind: DocumentKind,
  id: number,
) => Promise<DocumentRecord>;

interface KindOfRows {
  table: string;
  lines: string;
  owner: string;
  number: string;
  /** Columns that every header needs. */
  fixed?: Values;
}

const invoices = (table: string, party: string): KindOfRows => ({
  table,
  lines: `${table.slice(0, -1)}_lines`,
  owner: 'invoice_id',
  number: 'invoice_number',
  fixed: { [party]: 'طرف', currency_name: 'USD', payment_type: 'آجل' },
});

const kinds: Partial<Record<DocumentKind, KindOfRows>> = {
  'purchase-invoice': invoices('purchase_invoices', 'supplier_name'),
  'sales-invoice': invoices('sales_invoices', 'customer_name'),
  'return-purchase-invoice': invoices('return_purchase_invoices', 'supplier_name'),
  'return-sales-invoice': invoices('return_sales_invoices', 'customer_name'),
  'transfer-operation': {
    table: 'transfer_operations',
    lines: 'transfer_operation_lines',
    owner: 'operation_id',
    number: 'operation_number',
  },
  'beginning-inventory': {
    table: 'beginning_inventory_entries',
    lines: 'beginning_inventory_lines',
    owner: 'entry_id',
    number: 'entry_number',
  },
  'manufacturing-operation': {
    table: 'manufacturing_operations',
    lines: 'manufacturing_operation_materials',
    owner: 'operation_id',
    number: 'operation_number',
  },
};

let lastNumber = 0;

async function insert(client: SqlServerClient, table: string, values: Values): Promise<number> {
  const names = Object.keys(values);
  const places = names.map((_, index) => `$${index + 1}`);
  const { rows } = await client.query(
    `INSERT INTO ${table} (${names.join(', ')}) VALUES (${places.join(', ')}) RETURNING id`,
    Object.values(values),
  );
  return Number(rows[0]?.id);
}

export function registerStockServices(): void {
  for (const [kind, { table, lines, owner, number, fixed }] of Object.entries(kinds)) {
    replaceDocumentService(kind as DocumentKind, {
      save: (document: StockDocument) =>
        withCompanyTransaction(requireActiveDatabaseName(), async (client) => {
          let { id } = document;
          if (id) {
            const names = Object.keys(document.header);
            await client.query(`DELETE FROM ${lines} WHERE ${owner} = $1`, [id]);
            await client.query(
              `UPDATE ${table} SET ${names.map((name, index) => `${name} = $${index + 2}`).join(', ')} WHERE id = $1`,
              [id, ...Object.values(document.header)],
            );
          } else {
            lastNumber += 1;
            id = await insert(client, table, { [number]: `N-${lastNumber}`, ...fixed, ...document.header });
          }
          const lineIds: number[] = [];
          for (const [index, line] of document.lines.entries()) {
            lineIds.push(await insert(client, lines, { [owner]: id, line_no: index + 1, ...line }));
          }
          recordStockMutationMaterials(document.lines);
          return { id, lineIds };
        }),
      delete: (id: string | number) =>
        withCompanyTransaction(requireActiveDatabaseName(), async (client) => {
          await client.query(`DELETE FROM ${table} WHERE id = $1`, [id]);
          return { id };
        }),
    });
  }
}
