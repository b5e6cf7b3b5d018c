/** What was paid of every invoice. */

import { isoToDisplayDate } from '../../../shared/dates.ts';
import type { InvoiceBalanceRow, InvoiceSettlementStatus } from '../../../contract/engine-reports.ts';
import { formatAmountFixed2 } from '../../../shared/formats.ts';
import { ask } from '../../bridge.ts';
import type { Column } from '../../controls/table.tsx';
import { describeFailure } from '../../failures.ts';
import { useReport } from '../../kits/report/use-report.ts';
import type { ScreenProps } from '../../routes.ts';
import { ControlWindow } from './control-view.tsx';

const SETTLEMENT_STATUS_LABELS: Record<
  InvoiceSettlementStatus,
  { label: string; tone: 'success' | 'warning' | 'danger' }
> = {
  paid: { label: 'مسدد', tone: 'success' },
  partial: { label: 'مسدد جزئياً', tone: 'warning' },
  unpaid: { label: 'غير مسدد', tone: 'danger' },
};

const statusOf = ({ status }: InvoiceBalanceRow) =>
  Object.hasOwn(SETTLEMENT_STATUS_LABELS, status)
    ? SETTLEMENT_STATUS_LABELS[status]
    : { label: status, tone: 'plain' as const };

const amount = (
  id: string,
  label: string,
  value: (row: InvoiceBalanceRow) => number,
): Column<InvoiceBalanceRow> => ({
  ...{ id, label, kind: 'num', width: 150 },
  value: (row) => formatAmountFixed2(value(row), row.currency_name),
});

const columns: Column<InvoiceBalanceRow>[] = [
  {
    ...{ id: 'invoice', label: 'الفاتورة', kind: 'code', width: 110 },
    value: ({ invoice_number, invoice_id }) => invoice_number || invoice_id,
  },
  { id: 'party', label: 'الطرف', value: ({ party_name }) => party_name || '-' },
  {
    ...{ id: 'date', label: 'التاريخ', kind: 'code', width: 112 },
    value: ({ invoice_date }) => isoToDisplayDate(invoice_date.slice(0, 10)),
  },
  { id: 'currency', label: 'العملة', width: 96, value: ({ currency_name }) => currency_name },
  amount('total', 'الإجمالي', ({ total_foreign }) => total_foreign),
  amount('paid', 'المسدد', ({ paid_foreign }) => paid_foreign),
  amount('remaining', 'المتبقي', ({ remaining_foreign }) => remaining_foreign),
  {
    ...{ id: 'status', label: 'الحالة', width: 110 },
    value: (row) => statusOf(row).label,
    badge: (row) => statusOf(row).tone,
  },
];

async function loadSettlements() {
  const answer = await ask('listInvoiceSettlements', { as: 'balances' });
  if (!answer.ok) throw new Error(describeFailure(answer.error, 'تعذر تحميل البيانات'));
  return { rows: answer.rows, summary: answer.summary };
}

export function SettlementsView({ title, onClose }: ScreenProps & { title: string }) {
  const report = useReport(loadSettlements, 'تعذر تحميل البيانات', { keepsResult: true });
  const summary = report.result?.summary;
  return (
    <ControlWindow
      title={title}
      figures={[
        { label: 'غير مسدد', value: String(summary?.unpaidCount ?? 0) },
        { label: 'مسدد جزئياً', value: String(summary?.partialCount ?? 0) },
        { label: 'مسدد', value: String(summary?.paidCount ?? 0) },
        { label: 'فرق العملة المحقق', value: formatAmountFixed2(summary?.realizedFxBase ?? 0) },
      ]}
      table={{
        title: 'تفاصيل تسوية الفواتير',
        count: `${report.result?.rows.length ?? 0} سجل`,
        columns,
        rowKey: ({ invoice_type, invoice_id }) => `${invoice_type} ${invoice_id}`,
        nothing: 'لا توجد فواتير',
      }}
      report={report}
      onClose={onClose}
    />
  );
}
