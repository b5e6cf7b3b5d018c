/** What the window says of an operation: before it runs, while it does, and once the host has answered. */

import type { FileMaintenanceResult } from '../../../contract/file-maintenance.ts';
import { describeFigures } from '../../../shared/maintenance-figures.ts';
import type {
  FileMaintenanceOperation,
  FileMaintenanceOperationId,
} from '../../../shared/maintenance-operations.ts';
import type { NoticeProps } from '../../controls/status.tsx';
import { describeFailure } from '../../failures.ts';

interface RunTexts {
  /** Of the button that runs it. */
  hint: string;
  running: string;
}

const ownTexts: Partial<Record<FileMaintenanceOperationId, RunTexts>> = {
  'reindex-files': {
    hint: 'إعادة بناء فهارس ملف الشركة المفتوح',
    running: 'جارٍ إعادة فهرسة الملفات. يرجى إبقاء البرنامج مفتوحاً...',
  },
  'audit-file-structure': {
    hint: 'فحص بنية ملف الشركة دون تعديل البيانات',
    running: 'جارٍ تدقيق بنية قاعدة البيانات والملفات المحلية...',
  },
  'update-default-views': {
    hint: 'إعادة إنشاء الجداول الافتراضية التي يديرها مورفان',
    running: 'جارٍ تحديث الجداول الافتراضية لملف الشركة...',
  },
};

export const runTextsOf = ({ id, label }: FileMaintenanceOperation): RunTexts =>
  ownTexts[id] ?? {
    hint: `تشغيل ${label}`,
    running: `جارٍ تشغيل «${label}». يرجى إبقاء البرنامج مفتوحاً...`,
  };

type Answer = ({ ok: true } & FileMaintenanceResult) | { ok: false; canceled?: boolean; error?: string };

/** The minus of a number in an Arabic line would stand behind it. */
const keepSigns = (line: string): string => line.replace(/(?<![\p{L}\d])-\d[\d.]*/gu, '\u2066$&\u2069');

const MOST_ISSUES = 6;
const MOST_DETAILS = 12;

/** Nothing after a clean run: the host has told of it. */
export function describeOutcome(
  operation: FileMaintenanceOperation,
  answer: Answer,
): NoticeProps | undefined {
  const { id, label } = operation;
  if (!answer.ok) {
    if (answer.canceled) return undefined;
    return { text: describeFailure(answer.error, `تعذر تشغيل عملية ${label}.`) };
  }
  return id === 'audit-file-structure' ? describeStructure(answer) : describeNotes(label, answer);
}

function describeStructure({
  healthy,
  issueCount = 0,
  issues = [],
}: FileMaintenanceResult): NoticeProps | undefined {
  if (healthy) return undefined;
  const shown = issues.slice(0, MOST_ISSUES);
  const more = issueCount - shown.length;
  return {
    tone: 'warning',
    text: `اكتمل التدقيق وعُثر على ${issueCount} مشكلة في البنية. لم يتم تغيير أي بيانات.`,
    details: more > 0 ? [...shown, `و${more} مشكلة إضافية...`] : shown,
  };
}

function describeNotes(
  label: string,
  { issueCount = 0, ...result }: FileMaintenanceResult,
): NoticeProps | undefined {
  const { healthy, issues = [], details = issues } = result;
  if (healthy !== false && issueCount <= 0) return undefined;
  // The text has the number of notes, and those of parts would contradict it.
  const figures = describeFigures({ ...result, issueCount: undefined });
  return {
    tone: 'warning',
    text: `اكتملت عملية «${label}» مع ${issueCount || details.length} ملاحظة تحتاج إلى مراجعة.`,
    details: [...details.slice(0, MOST_DETAILS).map(keepSigns), ...figures],
  };
}
