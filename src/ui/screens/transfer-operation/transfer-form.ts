/** A transfer while it is typed: from the stored record to the form, and from the form to what is saved. */

import type { TransferForm, TransferOperation } from '../../../contract/stock-document-records.ts';
import { isTypedRatePairReciprocal } from '../../../shared/currencies/currency-rates.ts';
import { todayIsoDate } from '../../../shared/dates.ts';
import { blankRows, mergeWithBlankRows } from '../../../shared/documents/document-grid.ts';
import { formatRate10, formatRateText } from '../../../shared/formats.ts';
import { parseRate } from '../../../shared/numbers.ts';
import { cleanText } from '../../../shared/values.ts';
import { PAR, rateTexts } from '../../kits/document/rate-texts.ts';
import type { DocumentProblem } from '../../kits/document/use-document.ts';
import {
  blankMaterialLine,
  isFilled,
  isMaterialBegun,
  type MaterialLine,
} from '../../kits/stock-lines/stock-line.ts';

export const TRANSFER_ROW_LIMIT = 100;

export interface TransferState {
  fromWarehouseName: string;
  toWarehouseName: string;
  operationDate: string;
  currencyName: string;
  equivalentRate: string;
  exchangeRate: string;
  notes: string;
  lines: readonly MaterialLine[];
}

const blankLines = blankRows(TRANSFER_ROW_LIMIT, blankMaterialLine);

export const blankTransfer = (currencyName: string): TransferState => ({
  fromWarehouseName: '',
  toWarehouseName: '',
  operationDate: todayIsoDate(),
  currencyName,
  ...PAR,
  notes: '',
  lines: blankLines,
});

export const transferState = (transfer: TransferOperation, currencyName: string): TransferState => ({
  fromWarehouseName: transfer.fromWarehouseName,
  toWarehouseName: transfer.toWarehouseName,
  operationDate: transfer.operationDate || todayIsoDate(),
  currencyName: transfer.currencyName || currencyName,
  ...rateTexts(transfer),
  notes: transfer.notes,
  lines: mergeWithBlankRows(
    transfer.rows.map((line) => ({
      ...line,
      materialId: cleanText(line.materialId),
      quantity: formatRateText(line.quantity),
    })),
    blankLines,
  ),
});

export const signatureOf = ({ lines, ...header }: TransferState): string =>
  JSON.stringify({ ...header, lines: lines.filter(isMaterialBegun) });

/** In the order in which faults are told. */
export function checkTransfer(form: TransferState): DocumentProblem | undefined {
  for (const field of ['fromWarehouseName', 'toWarehouseName'] as const) {
    if (form[field].trim() === '') return { message: 'اختر المستودع من بطاقة مستودع', field };
  }
  const inLine = (message: string, { id }: MaterialLine, columnId: string): DocumentProblem => ({
    message,
    grid: 'lines',
    cell: { rowId: id, columnId },
  });
  const begun = form.lines.filter(isMaterialBegun);
  const open = begun.find((line) => !isFilled(line));
  if (open) {
    return inLine('أكمل السطر: المادة والكمية مطلوبة', open, open.item.trim() ? 'quantity' : 'item');
  }
  if (!begun.length) return inLine('أدخل مادة واحدة على الأقل مع الكمية', form.lines[0]!, 'item');
  return isTypedRatePairReciprocal(parseRate(form.equivalentRate), parseRate(form.exchangeRate))
    ? undefined
    : {
        message: 'سعر التعادل وسعر المكافئ يجب أن يكون كل منهما مقلوب الآخر',
        field: 'equivalentRate',
      };
}

export const transferToSave = ({ lines, ...header }: TransferState): TransferForm => ({
  ...header,
  equivalentRate: formatRate10(header.equivalentRate, ''),
  exchangeRate: formatRate10(header.exchangeRate, ''),
  rows: lines.filter(isFilled),
});
