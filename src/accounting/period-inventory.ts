/**
 * Opening and closing stock in the final accounts. Purchases and sales are posted at their prices, so the trading account
 * needs what was in stock before and after; the balance sheet shows the second as an asset.
 */
import type { SqlServerClient } from '../data/server/client.ts';
import { FIRST_DAY } from '../inventory/stock-documents.ts';
import { getInventoryValuationByPolicy } from '../inventory/valuation-by-policy.ts';
import { addDays } from '../shared/dates.ts';
import { EPSILON } from '../shared/documents/posting-rules.ts';
import { normalizeKeyText } from '../shared/lookup.ts';
import { storedNumber } from '../shared/numbers.ts';
import { cleanText, round } from '../shared/values.ts';
import type { AccountMovement, Period } from './account-movements.ts';
import type { LedgerMovement } from './final-accounts.ts';

export interface InventoryPeriodValues {
  /** Whether any stock has moved by then. */
  available: boolean;
  source: string;
  policy: string;
  opening: number;
  closing: number;
  /** Entered as beginning inventory within the period. */
  beginning: number;
}

export interface InventoryChoice {
  warehouseName?: unknown;
  inventoryPricingPolicy?: unknown;
}

export const DEFAULT_FINAL_ACCOUNT_INVENTORY_PRICING_POLICY = 'average';

type ReadingClient = Pick<SqlServerClient, 'query'>;

// ── values ───────────────────────────────────────────────────────────────────────────────────────────────────

const BEGINNINGS = `SELECT warehouse_name, SUM(value_delta_base) AS value FROM dbo.inventory_cost_movements
WHERE source_type = N'opening' AND posting_date BETWEEN $1 AND $2 AND base_currency_name IN ($3, N'')
GROUP BY warehouse_name;
SELECT TOP (1) id FROM dbo.inventory_cost_movements WHERE posting_date <= $2;`;

export async function getInventoryPeriodValues(
  client: ReadingClient,
  { fromDate, toDate }: Period,
  baseCurrencyName: string,
  choice: InventoryChoice = {},
): Promise<InventoryPeriodValues> {
  const warehouseName = cleanText(choice.warehouseName);
  const policy = cleanText(choice.inventoryPricingPolicy) || DEFAULT_FINAL_ACCOUNT_INVENTORY_PRICING_POLICY;
  const { recordsets } = await client.query(BEGINNINGS, [fromDate, toDate, baseCurrencyName]);
  const [beginnings = [], moved = []] = recordsets;
  const value = (day: string) =>
    getInventoryValuationByPolicy(client, {
      toDate: day,
      baseCurrencyName,
      warehouseName,
      inventoryPricingPolicy: policy,
    });
  const closing = await value(toDate);
  const used = closing.inventoryPricingPolicy;
  const isCarried = !warehouseName && (used === 'average' || used === 'default');
  const available = moved.length > 0;
  return {
    available,
    source: !available ? 'none' : isCarried ? 'inventory_cost_movements' : `inventory-policy:${used}`,
    policy: used,
    opening: fromDate > FIRST_DAY ? (await value(addDays(fromDate, -1))).totalInventoryValue : 0,
    closing: closing.totalInventoryValue,
    beginning: beginnings
      .filter(
        (row) => !warehouseName || normalizeKeyText(row.warehouse_name) === normalizeKeyText(warehouseName),
      )
      .reduce((sum, row) => sum + storedNumber(row.value), 0),
  };
}

// ── rows ─────────────────────────────────────────────────────────────────────────────────────────────────────

const accountNames = {
  '71': 'بضاعة أول المدة',
  '72': 'بضاعة آخر المدة',
  '1241': 'المخزون',
  '21199': 'مقابل بضاعة أول المدة',
} as const;

type StockAccount = keyof typeof accountNames;

/** What the owners have in the stock stands in the final accounts alone: no entry is ever posted there. */
export const isStockCounterpart = ({ accountNumber, accountName }: LedgerMovement): boolean =>
  accountNumber === '21199' && accountName === accountNames['21199'];

function move(amount: number, debited: StockAccount, credited: StockAccount): LedgerMovement[] {
  const value = round(Math.abs(amount));
  if (value <= EPSILON) return [];
  const [debit, credit] = amount > 0 ? [debited, credited] : [credited, debited];
  return [
    { accountNumber: debit, accountName: accountNames[debit], debit: value, credit: 0 },
    { accountNumber: credit, accountName: accountNames[credit], debit: 0, credit: value },
  ];
}

export const buildInventoryPeriodRows = (openingValue: number, closingValue: number): LedgerMovement[] => [
  ...move(openingValue, '71', '1241'),
  ...move(closingValue, '1241', '72'),
];

const balanceOf = (movements: readonly AccountMovement[], ...accountNumbers: string[]): number =>
  movements
    .filter(({ accountNumber }) => accountNumbers.includes(accountNumber))
    .reduce((sum, { debit, credit }) => sum + debit - credit, 0);

/** Raw materials and finished goods: manufacturing posts there what it consumes and spends. */
const heldIn = (movements: readonly AccountMovement[]): number => balanceOf(movements, '12401', '12402');

/** All movements up to the end of the period. What entries have brought into the stock accounts isn't brought in again. */
export function buildInventoryRows(
  { available, opening, closing, beginning }: InventoryPeriodValues,
  movements: readonly AccountMovement[],
): LedgerMovement[] {
  if (!available) return [];
  const entries = movements.filter(({ source, isBefore }) => source !== 'auto' && !isBefore);
  const heldFromStart = heldIn(entries.filter(({ source }) => source === 'opening'));
  const unposted = Math.max(beginning - Math.max(balanceOf(entries, '71'), 0), 0) - heldFromStart;
  const posted = Math.max(Math.min(unposted, balanceOf(entries, '1241')), 0);
  return [
    ...buildInventoryPeriodRows(
      opening - heldIn(movements.filter(({ isBefore }) => isBefore)),
      closing - heldIn(movements),
    ),
    // Stock that no entry has brought in belongs to the owners, as the rest of what they began with.
    ...move(posted, '71', '1241'),
    ...move(unposted - posted, '71', '21199'),
  ];
}
