/** The window of a report: its period and tools, the rows, what they come to, and the same on paper. */

import { useDeferredValue, useMemo, useRef, useState, type CSSProperties, type ReactNode } from 'react';
import type { BridgeResult } from '../../../contract/forms.ts';
import { baseDecimals } from '../../../shared/currencies/decimals.ts';
import { foldText } from '../../../shared/lookup.ts';
import type { ReportPeriod } from '../../../shared/report-period.ts';
import { Button } from '../../controls/button.tsx';
import type { IconName } from '../../controls/icon.tsx';
import { tellUser } from '../../controls/questions.tsx';
import {
  BalanceSummaryFooter,
  Facts,
  PrintedHead,
  ReportPeriodRange,
  type Fact,
  type SummaryItem,
} from '../../controls/report-parts.tsx';
import { Empty, StatusLine } from '../../controls/status.tsx';
import { Table, type Column } from '../../controls/table.tsx';
import { Window, type WindowProps } from '../../controls/window.tsx';
import { describeFailure } from '../../failures.ts';
import { SearchInput } from '../search-bar.tsx';
import type { Report } from './use-report.ts';

export interface ReportForm<Row> {
  title: string;
  /** What the report is, for paper, where the title names only its subject. */
  printedName?: string;
  icon?: IconName;
  /** Account, currency: in the bar, and above the printed rows. */
  facts?: readonly Fact[];
  columns: readonly Column<Row>[];
  rowKey: (row: Row) => string | number;
  /** Rows that stand out: what the others come to. */
  isResult?: (row: Row) => boolean;
  /** Rows that begin a part of the report, with its title alone. */
  isSection?: (row: Row) => boolean;
  /** Read across, from the name to the amount: never wider than a page. Its last column tells where figures come from. */
  isStatement?: boolean;
  /** Enter and a double click. */
  onOpen?: (row: Row) => void;
  /** The tooltip that tells what these do. */
  openHint?: (row: Row) => string;
  /** Over all rows, whatever is searched. */
  totals?: (rows: readonly Row[]) => SummaryItem[];
  /** Over those that the search has found instead. */
  totalsFollowSearch?: boolean;
  /** Each total below the column that it names, wherever that stands. Others end with the columns that they add up. */
  placesTotals?: boolean;
  /** A report that is neither read again nor printed. */
  hideTools?: boolean;
  search?: { placeholder: string; texts: (row: Row) => readonly unknown[] };
  /** Writes a PDF; without it the page prints itself. */
  print?: (period: ReportPeriod) => Promise<BridgeResult | { ok: false; error?: string; canceled?: boolean }>;
  labels: {
    rows: string;
    totals?: string;
    period?: string;
    tools?: string;
    facts?: string;
    refresh?: string;
    print?: string;
  };
  texts: { loading: string; nothing: string; notFound?: string };
}

interface ReportWindowProps<Row> extends ReportForm<Row> {
  report: Report<{ rows: readonly Row[] }>;
  /** Its figures belong to a day, or to no time at all. */
  hasNoPeriod?: boolean;
  onClose: () => void;
  /** Before everything else in the bar. */
  lead?: ReactNode;
  /** What the bar says in another way, or not at all: a field that chooses, the day of the figures. */
  printedFacts?: ReportForm<Row>['facts'];
  backdrop?: WindowProps['backdrop'];
  /** Below the totals: what they come to with that which isn't listed. */
  closing?: readonly SummaryItem[];
  /** Further tools. */
  children?: ReactNode;
}

export function ReportWindow<Row>(props: ReportWindowProps<Row>) {
  const {
    title,
    printedName,
    icon,
    facts = [],
    columns,
    rowKey,
    isResult,
    isSection,
    onOpen,
    openHint,
  } = props;
  const { totals, search, print, lead, printedFacts = [], backdrop } = props;
  const { placesTotals = false, totalsFollowSearch = false, hideTools = false, isStatement = false } = props;
  const { labels, texts, report, hasNoPeriod = false, closing, onClose, children } = props;
  const period = hasNoPeriod ? undefined : report.period;
  const rows = report.result?.rows ?? noRows;
  const [searched, setSearched] = useState('');
  const [selectedKey, setSelectedKey] = useState<string | number | null>(null);
  const panel = useRef<HTMLElement>(null);
  const shown = useFoundRows(rows, useDeferredValue(searched), search?.texts);
  const summed = totalsFollowSearch ? shown : rows;
  const summary = useMemo(() => (summed.length > 0 ? totals?.(summed) : null), [summed, totals]);

  const amountWidth = useMemo(() => fitAmounts(rows, columns, summary), [rows, columns, summary]);

  const isLoading = report.status === 'loading';
  const nothing = rows.length > 0 ? texts.notFound : report.message || texts.nothing;
  return (
    <Window title={title} icon={icon} backdrop={backdrop} onClose={onClose}>
      <div className="commandbar">
        {lead}
        {period && <ReportPeriodRange {...period} ariaLabel={labels.period} />}
        {!hideTools && (
          <div className="commandbar__group" role="group" aria-label={labels.tools ?? 'أدوات التقرير'}>
            <Button icon="refresh" disabled={isLoading} onClick={report.refresh} aria-label={labels.refresh}>
              تحديث
            </Button>
            <PrintButton
              label={labels.print}
              disabled={shown.length === 0 || (isLoading && !print)}
              print={print && (() => print(report.period))}
            />
            {children}
          </div>
        )}
        {search && (
          <SearchInput
            search={searched}
            onSearch={setSearched}
            placeholder={search.placeholder}
            canClear
            onDown={() => {
              if (!shown.some((row) => rowKey(row) === selectedKey) && shown[0])
                setSelectedKey(rowKey(shown[0]));
              const table = panel.current?.querySelector('table');
              table?.focus();
              return table != null;
            }}
          />
        )}
        <div
          className="commandbar__group commandbar__end"
          role={labels.facts && 'group'}
          aria-label={labels.facts}
        >
          {isLoading && rows.length > 0 && (
            <StatusLine state="loading" message="هذه أرقام سابقة، والجديدة قيد القراءة" />
          )}
          <Facts facts={facts} />
        </div>
      </div>
      <PrintedHead
        title={printedName && printedName !== title ? `${printedName}: ${title}` : title}
        facts={[
          ...facts,
          ...printedFacts,
          ...(searched ? [{ label: 'بحث', value: searched }] : []),
          ...(isLoading && rows.length > 0 ? [{ label: 'تنبيه', value: 'أرقام سابقة' }] : []),
        ]}
        period={period && { ...period, ariaLabel: labels.period }}
      />
      <div className="window__body">
        <section
          className={`panel ${isStatement ? 'panel--statement' : 'panel--grow'}`}
          ref={panel}
          style={amountWidth as CSSProperties}
        >
          <Table
            label={labels.rows}
            columns={columns}
            rows={shown}
            rowKey={rowKey}
            isResult={isResult}
            isSection={isSection}
            selectedKey={selectedKey}
            onSelect={(row) => setSelectedKey(rowKey(row))}
            onOpen={onOpen}
            openHint={openHint}
            autoFocus={!search}
            keepsPlace
          >
            <Empty icon={icon ?? 'report'} loading={isLoading && rows.length === 0}>
              {isLoading && rows.length === 0 ? texts.loading : (nothing ?? texts.nothing)}
            </Empty>
          </Table>
          <BalanceSummaryFooter
            items={summary}
            ariaLabel={labels.totals}
            lead={searched && !totalsFollowSearch ? 'مجموع كل السطور، لا نتائج البحث وحدها' : undefined}
            columns={placesTotals ? columns : undefined}
          />
          <BalanceSummaryFooter items={closing} ariaLabel="الرصيد مع ما قبل الفترة" />
        </section>
      </div>
    </Window>
  );
}

