/** Documents on paper: everything arrives as text, and what is shown on the screen plays no part. */

import type { ReactNode } from 'react';
import { withThousands } from '../../../shared/formats.ts';
import type { EntryColumn } from '../entry-grid/entry-grid.tsx';

type Cell = string | number | null | undefined;

export interface PrintedColumn {
  label: string;
  /** As in tables; `short` texts stay in one line. */
  kind?: 'num' | 'code' | 'short';
}

/** The columns of a grid, as its document prints them. */
export const printedColumns = <Line,>(columns: readonly EntryColumn<Line>[]): PrintedColumn[] =>
  columns.map(({ id, label, kind }) => ({
    label,
    kind: id === 'unit' ? 'short' : kind === 'statement' ? undefined : kind,
  }));

export interface PrintedSection {
  title?: string;
  columns: readonly (string | PrintedColumn)[];
  rows: readonly (readonly Cell[])[];
}

export interface PrintedTotal {
  label: string;
  value: string;
  currencyName?: string;
  emphasis?: boolean;
  tone?: 'danger';
}

export interface PrintedDocument {
  title: string;
  documentNumber?: string;
  numberLabel?: string;
  date?: string;
  metadata?: readonly { label: string; value: string; isNumber?: boolean }[];
  sections?: readonly PrintedSection[];
  totals?: readonly PrintedTotal[];
  notes?: string;
  duplicateCopy?: boolean;
  /** On a roll of 80 mm instead of A4. */
  isReceipt?: boolean;
}

interface PrintSheetProps extends PrintedDocument {
  /** The first of the details is whom the document is for. */
  hasParty?: boolean;
  notesLabel?: string;
  /** Above the title. */
  lead?: ReactNode;
  children?: ReactNode;
}

const orDash = (value: Cell): Cell => (value === '' || value == null ? '-' : value);

/** Cells of the entry grid hold figures as they are typed. */
const asPrinted = (cell: Cell): Cell => (typeof cell === 'string' ? withThousands(cell) : cell);

const attributesOf = ({ kind }: PrintedColumn) =>
  kind === 'short' ? { 'data-short': true } : { className: kind };

function Section({ title, columns, rows }: PrintedSection) {
  const heads = columns.map((column) => (typeof column === 'string' ? { label: column } : column));
  return (
    <section className="printsheet__section">
      {title && <h2>{title}</h2>}
      <table>
        <thead>
          <tr>
            <th>#</th>
            {heads.map(({ label }, index) => (
              <th key={index}>{label}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((cells, row) => (
            <tr key={row}>
              <td className="num">{row + 1}</td>
              {cells.map((cell, index) => (
                <td key={index} {...attributesOf(heads[index]!)}>
                  {orDash(heads[index]!.kind === 'num' ? asPrinted(cell) : cell)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </section>
  );
}

export function PrintSheet(props: PrintSheetProps) {
  const { title, documentNumber, numberLabel = 'رقم المستند', date, metadata = [], sections = [] } = props;
  const { totals = [], notes, notesLabel = 'البيان', duplicateCopy, isReceipt, hasParty } = props;
  return (
    <article className={`printsheet ${isReceipt ? 'printsheet--receipt' : ''}`} aria-label={`طباعة ${title}`}>
      {duplicateCopy && <p className="printsheet__copy">نسخة مكررة</p>}
      <header className="printsheet__head">
        <div>
          {props.lead}
          <h1 className="printsheet__title">{title}</h1>
        </div>
        <dl className="printsheet__number">
          <dt>{numberLabel}</dt>
          <dd className="code">{orDash(documentNumber)}</dd>
          <dt>التاريخ</dt>
          <dd className="code">{orDash(date)}</dd>
        </dl>
      </header>
      {metadata.length > 0 && (
        <dl className="printsheet__facts">
          {metadata.map(({ label, value, isNumber }, index) => (
            <div key={label} data-party={(hasParty && index === 0) || undefined}>
              <dt>{label}</dt>
              <dd className={isNumber ? 'num' : undefined}>{orDash(value)}</dd>
            </div>
          ))}
        </dl>
      )}
      {sections.map((section, index) => (
        <Section key={index} {...section} />
      ))}
      {(notes || totals.length > 0) && (
        <footer className="printsheet__foot">
          {notes && (
            <p className="printsheet__notes">
              <span className="printsheet__label">{notesLabel}</span>
              {notes}
            </p>
          )}
          {totals.length > 0 && (
            <div className="printsheet__totals">
              {totals.map(({ label, value, currencyName, emphasis, tone }) => (
                <p key={label} data-emphasis={emphasis || undefined} data-tone={tone}>
                  {label}{' '}
                  <span className="money">
                    <span className="num">{value}</span> {currencyName}
                  </span>
                </p>
              ))}
            </div>
          )}
        </footer>
      )}
      {props.children}
    </article>
  );
}

/** What a firm keeps itself: transfers, opening stock, manufacturing, entries and vouchers. */
export function AccountingPrintSheet(printed: PrintedDocument) {
  return (
    <PrintSheet {...printed} lead={<small>مورفان للمحاسبة</small>}>
      <div className="printsheet__signs" aria-hidden="true">
        <span>أعدّها</span>
        <span>راجعها</span>
        <span>اعتمدها</span>
      </div>
    </PrintSheet>
  );
}
