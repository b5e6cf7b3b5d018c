/** Opening stock on paper. */

import type { InvoiceTotals } from '../../../shared/documents/invoice-calculation.ts';
import { formatAmountFixed2 } from '../../../shared/formats.ts';
import { AccountingPrintSheet, type PrintedColumn } from '../../kits/document/print-sheet.tsx';
import type { EntryColumn } from '../../kits/entry-grid/entry-grid.tsx';
import { hasProperty } from '../../kits/stock-lines/stock-line.ts';
import { isFilled, type OpeningLine, type OpeningState } from './opening-form.ts';

interface OpeningSheetProps {
  number: string;
  form: OpeningState;
  columns: readonly EntryColumn<OpeningLine>[];
  totals: InvoiceTotals<OpeningLine>;
}

const kindOf = ({ id, kind }: EntryColumn<OpeningLine>): PrintedColumn['kind'] =>
  id === 'unit' ? 'short' : kind === 'statement' ? undefined : kind;

export function OpeningSheet({ number, form, columns, totals }: OpeningSheetProps) {
  const { pattern, currencyName } = form;
  const cell = (column: EntryColumn<OpeningLine>, line: (typeof totals.rows)[number]) => {
    if (column.id === 'total') return formatAmountFixed2(line.itemTaxNet);
    const text = column.text(line as unknown as OpeningLine);
    return column.kind === 'num' && text ? formatAmountFixed2(text) : text;
  };
  return (
    <AccountingPrintSheet
      title="بضاعة أول مدة"
      documentNumber={number}
      numberLabel="رقم القيد"
      date={form.entryDate}
      metadata={[
        { label: 'المستودع', value: form.warehouseName },
        { label: 'العملة', value: currencyName },
      ]}
      sections={[
        {
          columns: columns.map((column) => ({ label: column.label, kind: kindOf(column) })),
          rows: totals.rows.filter(isFilled).map((line) => columns.map((column) => cell(column, line))),
        },
      ]}
      totals={[
        { label: 'الإجمالي', value: `${formatAmountFixed2(totals.total)} ${currencyName}`, emphasis: true },
      ]}
      notes={form.notes.trim()}
      duplicateCopy={hasProperty(pattern, 'printRepeatedCopy') && form.printCount > 0}
      isReceipt={hasProperty(pattern, 'printReceipt')}
    />
  );
}
