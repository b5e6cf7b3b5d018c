/** The profit report for callers that gather the sold lines themselves. */
import type { InventoryProfitReport } from '../contract/stock-reports.ts';
import { storedNumber } from '../shared/numbers.ts';
import { cleanText, round } from '../shared/values.ts';
import { toInvoiceProfit, toMaterialProfit } from './profit-report.ts';
import { COSTING_EPSILON as EPSILON } from './stock-events.ts';

/** One line that was sold, or came back. */
export interface ProfitSourceRow {
  document_type: 'sales_invoice' | 'return_sales_invoice';
  document_id: unknown;
  document_number: unknown;
  document_date: unknown;
  party_name: unknown;
  party_account_id: unknown;
  warehouse_name: unknown;
  material_id: unknown;
  material_key: string;
  material_number: unknown;
  item_name: unknown;
  base_unit_name: unknown;
  base_quantity: unknown;
  /** What the stock gained. */
  value_delta_base: unknown;
  exchange_rate: unknown;
  base_currency_name: unknown;
  line_total: unknown;
  /** The total holds its part of the document's discounts and additions already. */
  uses_policy_profit?: boolean;
  document_subtotal?: unknown;
  document_net_total?: unknown;
  /** -1 for what came back. */
  sign: unknown;
}

interface Sums {
  revenue: number;
  cost: number;
  quantity: number;
  documents: Set<string>;
}

function revenueOf(row: ProfitSourceRow, sign: number): number {
  const [subtotal, netTotal] = [storedNumber(row.document_subtotal), storedNumber(row.document_net_total)];
  const factor = !row.uses_policy_profit && subtotal > EPSILON && netTotal > 0 ? netTotal / subtotal : 1;
  const rate = storedNumber(row.exchange_rate);
  return round(sign * storedNumber(row.line_total) * factor * (rate > 0 ? rate : 1));
}

/** The rows of both lists stand in the order of their first line. */
export function summarizeInventoryProfitRows(
  rows: readonly ProfitSourceRow[],
  fromDate: string | null = null,
  toDate: string | null = null,
): InventoryProfitReport {
  const invoices = new Map<string, ProfitSourceRow & Sums>();
  const materials = new Map<string, ProfitSourceRow & Sums>();
  for (const row of rows) {
    const sign = storedNumber(row.sign) || 1;
    const revenue = revenueOf(row, sign);
    const cost = round(-storedNumber(row.value_delta_base));
    const quantity = sign * Math.abs(storedNumber(row.base_quantity));
    const document = `${row.document_type}:${cleanText(row.document_id)}`;
    const material = cleanText(row.material_id) ? `id:${cleanText(row.material_id)}` : row.material_key;
    for (const [groups, key] of [[invoices, document] as const, [materials, material] as const]) {
      const sums = groups.get(key) ?? { ...row, revenue: 0, cost: 0, quantity: 0, documents: new Set() };
      sums.revenue = round(sums.revenue + revenue);
      sums.cost = round(sums.cost + cost);
      sums.quantity = round(sums.quantity + quantity, 6);
      sums.documents.add(document);
      groups.set(key, sums);
    }
  }
  return {
    fromDate,
    toDate,
    baseCurrencyName: rows.map((row) => cleanText(row.base_currency_name)).findLast(Boolean) ?? '',
    invoiceRows: [...invoices.values()].map((sums) =>
      toInvoiceProfit({
        ...sums,
        invoice_number: sums.document_number,
        invoice_date: sums.document_date,
        customer_name: sums.party_name,
        currency_name: sums.base_currency_name,
      }),
    ),
    materialRows: [...materials.values()].map((sums) =>
      toMaterialProfit({
        ...sums,
        unlinked_key: sums.material_key,
        invoice_count: sums.documents.size,
        currency_name: sums.base_currency_name,
      }),
    ),
  };
}
