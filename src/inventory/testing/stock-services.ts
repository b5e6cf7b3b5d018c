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
import {
  documentKinds,
  type DocumentKind,
  type StockDocumentKind,
} from '../../shared/documents/document-kinds.ts';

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

const invoice = { currency_name: 'USD', payment_type: 'آجل' };

/** What the headers of each kind need beside their number. */
const needed: Record<StockDocumentKind, Values> = {
  'purchase-invoice': invoice,
  'sales-invoice': invoice,
  'return-purchase-invoice': invoice,
  'return-sales-invoice': invoice,
  'transfer-operation': {},
  'beginning-inventory': {},
  'manufacturing-operation': {},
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
  for (const [name, fixed] of Object.entries(needed)) {
    const kind = name as StockDocumentKind;
    const { table, lines, owner, numberColumn } = documentKinds[kind];
    replaceDocumentService(kind, {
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
            id = await insert(client, table, {
              [numberColumn]: `N-${lastNumber}`,
              ...fixed,
              ...document.header,
            });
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
