/** The period above a report and the totals beneath it. */

import { isoToDisplayDate } from '../../shared/dates.ts';
import { Code, Num } from './number.tsx';

interface ReportPeriodRangeProps {
  fromDate: string;
  toDate: string;
  ariaLabel?: string;
}

export function ReportPeriodRange({ fromDate, toDate, ariaLabel = 'فترة التقرير' }: ReportPeriodRangeProps) {
  const [from, to] = [isoToDisplayDate(fromDate), isoToDisplayDate(toDate)];
  return (
    <p role="group" aria-label={`${ariaLabel}: من ${from} إلى ${to}`}>
      من <Code as="b">{from}</Code> إلى <Code as="b">{to}</Code>
    </p>
  );
}

export interface SummaryItem {
  label: string;
  value: string;
  /** The figure the report is about. */
  emphasis?: boolean;
  tone?: 'profit' | 'loss' | 'neutral';
}

interface BalanceSummaryFooterProps {
  items: readonly SummaryItem[] | null | undefined;
  ariaLabel?: string;
  /** Beneath the fields of a document instead of a table. */
  isPlain?: boolean;
}

export function BalanceSummaryFooter({
  items,
  ariaLabel = 'ملخص الأرصدة',
  isPlain,
}: BalanceSummaryFooterProps) {
  if (!items?.length) return null;
  return (
    <footer className={isPlain ? 'totals totals--plain' : 'totals'} role="group" aria-label={ariaLabel}>
      {items.map(({ label, value, emphasis, tone }) => (
        <p
          key={label}
          className={`totals__cell ${emphasis ? 'totals__cell--emphasis' : ''}`}
          data-tone={tone}
        >
          {label} <Num as="strong">{value}</Num>
        </p>
      ))}
    </footer>
  );
}
