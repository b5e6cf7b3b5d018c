/** Balances as of today, of customers or of all accounts: a list to read and to print. */

import './landscape.css';
import type { AccountBalanceRow } from '../../../shared/accounts/trial-balance.ts';
import { useHostEvent } from '../../bridge.ts';
import { dayFact } from '../../controls/report-parts.tsx';
import type { ScreenProps } from '../../routes.ts';
import { proposedPeriod } from '../../window-params.ts';
import { accountColumns, balanceTotals } from './balance-columns.ts';
import { currencyFact } from './currency-choice.tsx';
import { ReportWindow, type ReportForm } from './report-window.tsx';
import { useReport } from './use-report.ts';

export type Balance = Pick<
  AccountBalanceRow,
  'id' | 'accountNumber' | 'accountName' | 'debit' | 'credit' | 'balance'
>;

export interface Balances {
  rows: readonly Balance[];
  currencyName: string;
  loading?: boolean;
}

/** From the first entry up to today. */
export const untilToday = () => ({ fromDate: '1900-01-01', toDate: proposedPeriod().toDate });

/** Of "أرصدة الزبائن": "لا توجد أرصدة زبائن" and "اسم الزبون". */
export const balancesForm = (title: string, nothing: string, nameLabel: string): ReportForm<Balance> => ({
  title,
  columns: accountColumns(nameLabel),
  rowKey: ({ id }) => id,
  totals: balanceTotals,
  labels: { rows: `جدول ${title}`, totals: `ملخص ${title}`, print: `طباعة ${title}` },
  texts: { loading: `جاري تحميل ${title}`, nothing },
});

interface BalancesWindowProps extends ScreenProps {
  form: ReportForm<Balance>;
  load: (how: { force: boolean }) => Promise<Balances>;
}

export function BalancesWindow({ form, load, onClose }: BalancesWindowProps) {
  const report = useReport(load, `تعذر تحميل ${form.title}`);
  useHostEvent('onAccountingDocumentsChanged', report.follow);
  const facts = [currencyFact('', report.result?.currencyName ?? '')];
  const printedFacts = [dayFact(report.period.toDate)];
  return <ReportWindow {...form} {...{ facts, printedFacts, report, onClose }} hasNoPeriod />;
}
