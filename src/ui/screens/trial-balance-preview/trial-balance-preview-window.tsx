/** Debit, credit and balance of every account that moved in a period. */

import { accountLabel } from '../../../shared/accounts/accounts.ts';
import type { AccountBalanceRow } from '../../../shared/accounts/trial-balance.ts';
import { ask } from '../../bridge.ts';
import { loadLedgerSourceRows } from '../../kits/report/account-balances.ts';
import { accountColumns, balanceTotals } from '../../kits/report/balance-columns.ts';
import { currencyFact } from '../../kits/report/currency-choice.tsx';
import { ReportWindow, type ReportForm } from '../../kits/report/report-window.tsx';
import { useReport } from '../../kits/report/use-report.ts';
import type { ScreenProps } from '../../routes.ts';
import { readWindowParam } from '../../window-params.ts';

const request = {
  accountId: readWindowParam('accountId'),
  accountNumber: readWindowParam('accountNumber'),
  accountName: readWindowParam('accountName'),
  currencyName: readWindowParam('currencyName'),
};
const label = accountLabel(request) || 'كل الحسابات';

const trialBalance: ReportForm<AccountBalanceRow> = {
  title: 'ميزان المراجعة',
  columns: accountColumns('اسم الحساب'),
  rowKey: ({ id }) => id,
  totals: (rows) => balanceTotals(rows, 'الفرق'),
  print: (period) => ask('printTrialBalancePreview', { accountLabel: label, ...period }),
  labels: { rows: 'ميزان المراجعة', period: 'فترة ميزان المراجعة' },
  texts: { loading: 'جاري تحميل ميزان المراجعة', nothing: 'لا توجد أرصدة ضمن المحددات الحالية' },
};

export default function TrialBalancePreviewWindow({ onClose }: ScreenProps) {
  const report = useReport(
    (how) => loadLedgerSourceRows({ ...request, ...how.period }, how),
    'تعذر قراءة ميزان المراجعة',
  );
  const facts = [
    { label: 'الحساب', value: label },
    currencyFact(request.currencyName, report.result?.currencyName ?? ''),
  ];
  return <ReportWindow {...trialBalance} facts={facts} report={report} onClose={onClose} />;
}
