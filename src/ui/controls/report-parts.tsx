/** The period above a report, its heading on paper and the totals beneath it. */

import { isoToDisplayDate } from '../../shared/dates.ts';
import { Icon, type IconName } from './icon.tsx';
import { Code, Num } from './number.tsx';
import { numberInFoot, usePrintedFoot } from './printed-foot.ts';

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

export interface Fact {
  label: string;
  value: string;
}

export const Facts = ({ facts }: { facts: readonly Fact[] }) =>
  facts.map(({ label, value }) => (
    <p key={label}>
      {label} <b>{value}</b>
    </p>
  ));

/** Of figures that stand for a day instead of a period. */
export const dayFact = (isoDate = ''): Fact => ({ label: 'التاريخ', value: isoToDisplayDate(isoDate) });

interface PrintedHeadProps {
  title: string;
  /** By what the rows were chosen. */
  facts: readonly Fact[];
  period?: ReportPeriodRangeProps;
}

/** What paper says in place of bars and fields. */
export function PrintedHead({ title, facts, period }: PrintedHeadProps) {
  const days = period && [period.fromDate, period.toDate].map(isoToDisplayDate).map(numberInFoot).join(' - ');
  usePrintedFoot([title, days].filter(Boolean).join(' · '));
  return (
    <header className="printhead">
      <div>
        <h1>{title}</h1>
        <Facts facts={facts} />
      </div>
      {period && <ReportPeriodRange {...period} />}
    </header>
  );
}

export interface SummaryItem {
  label: string;
  value: string;
  /** The figure the report is about. */
  emphasis?: boolean;
  tone?: 'profit' | 'loss' | 'neutral';
  icon?: IconName;
  /** The id of the column that it adds up, where totals are placed below the columns. */
  column?: string;
}

interface PlacedColumn {
  id: string;
  /** In pixels, or as a style sheet says it. */
  width?: number | string;
}

const styleOf = (width: number | string): string => {
  if (width === 'amount') return 'var(--amount-w)';
  return typeof width === 'number' ? `${width}px` : width;
};

interface BalanceSummaryFooterProps {
  items: readonly SummaryItem[] | null | undefined;
  ariaLabel?: string;
  /** Beneath the fields of a document instead of a table. */
  isPlain?: boolean;
  /** At the start of the line: what is added up. */
  lead?: string;
  /** Of the table above. Each total then stands below its own, and what adds up none of them at the start. */
  columns?: readonly PlacedColumn[];
  /** Of that table, where it scrolls sideways: its totals go with it. */
  leastWidth?: number;
}

export function BalanceSummaryFooter({
  items,
  ariaLabel = 'ملخص الأرصدة',
  isPlain,
  lead,
  columns,
  leastWidth,
}: BalanceSummaryFooterProps) {
  if (!items?.length) return null;
  const told = { role: 'group', 'aria-label': ariaLabel };
  if (columns) {
    const first = columns.findIndex(({ id }) => items.some(({ column }) => column === id));
    const placed = first < 0 ? [] : columns.slice(first);
    const placeOf = ({ column }: SummaryItem) => placed.findIndex(({ id }) => id === column);
    const widths = placed.map(({ width = 0 }) => styleOf(width));
    return (
      <footer
        {...told}
        className="totals totals--placed"
        style={{
          gridTemplateColumns: ['minmax(0, 1fr)', ...widths].join(' '),
          minInlineSize: leastWidth,
        }}
      >
        <div className="totals__others">
          {items
            .filter((item) => placeOf(item) < 0)
            .map((item) => (
              <Total key={item.label} {...item} />
            ))}
        </div>
        {items
          .filter((item) => placeOf(item) >= 0)
          .map((item) => (
            <Total key={item.label} {...item} place={placeOf(item) + 2} />
          ))}
      </footer>
    );
  }
  return (
    <footer {...told} className={isPlain ? 'totals totals--plain' : 'totals'}>
      {lead && <p className="totals__lead">{lead}</p>}
      {items.map((item) => (
        <Total key={item.label} {...item} />
      ))}
    </footer>
  );
}

const Total = ({ label, value, emphasis, tone, icon, place }: SummaryItem & { place?: number }) => (
  <p
    className={`totals__cell ${emphasis ? 'totals__cell--emphasis' : ''}`}
    data-tone={tone}
    style={{ gridColumn: place }}
  >
    {icon && <Icon name={icon} />}
    {label} <Num as="strong">{value}</Num>
  </p>
);
