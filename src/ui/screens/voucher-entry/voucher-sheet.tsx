/** The entry on paper, with the line of the money that payments and receipts are stored with. */

import { counterAccountOfLine } from '../../../shared/documents/journal-lines.ts';
import { formatAmount, formatAmountFixed2 } from '../../../shared/formats.ts';
import { parseAmount } from '../../../shared/numbers.ts';
import { AccountingPrintSheet, type PrintedColumn } from '../../kits/document/print-sheet.tsx';
import { rowsToSave } from './voucher-rows.ts';
import type { VoucherState, VoucherTotals } from './voucher-state.ts';
import type { VoucherTraits } from './voucher-variants.ts';

interface VoucherSheetProps {
  traits: VoucherTraits;
  number: string;
  form: VoucherState;
  totals: VoucherTotals;
  baseCurrency: string;
  sourceNumber: string | undefined;
  isDraft: boolean;
}

const columns: (string | PrintedColumn)[] = [
  'الحساب',
  'مركز الكلفة',
  { label: 'مدين', kind: 'num' },
  { label: 'دائن', kind: 'num' },
  { label: 'العملة', kind: 'short' },
  'البيان',
];

export function VoucherSheet({
  traits,
  number,
  form,
  totals,
  baseCurrency,
  sourceNumber,
  isDraft,
}: VoucherSheetProps) {
  const { cash, title } = traits;
  const currencyName = totals.currencyName || baseCurrency;
  const money = (amount: number) => ({ value: formatAmountFixed2(amount, currencyName), currencyName });
  const rows = rowsToSave(form, cash).rows.map((row, index) => ({ ...row, id: index + 1 }));
  return (
    <AccountingPrintSheet
      title={title}
      documentNumber={number}
      numberLabel="رقم السند"
      date={form.entryDate}
      metadata={[
        { label: 'العملة', value: form.currencyName },
        ...(cash ? [{ label: cash.label, value: form.cashAccountName }] : []),
        ...(sourceNumber ? [{ label: 'المستند الأصلي', value: sourceNumber }] : []),
      ]}
      sections={[
        {
          columns: cash ? columns : [...columns, 'الحساب المقابل'],
          rows: rows.map((row) => [
            row.account,
            row.costCenter,
            formatAmount(parseAmount(row.debit), row.currencyName),
            formatAmount(parseAmount(row.credit), row.currencyName),
            row.currencyName,
            row.description?.trim() || form.description.trim(),
            ...(cash ? [] : [row.counterAccount || counterAccountOfLine(rows, row.id)]),
          ]),
        },
      ]}
      totals={[
        { label: 'إجمالي المدين', ...money(totals.debit) },
        { label: 'إجمالي الدائن', ...money(totals.credit) },
        {
          label: totals.isReady ? 'القيد متوازن' : 'الفرق',
          ...money(Math.abs(totals.difference)),
          emphasis: true,
          ...(!totals.isReady && { tone: 'danger' }),
        },
      ]}
      notes={form.description.trim()}
      isDraft={isDraft}
    />
  );
}
