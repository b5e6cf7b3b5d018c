/** The three final accounts as windows name them, and what their selector offers. */

import { FINAL_ACCOUNT_NAMES, type FinalAccountName } from '../../../shared/accounts/trial-balance.ts';
import {
  INVENTORY_VALUATION_POLICY_LABELS,
  type InventoryValuationPolicy,
} from '../../../shared/stock/valuation-policies.ts';
import type { IconName } from '../../controls/icon.tsx';

interface FinalAccountKind {
  type: FinalAccountName;
  rootNumber: string;
  description: string;
  icon: IconName;
  /** Of the chip that names it; the balance sheet has the program's own colour. */
  tone?: 'success' | 'warning';
}

export const FINAL_ACCOUNT_ROOTS: readonly FinalAccountKind[] = [
  {
    type: FINAL_ACCOUNT_NAMES.balanceSheet,
    rootNumber: '00',
    description: 'الأصول والمطاليب وحقوق الملكية',
    icon: 'ledger',
  },
  {
    type: FINAL_ACCOUNT_NAMES.profitLoss,
    rootNumber: '01',
    description: 'الإيرادات والمصاريف وصافي النتيجة',
    icon: 'report',
    tone: 'success',
  },
  {
    type: FINAL_ACCOUNT_NAMES.trading,
    rootNumber: '02',
    description: 'المبيعات والمشتريات ومجمل الربح',
    icon: 'invoice',
    tone: 'warning',
  },
];

export const finalAccountKind = (type: FinalAccountName): FinalAccountKind =>
  FINAL_ACCOUNT_ROOTS.find((kind) => kind.type === type)!;

export const INVENTORY_PRICING_METHODS = Object.keys(
  INVENTORY_VALUATION_POLICY_LABELS,
) as InventoryValuationPolicy[];

export const pricingMethodLabel = (policy: string): string =>
  INVENTORY_VALUATION_POLICY_LABELS[policy as InventoryValuationPolicy] ?? policy;

export const DEFAULT_PRICING_METHOD: InventoryValuationPolicy = 'average';

export const warehouseLabel = (warehouseName: string): string => warehouseName || 'جميع المستودعات';
