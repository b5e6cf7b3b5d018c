/** Journal entries, the three kinds of vouchers and opening entries take the same steps. Here stands what differs. */
import { DOCUMENT_NUMBERS, type NumberingTarget } from '../../schema/document-numbers.ts';
import type { Table } from '../../schema/engine/form.ts';
import {
  journalEntries,
  journalEntryLines,
  openingEntries,
  openingEntryLines,
} from '../../schema/journal.ts';
import { voucherTypes, type JournalVoucherType } from '../../shared/documents/document-kinds.ts';
import type { VoucherKind } from '../../shared/documents/pattern-snapshots.ts';
import type { EntryRefusals } from './entry-rules.ts';
import { isEditableRow } from './journal-entry-source-policy.ts';

export interface EntryKind {
  kind: 'journal-entry' | 'opening-entry';
  entries: Table;
  lines: Table;
  numbers: NumberingTarget;
  /** Which rows of the table are of this kind, and which of these are changed and deleted here. */
  where: string;
  editable: string;
  refusals: EntryRefusals & { vanished: string };
}

const bothSides = 'لا يمكن أن يكون السطر مدين ودائن في نفس الوقت';

const journalKind = (type: JournalVoucherType): EntryKind => {
  const where = `voucher_type = N'${type}'`;
  return {
    kind: 'journal-entry',
    entries: journalEntries,
    lines: journalEntryLines,
    numbers: DOCUMENT_NUMBERS[type],
    where,
    editable: `${where} AND ${isEditableRow}`,
    refusals: {
      tooFewLines: 'أدخل سطرين على الأقل للقيد',
      bothSides,
      unbalanced: 'القيد غير متوازن: المدين يجب أن يساوي الدائن',
      vanished: 'القيد غير موجود أو مرتبط بمستند أصلي ولا يمكن تعديله من هنا',
    },
  };
};

export const entryKinds: Readonly<Record<VoucherKind, EntryKind>> = {
  journal: journalKind('journal'),
  payment: journalKind('payment'),
  receipt: journalKind('receipt'),
  daily: journalKind('daily'),
  opening: {
    kind: 'opening-entry',
    entries: openingEntries,
    lines: openingEntryLines,
    numbers: DOCUMENT_NUMBERS['opening-entry'],
    where: '1 = 1',
    editable: '1 = 1',
    refusals: {
      tooFewLines: 'أدخل سطرين على الأقل للقيد الافتتاحي',
      bothSides,
      unbalanced: 'القيد الافتتاحي غير متوازن: المدين يجب أن يساوي الدائن',
      vanished: 'The opening entry was deleted or changed by another user',
    },
  },
};

/** Payments and receipts stand in the journal under a name of their own, and are changed in their own windows. */
export const linkedVoucherTypes = (Object.keys(voucherTypes) as JournalVoucherType[]).filter(
  (type) => 'posting' in voucherTypes[type],
);
