import { expect, test } from 'vitest';
import {
  FILE_MAINTENANCE_OPERATIONS,
  type FileMaintenanceOperationId,
} from '../../../shared/maintenance-operations.ts';
import { describeOutcome } from './run-texts.ts';

const lines = (count: number) => Array.from({ length: count }, (_, index) => `سطر ${index + 1}`);
const audit = (issueCount: number) =>
  `اكتمل التدقيق وعُثر على ${issueCount} مشكلة في البنية. لم يتم تغيير أي بيانات.`;
const notes = (count: number) => `اكتملت عملية «تدقيق الملفات» مع ${count} ملاحظة تحتاج إلى مراجعة.`;

type Row = [
  name: string,
  id: FileMaintenanceOperationId,
  answer: Parameters<typeof describeOutcome>[1],
  expected: ReturnType<typeof describeOutcome>,
];

test.each<Row>([
  ['a sound structure', 'audit-file-structure', { ok: true, healthy: true, issueCount: 0 }, undefined],
  [
    'more faults of the structure than are shown',
    'audit-file-structure',
    { ok: true, healthy: false, issueCount: 10, issues: lines(10) },
    { tone: 'warning', text: audit(10), details: [...lines(6), 'و4 مشكلة إضافية...'] },
  ],
  [
    'all faults of the structure',
    'audit-file-structure',
    { ok: true, healthy: false, issueCount: 6, issues: lines(6) },
    { tone: 'warning', text: audit(6), details: lines(6) },
  ],
  [
    'a faulty structure without a count',
    'audit-file-structure',
    { ok: true, healthy: false },
    { tone: 'warning', text: audit(0), details: [] },
  ],
  [
    'more notes than are shown',
    'audit-files',
    { ok: true, issueCount: 3, details: lines(20) },
    { tone: 'warning', text: notes(3), details: lines(12) },
  ],
  [
    'notes without a count',
    'audit-files',
    { ok: true, healthy: false, details: lines(5) },
    { tone: 'warning', text: notes(5), details: lines(5) },
  ],
  [
    'what the structure still lacks after an update',
    'audit-files',
    { ok: true, healthy: false, issues: lines(2) },
    { tone: 'warning', text: notes(2), details: lines(2) },
  ],
  [
    'a negative number, and a code that is none',
    'audit-files',
    { ok: true, issueCount: 1, details: ['M-3 = -2.5'] },
    { tone: 'warning', text: notes(1), details: ['M-3 = \u2066-2.5\u2069'] },
  ],
  [
    'what was changed beside the notes',
    'audit-previous-year-item-prices',
    {
      ...{ ok: true, issueCount: 1, details: lines(1) },
      ...{ updatedMaterialCount: 2, part: { issueCount: 5 } },
    },
    {
      tone: 'warning',
      text: 'اكتملت عملية «تدقيق أسعار المواد من السنة السابقة» مع 1 ملاحظة تحتاج إلى مراجعة.',
      details: [...lines(1), 'المواد التي تغيّرت كلفتها: 2'],
    },
  ],
  ['details of a clean run', 'add-expiry-date', { ok: true, details: lines(2) }, undefined],
  ['a change of mind', 'audit-files', { ok: false, canceled: true }, undefined],
  [
    'a refusal',
    'audit-files',
    { ok: false, error: 'لا يوجد ملف شركة مفتوح' },
    { text: 'لا يوجد ملف شركة مفتوح' },
  ],
  [
    'a failure in English',
    'audit-files',
    { ok: false, error: 'Timeout expired' },
    { text: 'تعذر تشغيل عملية تدقيق الملفات.\nTimeout expired' },
  ],
  ['a failure without a reason', 'audit-files', { ok: false }, { text: 'تعذر تشغيل عملية تدقيق الملفات.' }],
])('%s', (_name, id, answer, expected) => {
  const operation = FILE_MAINTENANCE_OPERATIONS.find((one) => one.id === id)!;
  expect(describeOutcome(operation, answer)).toEqual(expected);
});
