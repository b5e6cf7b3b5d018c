/** Accounting reports: a selector asks for the filters, a preview shows the report with them. */
import type { WindowRoute } from '../../../contract/screens.ts';
import { accountLabel } from '../../../shared/accounts/accounts.ts';
import { classifyFinalAccountName } from '../../../shared/accounts/trial-balance.ts';
import { INVENTORY_VALUATION_POLICIES } from '../../../shared/stock/valuation-policies.ts';
import { cleanText } from '../../../shared/values.ts';
import { defineWindow, type WindowForm } from '../form.ts';
import { flag, readFields } from './parts.ts';

export const accountingReportForms = {
  'ledger-selector': { title: 'دفتر الأستاذ', size: [660, 320], minimum: [560, 290] },
  'trial-balance-selector': {
    title: 'ميزان المراجعة',
    size: [820, 280],
    minimum: [720, 250],
  },
  'final-account-selector': defineWindow({
    request: ({ accountType }) => ({ accountType: classifyFinalAccountName(accountType) }),
    title: 'خيارات الحسابات الختامية',
    size: [790, 650],
    minimum: [720, 590],
    backdrop: '#f3f6f8',
    again: 'reload',
  }),
  'customer-statement': { title: 'كشف حساب زبون', size: [640, 260], minimum: [560, 230] },
  'customer-balances': { title: 'أرصدة الزبائن', size: [900, 560], minimum: [800, 460] },
  'account-balances': { title: 'أرصدة الحسابات', size: [900, 560], minimum: [800, 460] },

  'ledger-preview': defineWindow({
    request: (argument) => ({
      ...accountAndPeriod(argument),
      ...readFields(argument, 'customerId', 'customerNumber', 'customerName'),
      showInvoiceDetails: flag(argument.showInvoiceDetails),
      ownMovements: argument.ownMovements === true ? '1' : '',
      sources: sourceList(argument.sources),
    }),
    title: (request) => ['دفتر الأستاذ', accountLabel(request)].filter(Boolean).join(' - '),
    size: [1180, 760],
    minimum: [960, 620],
    maximized: true,
    instance: () => null,
  }),
  'trial-balance-preview': defineWindow({
    request: (argument) => ({ ...accountAndPeriod(argument), sources: sourceList(argument.sources) }),
    title: 'ميزان المراجعة',
    size: [1180, 760],
    minimum: [960, 620],
    maximized: true,
    again: 'reload',
  }),
  'final-account-preview': defineWindow({
    request: (argument) => ({
      ...readFields(argument, 'fromDate', 'toDate', 'warehouseName'),
      accountType: classifyFinalAccountName(argument.accountType),
      inventoryPricingPolicy: pricingPolicy(cleanText(argument.inventoryPricingPolicy)),
      sources: sourceList(argument.sources),
    }),
    title: ({ accountType }) => accountType,
    size: [1180, 760],
    minimum: [960, 620],
    maximized: true,
    instance: ({ accountType }) => accountType,
    again: 'reload',
  }),
} satisfies Partial<Record<WindowRoute, WindowForm>>;

const accountAndPeriod = (argument: Record<string, unknown>) =>
  readFields(
    argument,
    'fromDate',
    'toDate',
    'accountId or id',
    'accountNumber',
    'accountName',
    'currencyName',
  );

/** Callers send a list, or its ids with commas between them. */
const sourceList = (sources: unknown): string =>
  (Array.isArray(sources) ? sources : cleanText(sources).split(',')).map(cleanText).filter(Boolean).join(',');

const pricingPolicy = (policy: string): string =>
  INVENTORY_VALUATION_POLICIES.has(policy) ? policy : 'average';
