/** The seven ways to value stock that final accounts offer. */
import { cleanText } from '../values.ts';

export const INVENTORY_VALUATION_POLICY_LABELS = {
  maximum: 'الأعظمي',
  average: 'الوسطي',
  'last-purchase': 'آخر شراء',
  'last-purchase-net': 'آخر شراء مع الحسميات والإضافات',
  fifo: 'الوارد أولاً الصادر أولاً',
  'layer-average': 'وسطي شرائح',
  default: 'الافتراضي',
} as const;

export type InventoryValuationPolicy = keyof typeof INVENTORY_VALUATION_POLICY_LABELS;

export const INVENTORY_VALUATION_POLICIES: ReadonlySet<string> = new Set(
  Object.keys(INVENTORY_VALUATION_POLICY_LABELS),
);

export function normalizeInventoryValuationPolicy(value: unknown): InventoryValuationPolicy {
  const policy = cleanText(value).toLowerCase();
  return INVENTORY_VALUATION_POLICIES.has(policy) ? (policy as InventoryValuationPolicy) : 'default';
}
