/**
 * Which screen each window shows. The screen `invoice` is the default export of `screens/invoice/invoice-window.tsx`;
 * its code is loaded with the first window that needs it.
 */

import type { ComponentType } from 'react';
import type { WindowRoute } from '../contract/screens.ts';
import { namesOf, type DocumentKind } from '../shared/documents/document-kinds.ts';
import { readWindowParam } from './window-params.ts';

/** What every screen receives, beside the properties that its route gives. */
export interface ScreenProps {
  /** Closes the window. */
  onClose: () => void;
}

interface Route {
  screen: string;
  props?: Record<string, unknown>;
}

const reportType = readWindowParam('reportType') || 'report-material-totals';

/** Tells kinds apart that share a screen. */
const variantOf = (kind: DocumentKind) => ({ variant: namesOf(kind).variant });

const windows: Record<WindowRoute, Route> = {
  provider: { screen: 'sql-server-connection' },
  'create-files': { screen: 'create-files-wizard' },
  'open-database': { screen: 'open-database' },
  password: { screen: 'password' },
  'change-password': { screen: 'change-password' },
  'user-management': { screen: 'user-management' },
  'active-users': { screen: 'active-users' },
  'backup-action': { screen: 'backup-action' },

  'menu-overlay': { screen: 'menu-overlay' },
  'quit-confirm': { screen: 'quit-confirm' },
  'offline-sync-queue': { screen: 'offline-sync-queue' },
  'desktop-shortcuts': { screen: 'desktop-shortcuts' },
  'date-picker': { screen: 'date-picker' },

  'document-patterns': { screen: 'document-patterns' },

  'account-card': { screen: 'account-card' },
  'party-card': { screen: 'party-card' },
  'account-directory': { screen: 'account-directory' },
  'account-picker': { screen: 'account-directory', props: { isPicker: true } },
  'cost-center-directory': { screen: 'cost-center-directory' },
  'cost-center-report': { screen: 'cost-center-report' },
  'cost-center-picker': { screen: 'cost-center-picker' },

  'currency-rates': { screen: 'currency-rates' },
  'currency-editor': { screen: 'currency-rates', props: { isEditor: true } },
  'currency-bulletin': { screen: 'currency-bulletin' },
  'currency-picker': { screen: 'currency-picker' },
  'material-card': { screen: 'material-card' },
  'material-group': { screen: 'material-group-card' },
  'material-group-picker': { screen: 'material-group-picker' },
  'material-picker': { screen: 'material-picker' },
  'material-directory': { screen: 'material-directory' },
  'warehouse-card': { screen: 'warehouse-card' },
  'warehouse-directory': { screen: 'warehouse-directory' },
  'warehouse-picker': { screen: 'warehouse-directory', props: { isPicker: true } },
  'warehouse-stock': { screen: 'warehouse-stock' },

  'purchase-invoice': { screen: 'invoice', props: variantOf('purchase-invoice') },
  'sales-invoice': { screen: 'invoice', props: variantOf('sales-invoice') },
  'return-purchase-invoice': { screen: 'invoice', props: variantOf('return-purchase-invoice') },
  'return-sales-invoice': { screen: 'invoice', props: variantOf('return-sales-invoice') },
  'sales-order-inbox': { screen: 'operations-center' },

  'accounting-control': { screen: 'accounting-control' },
  'balance-rollover': { screen: 'balance-rollover' },

  'journal-entry': { screen: 'voucher-entry' },
  'opening-entry': { screen: 'voucher-entry', props: variantOf('opening-entry') },
  'payment-voucher': { screen: 'voucher-entry', props: { variant: 'payment' } },
  'receipt-voucher': { screen: 'voucher-entry', props: { variant: 'receipt' } },
  'daily-voucher': { screen: 'voucher-entry', props: { variant: 'daily' } },

  'material-statement-selector': { screen: 'material-statement-selector' },
  'material-statement': { screen: 'material-statement' },
  'material-report-selector': { screen: 'material-report-selector', props: { reportType } },
  'material-report': { screen: 'material-report', props: { reportType } },

  'transfer-operation': { screen: 'transfer-operation' },
  'beginning-inventory': { screen: 'beginning-inventory' },
  'manufacturing-operation': { screen: 'manufacturing-operation' },
  'manufacturing-bom-card': { screen: 'manufacturing-bom-card' },
  'manufacturing-bom-directory': { screen: 'manufacturing-bom-directory' },
  'manufacturing-movements-selector': { screen: 'manufacturing-movements-selector' },
  'manufacturing-movements': { screen: 'manufacturing-movements' },

  'ledger-selector': { screen: 'ledger-selector' },
  'trial-balance-selector': { screen: 'trial-balance-selector' },
  'final-account-selector': { screen: 'final-account-selector' },
  'customer-statement': { screen: 'customer-statement-selector' },
  'customer-balances': { screen: 'customer-balances' },
  'account-balances': { screen: 'account-balances' },
  'ledger-preview': { screen: 'ledger-preview' },
  'trial-balance-preview': { screen: 'trial-balance-preview' },
  'final-account-preview': { screen: 'final-account-preview' },

  'file-maintenance': { screen: 'file-maintenance' },
};

export const routes: Readonly<Partial<Record<string, Route>>> = {
  ...windows,
  ...(import.meta.env.DEV && {
    'controls-sheet': { screen: 'controls-sheet' },
    'entry-sheet': { screen: 'entry-sheet' },
  }),
};

type ScreenModule = { default: ComponentType<ScreenProps & Record<string, unknown>> };

const modules = import.meta.glob<ScreenModule>('./screens/*/*-window.tsx');
const developmentModules = import.meta.env.DEV
  ? import.meta.glob<ScreenModule>('./controls/sheet/*-window.tsx')
  : {};

export async function loadScreen({ screen }: Route): Promise<ScreenModule['default'] | null> {
  const load =
    modules[`./screens/${screen}/${screen}-window.tsx`] ??
    developmentModules[`./controls/sheet/${screen}-window.tsx`];
  return load ? (await load()).default : null;
}
