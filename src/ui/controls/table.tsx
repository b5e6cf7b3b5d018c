/** A table to read and to choose from. It draws only the rows in view, so ten thousand cost no more than fifty. */

import { useVirtualizer, type Range } from '@tanstack/react-virtual';
import {
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from 'react';

import { Button } from './button.tsx';
import { useFigureWidths } from './figure-widths.ts';
import { directionOf } from './reading-direction.ts';
import { Icon, type IconName } from './icon.tsx';
import { DOCUMENT_NUMBER, Num } from './number.tsx';

export interface Column<Row> {
  id: string;
  label: string;
  /** `num` for amounts, quantities and rates; `code` for dates, numbers of documents and codes; `soft` for remarks. */
  kind?: 'num' | 'code' | 'soft';
  /** In pixels, or `amount` for columns above totals. One column without a width takes what is left. */
  width?: number | 'amount';
  value: (row: Row) => string | number;
  /** After the figure, and quieter. */
  unit?: (row: Row) => string;
  /** What the eye looks for in a row: its number, what it comes to. */
  isStrong?: boolean;
  /** The value as a badge of this tone. */
  badge?: (row: Row) => 'success' | 'warning' | 'danger' | 'plain';
  /** A click on the value opens the row. */
  isLink?: boolean;
  /** The column that the user has asked for stands out. */
  isMarked?: boolean;
  /** Before the value. */
  icon?: (row: Row) => IconName;
  /** Beneath the value, smaller: what tells it from its likes. All rows of the table are then higher. */
  note?: (row: Row) => string;
  /** The tooltip, where it isn't the value itself. */
  hint?: (row: Row) => string;
  /** How far the text stands in, in steps. */
  indent?: (row: Row) => number;
  /** Of a column that shows a tree: how deep the row stands, and whether others stand below it. */
  tree?: (row: Row) => { depth: number; hasChildren: boolean };
}

interface TableProps<Row> {
  label: string;
  columns: readonly Column<Row>[];
  rows: readonly Row[];
  rowKey: (row: Row) => string | number;
  /** Rows that stand out: what others come to. */
  isResult?: (row: Row) => boolean;
  /** Rows that begin a part of the table: their first value stands alone, as its title. */
  isSection?: (row: Row) => boolean;
  selectedKey?: string | number | null;
  /** A click or an arrow key chooses a row. */
  onSelect?: (row: Row) => void;
  /** Enter and a double click. */
  onOpen?: (row: Row) => void;
  /** The tooltip that tells what these do. */
  openHint?: (row: Row) => string;
  /** A single click opens too. */
  opensOnClick?: boolean;
  /** The keys begin in the first rows that come. */
  autoFocus?: boolean;
  /** The right button, or the menu key on the chosen row. */
  onMenu?: (row: Row, at: { x: number; y: number }) => void;
  /** For lists that are read again by themselves: rows that come or go above leave those in view where they are. */
  keepsPlace?: boolean;
  /** Those that are drawn now, for whoever reads more about them: of ten thousand rows nobody needs all. */
  onDraw?: (rows: readonly Row[]) => void;
  /** In place of the rows when there are none: an `Empty`. */
  children?: ReactNode;
}

/** Printing asks the table for its rows. */
interface PrintedTable extends HTMLTableElement {
  printedRows?: () => string;
}

const ROW_HEIGHT = 26;
const TALL_ROW_HEIGHT = 44;
const HEAD_HEIGHT = 28;
const ROWS_OUT_OF_VIEW = 10;
/** What a column without a width keeps in a narrow window. The table then scrolls sideways. */
const LEAST_WIDTH = 120;

/** The first row drawn is always the first of a group of five, so that every fifth line stays where it is. */
function rowsToDraw({ startIndex, endIndex, count }: Range): number[] {
  const first = Math.max(0, startIndex - ROWS_OUT_OF_VIEW);
  const start = first - (first % 5);
  const end = Math.min(count, endIndex + 1 + ROWS_OUT_OF_VIEW);
  return Array.from({ length: end - start }, (_, index) => start + index);
}

const Gap = ({ height, columns }: { height: number; columns: number }) =>
  height > 0 && (
    <tbody aria-hidden="true">
      <tr>
        <td colSpan={columns} style={{ blockSize: height, padding: 0, border: 0 }} />
      </tr>
    </tbody>
  );

const escaped = (text: string): string => text.replace(/[&<]/g, (sign) => (sign === '&' ? '&amp;' : '&lt;'));

function classOf<Row>({ kind, isStrong }: Column<Row>, value: string | number): string | undefined {
  const isNegative = kind === 'num' && /^-./.test(String(value));
  const isZero = kind === 'num' && /^0\.0+$/.test(String(value));
  const classes = [kind, isNegative && 'num--negative', isZero && 'num--zero', isStrong && 'report__balance'];
  return classes.filter(Boolean).join(' ') || undefined;
}

function indentOf<Row>({ indent, tree }: Column<Row>, row: Row): number | undefined {
  const steps = tree?.(row).depth ?? indent?.(row);
  return steps === undefined ? undefined : 8 + 22 * Math.max(0, steps);
}

/** Of letters that stay in one line on paper, however long the names beside them are. */
const SHORT_TEXT = 16;

/** Paper gets all rows, as text: drawing twenty thousand would stop every window for seconds. */
function rowsForPaper<Row>(
  { rows, columns, isResult, isSection }: TableProps<Row>,
  totals: Iterable<Element>,
): string {
  const cell = (column: Column<Row>, row: Row) => {
    const value = column.value(row);
    const indent =
      column.tree || column.indent ? ` style="padding-inline-start: ${indentOf(column, row)}px"` : '';
    const whole = column.kind
      ? escaped(String(value))
      : escaped(String(value)).replaceAll(DOCUMENT_NUMBER, '<span class="code">$1</span>');
    const text = directionOf(value) ? `<bdi>${whole}</bdi>` : whole;
    const figure = column.unit ? `<span class="num">${text}</span> ${escaped(column.unit(row))}` : text;
    const shown = column.note ? `<b>${figure}</b><small>${escaped(column.note(row))}</small>` : figure;
    const short = String(value).length <= SHORT_TEXT ? ' data-short=""' : '';
    return `<td class="${classOf(column, value) ?? ''}"${short}${indent}>${shown}</td>`;
  };
  const head = (row: Row) =>
    `<tr${isResult?.(row) ? ' data-result=""' : ''}${row === rows.at(-1) ? ' data-last=""' : ''}>`;
  const section = (row: Row) =>
    `<tr data-section=""><td colspan="${columns.length}">${escaped(String(columns[0]!.value(row)))}</td></tr>`;
  const printed = rows.map((row) =>
    isSection?.(row)
      ? section(row)
      : `${head(row)}${columns.map((column) => cell(column, row)).join('')}</tr>`,
  );
  const end = [...totals].map(({ outerHTML }) => outerHTML).join('');
  if (end) printed.push(`<tr class="report__end"><td colspan="${columns.length}">${end}</td></tr>`);
  return printed.join('');
}

/** The text alone stands in the cell. */
const isPlain = <Row,>({ kind, tree, icon, badge, note, unit }: Column<Row>): boolean =>
  !(kind || tree || icon || badge || note || unit);

/** A text that may be cut, and below it what the whole row tells of itself. A figure leaves that to the row. */
function hintOf<Row>(
  { hint, kind }: Column<Row>,
  row: Row,
  value: string | number,
  whatOpens: string | undefined,
): string | undefined {
  const own = hint?.(row) ?? (typeof value === 'string' && kind !== 'num' ? value : '');
  return own && whatOpens ? `${own}\n${whatOpens}` : own || undefined;
}

function Value<Row>({ column, row, value }: { column: Column<Row>; row: Row; value: string | number }) {
  const sign = column.icon && <Icon name={column.icon(row)} />;
  if (column.badge) {
    return (
      <span className={`badge badge--${column.badge(row)}`}>
        {sign}
        {value}
      </span>
    );
  }
  if (column.note) {
    return (
      <>
        <b dir={directionOf(value)}>{value}</b> <small>{column.note(row)}</small>
      </>
    );
  }
  return (
    <>
      {sign}
      {column.unit ? <Num>{value}</Num> : value}
      {column.unit && <span className="quiet"> {column.unit(row)}</span>}
    </>
  );
}

export function Table<Row>(props: TableProps<Row>) {
  const {
    label,
    columns,
    rows,
    rowKey,
    isResult,
    isSection,
    selectedKey = null,
    onSelect,
    onOpen,
    openHint,
    opensOnClick = false,
    autoFocus = false,
    onMenu,
    keepsPlace = false,
    onDraw,
    children,
  } = props;
  const id = useId();
  const isTall = columns.some(({ note }) => note);
  const rowHeight = isTall ? TALL_ROW_HEIGHT : ROW_HEIGHT;
  const scroll = useRef<HTMLDivElement>(null);
  const table = useRef<PrintedTable>(null);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroll.current,
    estimateSize: () => rowHeight,
    scrollMargin: HEAD_HEIGHT,
    scrollPaddingStart: HEAD_HEIGHT,
    rangeExtractor: rowsToDraw,
  });
  const inView = virtualizer.getVirtualItems();
  const start = inView[0]?.index ?? 0;
  const end = (inView.at(-1)?.index ?? -1) + 1;
  const figureWidths = useFigureWidths(
    columns,
    rows.slice(start, end),
    ({ value }, row) => value(row),
    rowKey,
  );
  // A list that is put together anew holds the same rows: telling them again would draw it again, without an end.
  const told = useRef<readonly Row[]>([]);
  const tellDrawn = useEffectEvent(() => {
    const drawn = rows.slice(start, end);
    if (drawn.length === told.current.length && drawn.every((row, index) => row === told.current[index]))
      return;
    told.current = drawn;
    onDraw?.(drawn);
  });
  useEffect(() => tellDrawn(), [rows, start, end]);
  const selectedIndex = selectedKey === null ? -1 : rows.findIndex((row) => rowKey(row) === selectedKey);

  const listed = useRef(rows);
  const keepPlace = useEffectEvent(() => {
    const before = listed.current;
    listed.current = rows;
    const frame = scroll.current;
    if (!keepsPlace || !frame?.scrollTop || before === rows) return;
    const first = Math.floor(frame.scrollTop / rowHeight);
    const inView = before.slice(first, first + Math.ceil(frame.clientHeight / rowHeight));
    const places = new Map(rows.map((row, index) => [rowKey(row), index]));
    const moves = inView
      .map((row, offset) => (places.get(rowKey(row)) ?? NaN) - first - offset)
      .filter(Number.isFinite)
      .sort((left, right) => left - right);
    // A single row may have gone elsewhere: most of them tell.
    frame.scrollTop += (moves[moves.length >> 1] ?? 0) * rowHeight;
  });
  useLayoutEffect(() => keepPlace(), [rows]);

  // A new choice comes into view; rows that a reload moves don't take the view with them.
  const isListed = selectedIndex >= 0;
  const showSelected = useEffectEvent(() => virtualizer.scrollToIndex(selectedIndex, { align: 'auto' }));
  useLayoutEffect(() => {
    if (isListed) showSelected();
  }, [selectedKey, isListed]);

  const rowsInView = () =>
    Math.max(1, Math.floor((scroll.current!.clientHeight - HEAD_HEIGHT) / rowHeight) - 1);
  const handleKey = (event: KeyboardEvent) => {
    const targets: Partial<Record<string, number>> = {
      ArrowDown: selectedIndex + 1,
      ArrowUp: selectedIndex - 1,
      PageDown: selectedIndex + rowsInView(),
      PageUp: selectedIndex - rowsInView(),
      Home: 0,
      End: rows.length - 1,
    };
    const target = targets[event.key];
    const selected = rows[selectedIndex];
    if (target !== undefined && onSelect && rows.length > 0)
      onSelect(rows[Math.min(rows.length - 1, Math.max(0, target))]!);
    else if (event.key === 'Enter' && onOpen && selected) onOpen(selected);
    else return;
    event.preventDefault();
  };

  const askForMenu = (event: MouseEvent) => {
    if (!onMenu) return;
    event.preventDefault();
    const under = (event.target as Element).closest('tbody > tr');
    const element = under ?? document.getElementById(`${id}-${selectedIndex}`);
    const row = rows[Number(element?.getAttribute('aria-rowindex')) - 2];
    if (!element || !row) return;
    onSelect?.(row);
    const { right, bottom } = element.getBoundingClientRect();
    onMenu(row, under ? { x: event.clientX, y: event.clientY } : { x: right, y: bottom });
  };

  const hasRows = rows.length > 0;
  useEffect(() => {
    if (autoFocus && hasRows) table.current?.focus();
  }, [autoFocus, hasRows]);

  useEffect(() => {
    const { current } = table;
    // What stands after a table of several sheets can't take its last row along to the next one: a row can.
    if (current)
      current.printedRows = () =>
        rowsForPaper(props, current.closest('.panel')?.querySelectorAll(':scope > .totals') ?? []);
  });

  const leastWidths = columns.map(({ id, width = LEAST_WIDTH }) =>
    width === 'amount' ? 'var(--amount-w)' : `${figureWidths[id] ?? width}px`,
  );
  if (rows.length === 0 && children) return children;
  return (
    <div className="scroll" ref={scroll}>
      <table
        ref={table}
        className={isTall ? 'report report--tall' : 'report'}
        role="grid"
        aria-label={label}
        aria-rowcount={rows.length + 1}
        aria-activedescendant={
          selectedIndex >= start && selectedIndex < end ? `${id}-${selectedIndex}` : undefined
        }
        tabIndex={0}
        style={{ minInlineSize: `calc(${leastWidths.join(' + ')})` }}
        onKeyDown={handleKey}
        onContextMenu={askForMenu}
      >
        <colgroup>
          {columns.map(({ id, width }) => (
            <col
              key={id}
              className={width === 'amount' ? 'col-amount' : undefined}
              style={{ inlineSize: width === 'amount' ? undefined : (figureWidths[id] ?? width) }}
            />
          ))}
        </colgroup>
        <thead>
          <tr>
            {columns.map((column) => (
              <th key={column.id} scope="col" data-marked={column.isMarked}>
                {column.label}
              </th>
            ))}
          </tr>
        </thead>
        <Gap height={start * rowHeight} columns={columns.length} />
        <tbody>
          {rows.slice(start, end).map((row, offset) => {
            const index = start + offset;
            const isTitle = isSection?.(row) ?? false;
            const whatOpens = openHint?.(row) || undefined;
            return (
              <tr
                key={rowKey(row)}
                id={`${id}-${index}`}
                title={whatOpens}
                aria-rowindex={index + 2}
                data-section={isTitle || undefined}
                data-result={isResult?.(row) || undefined}
                aria-selected={onSelect && index === selectedIndex}
                onClick={() => {
                  onSelect?.(row);
                  if (opensOnClick) onOpen?.(row);
                }}
                onDoubleClick={() => !opensOnClick && onOpen?.(row)}
              >
                {(isTitle ? columns.slice(0, 1) : columns).map((column) => {
                  const value = column.value(row);
                  return (
                    <td
                      key={column.id}
                      colSpan={isTitle ? columns.length : undefined}
                      className={classOf(column, value)}
                      data-marked={column.isMarked}
                      dir={isPlain(column) ? directionOf(value) : undefined}
                      title={hintOf(column, row, value, whatOpens)}
                      style={{ paddingInlineStart: indentOf(column, row) }}
                    >
                      {column.tree && <Icon name={column.tree(row).hasChildren ? 'folder' : 'file'} />}
                      {column.isLink ? (
                        <Button
                          kind="link"
                          tabIndex={-1}
                          onClick={(event) => event.detail < 2 && onOpen?.(row)}
                          onDoubleClick={(event) => event.stopPropagation()}
                        >
                          {value}
                        </Button>
                      ) : (
                        <Value column={column} row={row} value={value} />
                      )}
                    </td>
                  );
                })}
              </tr>
            );
          })}
        </tbody>
        <Gap height={(rows.length - end) * rowHeight} columns={columns.length} />
      </table>
    </div>
  );
}
