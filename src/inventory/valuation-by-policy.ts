/**
 * The value of stock on a day under one of the seven policies. They differ in what they make of receipts and transfers;
 * all other issues, most of a company's movements, are read off the balances that stand beside these.
 */
import type { InventoryValuationRow } from '../contract/engine-reports.ts';
import type { SqlRow, SqlServerClient } from '../data/server/client.ts';
import { isSameCurrency } from '../shared/currencies/currency-rates.ts';
import { toIsoDate } from '../shared/dates.ts';
import type { InvoicePropertyId } from '../shared/documents/invoice-properties.ts';
import { normalizeKeyText } from '../shared/lookup.ts';
import { storedNumber } from '../shared/numbers.ts';
import {
  normalizeInventoryValuationPolicy,
  type InventoryValuationPolicy,
} from '../shared/stock/valuation-policies.ts';
import { cleanText, round } from '../shared/values.ts';
import { valueMovements, type PolicyBalance, type PolicyMovement } from './policy-valuation.ts';
import { COSTING_EPSILON as EPSILON, roundNumber, STOCK_SOURCE_TYPES } from './stock-events.ts';
import { LAST_DAY, readBalancesAt } from './valuation.ts';

type ReadingClient = Pick<SqlServerClient, 'query'>;

export interface PolicyValuationOptions {
  toDate?: unknown;
  baseCurrencyName?: unknown;
  warehouseName?: unknown;
  inventoryPricingPolicy?: unknown;
}

export interface PolicyValuation {
  toDate: string | null;
  baseCurrencyName: string;
  warehouseName: string;
  inventoryPricingPolicy: InventoryValuationPolicy;
  totalInventoryValue: number;
  rows: PolicyBalance[];
}

const decisiveTypes = Object.entries(STOCK_SOURCE_TYPES)
  .filter(([type, { direction }]) => direction === 'in' || type === 'transfer_out')
  .map(([type]) => `N'${type}'`)
  .join(', ');

const hasProperty = (id: InvoicePropertyId): string =>
  `CASE WHEN i.pattern_snapshot LIKE N'%"${id}"%' THEN 1 ELSE 0 END`;

const ofGoods = (side: 'discount' | 'addition'): string => `COALESCE((
    SELECT SUM(a.${side}_amount) + i.subtotal * SUM(CASE WHEN a.${side}_amount > 0 THEN 0 ELSE a.${side}_percent END) / 100
    FROM dbo.invoice_account_lines AS a
    WHERE a.document_type = N'purchase_invoice' AND a.document_id = i.id AND a.is_beside_goods = 0
  ), 0) AS general_${side}`;

/** Of a purchased line (l) and its invoice (i). */
const ADJUSTMENTS = `l.quantity * l.price AS gross, l.discount_amount, l.addition_amount, i.subtotal, ${ofGoods('discount')},
  ${ofGoods('addition')}, ${hasProperty('discountsAffectCost')} AS has_discounts, ${hasProperty('additionsAffectCost')} AS has_additions`;

/** Where a balance was ever below zero, each issue can decide what the missing goods cost. */
const readDecisive = (policy: InventoryValuationPolicy): string => {
  const isNet = policy === 'last-purchase-net';
  return `SELECT m.source_type, m.source_line_id, m.warehouse_key, m.material_key, m.quantity_delta, m.unit_cost_base,
  m.balance_quantity${isNet ? `, ${ADJUSTMENTS}` : ''}
FROM dbo.inventory_cost_movements AS m${
    isNet
      ? `
  LEFT JOIN dbo.purchase_invoice_lines AS l ON l.id = m.source_line_id AND m.source_type = N'purchase'
  LEFT JOIN dbo.purchase_invoices AS i ON i.id = l.invoice_id`
      : ''
  }
WHERE m.posting_date <= $1 AND (m.source_type IN (${decisiveTypes}) OR m.material_id IS NULL
  OR m.material_id IN (SELECT n.material_id FROM dbo.inventory_cost_movements AS n WHERE n.balance_quantity < 0))
ORDER BY m.sequence_key`;
};

