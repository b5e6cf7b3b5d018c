import { expect, test } from 'vitest';
import type { BalanceRolloverPreview } from '../../../contract/balance-rollover.ts';
import { canAdvance, getBlockingProblems, newRolloverForm, toRolloverOptions } from './rollover-form.ts';

const retainedAccount = { id: 7, accountNumber: '212', accountName: 'أرباح مدورة' };
const ready = { ...newRolloverForm, targetDatabaseName: 'MorDb004', retainedAccount };
const doubtful = {
  alreadyCompleted: false,
  trialBalance: { isBalanced: false },
  inventory: { negativeRows: 2 },
} as BalanceRolloverPreview;

test.each([
  { form: ready, preview: null, problems: [] },
  {
    form: ready,
    preview: { ...doubtful, alreadyCompleted: true },
    problems: ['تم تدوير السنة الحالية مسبقاً.', 'ميزان المراجعة غير متوازن.', 'يوجد مخزون سالب يجب تصحيحه.'],
  },
  { form: { ...ready, auditTrialBalance: false, auditInventory: false }, preview: doubtful, problems: [] },
  {
    form: newRolloverForm,
    preview: null,
    problems: ['اسم قاعدة البيانات يجب أن يكون مثل MorDb004.', 'اختر حساب صافي الربح والخسارة.'],
  },
  // Stock alone needs no account.
  { form: { ...ready, mode: 'inventory' as const, retainedAccount: null }, preview: null, problems: [] },
])('what stands in the way: $problems', ({ form, preview, problems }) => {
  expect(getBlockingProblems(form, preview)).toEqual(problems);
  expect(canAdvance(4, form)).toBe(!problems.includes('اختر حساب صافي الربح والخسارة.'));
});

test('the host gets what the kind of rollover means', () => {
  expect(toRolloverOptions({ ...ready, mode: 'balances' })).toMatchObject({
    rolloverBalances: true,
    rolloverInventory: false,
    retainedAccountId: 7,
  });
});
