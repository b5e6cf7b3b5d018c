/** What the user decides about the new year, and what still stands in the way of it. */
import type { BalanceRolloverOptions, BalanceRolloverPreview } from '../../../contract/balance-rollover.ts';
import { isCompanyDatabaseName } from '../../../shared/company-files.ts';

export const ROLLOVER_WIZARD_STEPS = [
  { title: 'تدوير الأرصدة', shortTitle: 'البداية' },
  { title: 'النسخة الاحتياطية', shortTitle: 'النسخ' },
  { title: 'نوع التدوير', shortTitle: 'النطاق' },
  { title: 'لائحة المواد', shortTitle: 'المواد' },
  { title: 'الأرباح والعملات', shortTitle: 'الحسابات' },
  { title: 'تدقيق الأرصدة', shortTitle: 'التدقيق' },
  { title: 'التجهيز للتدوير', shortTitle: 'التنفيذ' },
] as const;

export type RolloverMode = 'full' | 'inventory' | 'balances';

export interface RolloverForm {
  mode: RolloverMode;
  auditTrialBalance: boolean;
  auditInventory: boolean;
  targetDescriptiveName: string;
  targetDatabaseName: string;
  retainedAccount: { id: number; accountNumber: string; accountName: string } | null;
}

export const newRolloverForm: RolloverForm = {
  mode: 'full',
  auditTrialBalance: true,
  auditInventory: true,
  targetDescriptiveName: '',
  targetDatabaseName: '',
  retainedAccount: null,
};

export const carriesBalances = ({ mode }: Pick<RolloverForm, 'mode'>): boolean => mode !== 'inventory';
export const carriesStock = ({ mode }: Pick<RolloverForm, 'mode'>): boolean => mode !== 'balances';

const lacksAccount = (form: RolloverForm): boolean => carriesBalances(form) && !form.retainedAccount;

export function getBlockingProblems(form: RolloverForm, preview: BalanceRolloverPreview | null): string[] {
  const problems = [
    preview?.alreadyCompleted && 'تم تدوير السنة الحالية مسبقاً.',
    form.auditTrialBalance && preview?.trialBalance.isBalanced === false && 'ميزان المراجعة غير متوازن.',
    form.auditInventory && preview?.inventory.negativeRows && 'يوجد مخزون سالب يجب تصحيحه.',
    !isCompanyDatabaseName(form.targetDatabaseName) && 'اسم قاعدة البيانات يجب أن يكون مثل MorDb004.',
    lacksAccount(form) && 'اختر حساب صافي الربح والخسارة.',
  ];
  return problems.filter((problem) => typeof problem === 'string');
}

const START = 0;
const ACCOUNTS = 4;

export function canAdvance(step: number, form: RolloverForm): boolean {
  if (step === START) {
    return form.targetDescriptiveName.trim() !== '' && isCompanyDatabaseName(form.targetDatabaseName);
  }
  return step !== ACCOUNTS || !lacksAccount(form);
}

export const toRolloverOptions = ({
  mode,
  retainedAccount,
  ...options
}: RolloverForm): BalanceRolloverOptions => ({
  ...options,
  rolloverBalances: carriesBalances({ mode }),
  rolloverInventory: carriesStock({ mode }),
  retainedAccountId: retainedAccount?.id ?? null,
});

/** The host's new proposals stand where nobody has typed anything else. */
export const withProposals = (
  form: RolloverForm,
  before: BalanceRolloverPreview | null,
  preview: BalanceRolloverPreview,
): RolloverForm => {
  const propose = (name: 'targetDescriptiveName' | 'targetDatabaseName') =>
    form[name] === (before?.[name] ?? '') ? preview[name] : form[name];
  return {
    ...form,
    targetDescriptiveName: propose('targetDescriptiveName'),
    targetDatabaseName: propose('targetDatabaseName'),
  };
};