/** The discounts and additions that the cost of a purchase doesn't hold yet, since its pattern keeps them out. */
function getNetFactor(row: SqlRow): number {
  const amount = (name: string) => storedNumber(row[name]);
  const net = amount('gross') - amount('discount_amount') + amount('addition_amount');
  const share = amount('subtotal') > EPSILON ? net / amount('subtotal') : 0;
  const discount = amount('discount_amount') + share * amount('general_discount');
  const addition = amount('addition_amount') + share * amount('general_addition');
  const cost = amount('gross') - (row.has_discounts ? discount : 0) + (row.has_additions ? addition : 0);
  const left = amount('gross') - discount + addition;
  return cost > EPSILON && left > EPSILON ? left / cost : 1;
}

/** Between two decisive movements, all issues of a balance are one. */
function toHistory(decisive: readonly SqlRow[], stock: readonly InventoryValuationRow[]): PolicyMovement[] {
  const last = new Map(stock.map((row) => [keyOf(row), row]));
  const quantities = new Map<string, number>();
  const history: PolicyMovement[] = [];
  const add = (row: InventoryValuationRow, of: Partial<PolicyMovement>) =>
    history.push({
      warehouseKey: row.warehouseKey,
      warehouseName: row.warehouseName,
      materialKey: row.materialKey,
      itemName: row.itemName,
      sourceType: of.sourceType ?? 'sale',
      sourceLineId: of.sourceLineId ?? '',
      quantityDelta: of.quantityDelta ?? 0,
      unitCost: of.unitCost ?? 0,
      valueDelta: 0,
      purchaseNetFactor: of.purchaseNetFactor ?? 1,
    });
  const issueDownTo = (quantity: number, key: string, row: InventoryValuationRow) => {
    const quantityDelta = roundNumber(quantity - (quantities.get(key) ?? 0));
    if (quantityDelta < -EPSILON) add(row, { quantityDelta });
  };
  for (const movement of decisive) {
    const key = `${String(movement.warehouse_key)}::${String(movement.material_key)}`;
    const row = last.get(key);
    if (!row) continue;
    const balance = Number(movement.balance_quantity);
    const quantityDelta = Number(movement.quantity_delta);
    issueDownTo(balance - quantityDelta, key, row);
    quantities.set(key, balance);
    add(row, {
      sourceType: String(movement.source_type),
      sourceLineId: cleanText(movement.source_line_id),
      quantityDelta,
      unitCost: Number(movement.unit_cost_base),
      purchaseNetFactor: getNetFactor(movement),
    });
  }
  for (const [key, row] of last) issueDownTo(row.quantity, key, row);
  return history;
}

const keyOf = ({ warehouseKey, materialKey }: InventoryValuationRow): string =>
  `${warehouseKey}::${materialKey}`;

async function replayPolicy(
  client: ReadingClient,
  toDate: string,
  policy: InventoryValuationPolicy,
  stock: readonly InventoryValuationRow[],
): Promise<PolicyBalance[]> {
  const { rows } = await client.query(readDecisive(policy), [toDate || LAST_DAY]);
  return valueMovements(toHistory(rows, stock), policy);
}

/** What the costing itself carries. */
const toCarriedBalance =
  (policy: InventoryValuationPolicy) =>
  (row: InventoryValuationRow): PolicyBalance => ({
    warehouseKey: row.warehouseKey,
    warehouseName: row.warehouseName,
    materialKey: row.materialKey,
    itemName: row.itemName,
    quantity: row.quantity,
    value: row.inventoryValueBase,
    unitCost: row.averageCostBase,
    policy,
  });

export async function getInventoryValuationByPolicy(
  client: ReadingClient,
  options: PolicyValuationOptions = {},
): Promise<PolicyValuation> {
  const toDate = toIsoDate(options.toDate);
  const baseCurrencyName = cleanText(options.baseCurrencyName);
  const warehouseName = cleanText(options.warehouseName);
  const policy = normalizeInventoryValuationPolicy(options.inventoryPricingPolicy);

  const stock = (await readBalancesAt(client, toDate)).filter(
    (row) =>
      !baseCurrencyName || !row.baseCurrencyName || isSameCurrency(row.baseCurrencyName, baseCurrencyName),
  );
  const valued =
    policy === 'default' || policy === 'average'
      ? stock.map(toCarriedBalance(policy))
      : await replayPolicy(client, toDate, policy, stock);
  const rows = valued.filter(
    (row) => !warehouseName || normalizeKeyText(row.warehouseName) === normalizeKeyText(warehouseName),
  );
  return {
    toDate: toDate || null,
    baseCurrencyName,
    warehouseName,
    inventoryPricingPolicy: policy,
    totalInventoryValue: round(rows.reduce((total, row) => total + row.value, 0)),
    rows,
  };
}
