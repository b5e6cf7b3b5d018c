/** Documents on paper: everything arrives as text, and what is shown on the screen plays no part. */

import { createContext, use, type ReactNode } from 'react';
import { isoToDisplayDate } from '../../../shared/dates.ts';
import { withThousands } from '../../../shared/formats.ts';
import { NumberedText } from '../../controls/number.tsx';
import { numberInFoot, usePrintedFoot } from '../../controls/printed-foot.ts';
import { directionOf } from '../../controls/reading-direction.ts';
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

/** A unit that stands beside its quantity on the screen has a column of its own on paper. */
export const withUnitColumns = <Line,>(columns: readonly EntryColumn<Line>[]): EntryColumn<Line>[] =>
  columns.flatMap((column) =>
    column.unit ? [column, { id: 'unit', label: 'الوحدة', text: column.unit }] : [column],
  );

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
  /** Year-month-day. */
  date?: string;
  metadata?: readonly { label: string; value: string; isNumber?: boolean }[];
  sections?: readonly PrintedSection[];
  totals?: readonly PrintedTotal[];
  notes?: string;
  duplicateCopy?: boolean;
  /** It counts nowhere yet. */
  isDraft?: boolean;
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

/** Whether a stored document is printed with changes that nobody has saved: its number would vouch for them. */
export const Unsaved = createContext(false);

const isEmpty = (value: Cell): boolean => value === '' || value == null;
const orDash = (value: Cell): Cell => (isEmpty(value) ? '-' : value);

/** Cells of the entry grid hold figures as they are typed. */
const asPrinted = (cell: Cell): Cell => (typeof cell === 'string' ? withThousands(cell) : cell);

const headsOf = ({ columns }: PrintedSection): readonly PrintedColumn[] =>
  columns.map((column) => (typeof column === 'string' ? { label: column } : column));

function Value({ column: { kind }, cell }: { column: PrintedColumn; cell: Cell }) {
  const attributes = kind === 'short' ? { 'data-short': true } : { className: kind };
  return (
    <td {...attributes} data-empty={isEmpty(cell) || undefined} dir={kind ? undefined : directionOf(cell)}>
      {kind ? orDash(kind === 'num' ? asPrinted(cell) : cell) : <NumberedText text={String(orDash(cell))} />}
    </td>
  );
}

/** The end of the document is a row of the last table: on the next sheet it takes the last lines and the heads along. */
function Section({ end, ...section }: PrintedSection & { end: ReactNode }) {
  const heads = headsOf(section);
  return (
    <section className="printsheet__section">
      {section.title && <h2>{section.title}</h2>}
      <table>
        <thead>
          <tr>
            <th className="printsheet__no">#</th>
            {heads.map(({ label }, index) => (
              <th key={index}>{label}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {section.rows.map((cells, row) => (
            <tr key={row}>
              <td className="num printsheet__no">{row + 1}</td>
              {cells.map((cell, index) => (
                <Value key={index} column={heads[index]!} cell={cell} />
              ))}
            </tr>
          ))}
          {end && (
            <tr className="printsheet__end">
              <td colSpan={heads.length + 1}>{end}</td>
            </tr>
          )}
        </tbody>
      </table>
    </section>
  );
}

/** So many figures stand beside each other on a roll; of more, three, so that amounts of ten digits have room. */
const FIGURES_OF_RECEIPT = 4;

/** The places of the figures, row by row. What a line comes to is the last one, and stands at the edge. */
function placesOf(figures: number): (number | null)[][] {
  const across = figures > FIGURES_OF_RECEIPT ? 3 : figures;
  const rows = Math.ceil(figures / across);
  const places = Array.from({ length: rows * across }, (_, place) =>
    place < figures - 1 ? place + 1 : null,
  );
  places[places.length - 1] = figures;
  return Array.from({ length: rows }, (_, row) => places.slice(row * across, (row + 1) * across));
}

/** On a roll the name of a line stands above its figures, and these in columns as everywhere. */
function ReceiptSection(section: PrintedSection) {
  const heads = headsOf(section);
  const places = placesOf(heads.length - 1);
  const across = places[0]!.length;
  return (
    <section className="printsheet__section">
      <table>
        <thead>
          <tr>
            <th colSpan={across}>{heads[0]!.label}</th>
          </tr>
          {places.map((row, index) => (
            <tr key={index}>
              {row.map((place, at) => (
                <th key={at}>{place && heads[place]!.label}</th>
              ))}
            </tr>
          ))}
        </thead>
        {section.rows.map((cells, line) => (
          <tbody key={line}>
            <tr>
              <td colSpan={across} className="printsheet__name">
                <span className="num">{line + 1}</span>{' '}
                <bdi dir={directionOf(cells[0]) ?? 'rtl'}>{orDash(cells[0])}</bdi>
              </td>
            </tr>
            {places.map((row, index) => (
              <tr key={index}>
                {row.map((place, at) =>
                  place ? <Value key={at} column={heads[place]!} cell={cells[place]} /> : <td key={at} />,
                )}
              </tr>
            ))}
          </tbody>
        ))}
      </table>
    </section>
  );
}

export function PrintSheet(props: PrintSheetProps) {
  const { title, documentNumber, numberLabel = 'رقم المستند', date, metadata = [], sections = [] } = props;
  const { totals = [], notes, notesLabel = 'البيان', duplicateCopy, isDraft, isReceipt, hasParty } = props;
  usePrintedFoot(`${title} ${numberInFoot(documentNumber ?? '')}`);
  const endsTable = sections.length > 0 && !isReceipt;
  const end = (
    <>
      {(notes || totals.length > 0) && (
        <footer className="printsheet__foot">
          {notes && (
            <p className="printsheet__notes">
              <span className="printsheet__label">{notesLabel}</span>
              <NumberedText text={notes} />
            </p>
          )}
          {totals.length > 0 && (
            <div className="printsheet__totals">
              {totals.map(({ label, value, currencyName, emphasis, tone }, index) => (
                <p key={index} data-emphasis={emphasis || undefined} data-tone={tone}>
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
    </>
  );
  return (
    <article className={`printsheet ${isReceipt ? 'printsheet--receipt' : ''}`} aria-label={`طباعة ${title}`}>
      {duplicateCopy && <p className="printsheet__copy">نسخة مكررة</p>}
      {isDraft && <p className="printsheet__copy">مسودة</p>}
      {use(Unsaved) && <p className="printsheet__copy">فيه تعديلات لم تُحفظ</p>}
      <header className="printsheet__head">
        <div>
          {props.lead}
          <h1 className="printsheet__title">{title}</h1>
        </div>
        <dl className="printsheet__number">
          <dt>{numberLabel}</dt>
          <dd className="code">{orDash(documentNumber)}</dd>
          <dt>التاريخ</dt>
          <dd className="code">{orDash(isoToDisplayDate(date))}</dd>
        </dl>
      </header>
      {metadata.length > 0 && (
        <dl className="printsheet__facts">
          {metadata.map(({ label, value, isNumber }, index) => (
            <div key={label} data-party={(hasParty && index === 0) || undefined}>
              <dt>{label}</dt>
              <dd className={isNumber ? 'num' : undefined} dir={isNumber ? undefined : directionOf(value)}>
                {orDash(value)}
              </dd>
            </div>
          ))}
        </dl>
      )}
      {sections.map((section, index) =>
        isReceipt ? (
          <ReceiptSection key={index} {...section} />
        ) : (
          <Section key={index} {...section} end={index === sections.length - 1 && end} />
        ),
      )}
      {!endsTable && end}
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
