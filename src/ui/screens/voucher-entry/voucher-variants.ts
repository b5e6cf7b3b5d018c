/** What differs between the five kinds of entries that one window shows. */

import type { DocumentPatternType } from '../../../shared/documents/document-patterns.ts';
import type { VoucherKind } from '../../../shared/documents/pattern-snapshots.ts';
import type { DocumentTexts } from '../../kits/document/use-document.ts';

/** Money that comes in or goes out: each line has one side, and the account of the money has the other. */
export interface CashTraits {
  side: 'debit' | 'credit';
  label: string;
  missing: string;
  /** Names the line of the money among those that are saved. */
  rowId: string;
  isFirst: boolean;
  reads: 'getPaymentVoucherCashAccount' | 'getReceiptVoucherCashAccount';
  remembers: 'savePaymentVoucherCashAccount' | 'saveReceiptVoucherCashAccount';
  notRemembered: string;
}

export interface VoucherTraits {
  title: string;
  patternType: DocumentPatternType;
  lists:
    | 'getJournalEntries'
    | 'getPaymentVouchers'
    | 'getReceiptVouchers'
    | 'getDailyVouchers'
    | 'getOpeningEntries';
  saves:
    | 'saveJournalEntry'
    | 'savePaymentVoucher'
    | 'saveReceiptVoucher'
    | 'saveDailyVoucher'
    | 'saveOpeningEntry';
  deletes:
    | 'deleteJournalEntry'
    | 'deletePaymentVoucher'
    | 'deleteReceiptVoucher'
    | 'deleteDailyVoucher'
    | 'deleteOpeningEntry';
  /** Accessible names. */
  header: string;
  lines: string;
  summary: string;
  navigator: string;
  tooFewLines: string;
  unbalanced: string;
  texts: DocumentTexts;
  cash?: CashTraits;
}

interface Words {
  /** "القيد" in sentences about it, "القيود" about all. */
  one: string;
  title?: string;
  all: string;
  /** "لا يوجد … محفوظ لحذفه" */
  any: string;
  /** "هل تريد حفظ …" */
  asked?: string;
}

function textsOf({ one, title = one, all, any, asked = one }: Words) {
  return {
    title,
    header: `بيانات ${one}`,
    lines: `أسطر ${one}`,
    summary: `ملخص ${one}`,
    navigator: `التنقل بين ${all}`,
    texts: {
      readFailed: `تعذر قراءة ${all}`,
      openFailed: `تعذر فتح ${one}`,
      saveFailed: `تعذر حفظ ${one}`,
      deleteFailed: `تعذر حذف ${one}`,
      nothingToDelete: `لا يوجد ${any} محفوظ لحذفه`,
      askToSave: { title: `تأكيد حفظ ${one}`, text: `هل تريد حفظ ${asked} في الملف المفتوح؟` },
      askToEdit: { title: `تأكيد تعديل ${title}`, text: `هل تريد تطبيق التعديلات على ${title}؟` },
      askToDelete: {
        title: `تأكيد حذف ${one}`,
        text: `سيتم حذف ${asked} مع كل أسطره من الملف المفتوح.`,
      },
      deleting: 'جار الحذف من قاعدة بيانات SQL Server',
    },
  };
}

const unbalanced = 'غير متوازن: المدين يجب أن يساوي الدائن';

export const voucherVariants: Record<VoucherKind, VoucherTraits> = {
  journal: {
    ...textsOf({ one: 'القيد', title: 'قيد', all: 'القيود', any: 'قيد', asked: 'هذا القيد' }),
    patternType: 'journal',
    lists: 'getJournalEntries',
    saves: 'saveJournalEntry',
    deletes: 'deleteJournalEntry',
    tooFewLines: 'أدخل سطرين على الأقل للقيد',
    unbalanced: `القيد ${unbalanced}`,
  },
  opening: {
    ...textsOf({ one: 'القيد الافتتاحي', all: 'القيود الافتتاحية', any: 'قيد افتتاحي' }),
    patternType: 'opening',
    lists: 'getOpeningEntries',
    saves: 'saveOpeningEntry',
    deletes: 'deleteOpeningEntry',
    tooFewLines: 'أدخل سطرين على الأقل للقيد الافتتاحي',
    unbalanced: `القيد الافتتاحي ${unbalanced}`,
  },
  payment: {
    ...textsOf({ one: 'سند الدفع', title: 'سند دفع', all: 'سندات الدفع', any: 'سند دفع' }),
    patternType: 'payment',
    lists: 'getPaymentVouchers',
    saves: 'savePaymentVoucher',
    deletes: 'deletePaymentVoucher',
    tooFewLines: 'أدخل سطرا مدينا واحدا على الأقل لسند الدفع',
    unbalanced: 'سند الدفع غير جاهز للحفظ',
    cash: {
      side: 'debit',
      label: 'حساب الدفع',
      missing: 'اختر حساب الدفع',
      rowId: 'payment-cash-account',
      isFirst: false,
      reads: 'getPaymentVoucherCashAccount',
      remembers: 'savePaymentVoucherCashAccount',
      notRemembered: 'تعذر حفظ حساب الدفع',
    },
  },
  receipt: {
    ...textsOf({ one: 'سند القبض', title: 'سند قبض', all: 'سندات القبض', any: 'سند قبض' }),
    patternType: 'receipt',
    lists: 'getReceiptVouchers',
    saves: 'saveReceiptVoucher',
    deletes: 'deleteReceiptVoucher',
    tooFewLines: 'أدخل سطرا دائنا واحدا على الأقل لسند القبض',
    unbalanced: 'سند القبض غير جاهز للحفظ',
    cash: {
      side: 'credit',
      label: 'حساب القبض',
      missing: 'اختر حساب القبض',
      rowId: 'receipt-cash-account',
      isFirst: true,
      reads: 'getReceiptVoucherCashAccount',
      remembers: 'saveReceiptVoucherCashAccount',
      notRemembered: 'تعذر حفظ حساب القبض',
    },
  },
  daily: {
    ...textsOf({ one: 'سند اليومية', title: 'سند يومية', all: 'سندات اليومية', any: 'سند يومية' }),
    patternType: 'journal',
    lists: 'getDailyVouchers',
    saves: 'saveDailyVoucher',
    deletes: 'deleteDailyVoucher',
    tooFewLines: 'أدخل سطرين على الأقل لسند اليومية',
    unbalanced: `سند اليومية ${unbalanced}`,
  },
};