const noRows: readonly never[] = [];

/** How many signs the largest figure has, for the panel around them: in pounds or liras they have fifteen digits. Totals have most, and stand alone for all rows; one of these may have a minus. */
export function fitAmounts<Row>(
  rows: readonly Row[],
  columns: readonly Column<Row>[],
  summary: readonly SummaryItem[] | null | undefined,
): object {
  const amounts = columns.filter(({ width }) => width === 'amount');
  const texts = summary
    ? summary.map(({ value }) => value)
    : tellingRows(rows).flatMap((row) => amounts.map((column) => String(column.value(row))));
  const longest = (part: (text: string) => string) =>
    texts.reduce((length, text) => Math.max(length, part(text).length), 0);
  // Where some rows speak for all, the largest figure may be another one than that with most decimals.
  const signs =
    summary || rows.length <= TELLING_ROWS
      ? longest((text) => text)
      : longest((text) => text.replace(/\..*/, '')) + longest((text) => /\..*/.exec(text)?.[0] ?? '');
  return { '--amount-signs': signs + 1 };
}

const TELLING_ROWS = 1000;

/** To write out 60,000 figures takes a quarter of a second: the first rows show the decimals, and the largest figures their digits. */
function tellingRows<Row>(rows: readonly Row[]): readonly Row[] {
  if (rows.length <= TELLING_ROWS) return rows;
  const largest = new Map<string, { row: Row; size: number }>();
  for (const row of rows) {
    for (const name in row) {
      const value = row[name];
      if (typeof value !== 'number') continue;
      const size = Math.abs(value);
      const known = largest.get(name);
      if (!known) largest.set(name, { row, size });
      else if (size > known.size) Object.assign(known, { row, size });
    }
  }
  return [...rows.slice(0, TELLING_ROWS), ...[...largest.values()].map(({ row }) => row)];
}

/** Each row is folded once, with the first letter that is typed: 20,000 rows take longer than a key may. */
function useFoundRows<Row>(
  rows: readonly Row[],
  search: string,
  texts: ((row: Row) => readonly unknown[]) | undefined,
): readonly Row[] {
  const query = foldFigures(search);
  const isSearching = query !== '' && texts !== undefined;
  const folded = useMemo(
    () => (isSearching ? rows.map((row) => foldFigures(texts(row).join('\n'))) : []),
    [rows, texts, isSearching],
  );
  return useMemo(
    () => (isSearching ? rows.filter((_, index) => folded[index]!.includes(query)) : rows),
    [rows, folded, isSearching, query],
  );
}

/** "1,500" and "١٥٠٠" are one amount. */
const foldFigures = (text: string): string => foldText(text).replaceAll(',', '');

/** What a search finds an amount by: also as it is shown. */
export const amountTexts = (amount: number): string => `${amount}\n${amount.toFixed(baseDecimals())}`;

interface PrintButtonProps {
  label: string | undefined;
  disabled: boolean;
  print: (() => ReturnType<NonNullable<ReportForm<never>['print']>>) | undefined;
}

function PrintButton({ label = 'طباعة', disabled, print }: PrintButtonProps) {
  const [isPrinting, setPrinting] = useState(false);
  const write = async () => {
    if (!print) return window.print();
    setPrinting(true);
    const answer = await print();
    setPrinting(false);
    if (answer.ok || ('canceled' in answer && answer.canceled)) return;
    await tellUser('تعذرت الطباعة', describeFailure(answer.error, 'تعذر إنشاء ملف PDF'), 'error');
  };
  return (
    <Button
      icon="print"
      busy={isPrinting}
      disabled={disabled}
      aria-label={label}
      onClick={() => void write()}
    >
      طباعة
    </Button>
  );
}
