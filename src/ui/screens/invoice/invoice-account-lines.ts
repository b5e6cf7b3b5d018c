/** Discounts and additions of the whole invoice: amounts and percentages that follow each other. */

import { formatRateText, formatRate5Text } from '../../../shared/formats.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import type { EntryColumn } from '../../kits/entry-grid/entry-grid.tsx';
import type { AccountLine } from './invoice-form.ts';

const percentText = (percent: number): string => percent.toFixed(2);

/** Empty without an amount. */
export const percentOfAmount = (amount: unknown, base: number): string => {
  const value = cleanNumber(amount);
  if (!(value > 0)) return '';
  return percentText(base > 0 ? (value / base) * 100 : 0);
};

export const amountFromPercent = (percent: unknown, base: number): string => {
  const value = cleanNumber(percent);
  return value > 0 && base > 0 ? formatRateText((base * value) / 100) : '';
};

/** Percentages of typed amounts follow the invoice. A line that holds a percentage alone keeps it. */
export function followSubtotal(lines: readonly AccountLine[], subtotal: number): readonly AccountLine[] {
  let hasChanged = false;
  const followed = lines.map((line) => {
    const discountPercent = percentOfAmount(line.discount, subtotal) || line.discountPercent;
    const additionPercent = percentOfAmount(line.addition, subtotal) || line.additionPercent;
    if (discountPercent === line.discountPercent && additionPercent === line.additionPercent) return line;
    hasChanged = true;
    return { ...line, discountPercent, additionPercent };
  });
  return hasChanged ? followed : lines;
}

export interface InvoiceRates {
  currencyName: string;
  equivalentRate: string;
  exchangeRate: string;
}

interface AccountLineWork {
  subtotal: () => number;
  /** What a line takes where it has no currency of its own. */
  rates: InvoiceRates;
  pickCounterAccount: NonNullable<EntryColumn<AccountLine>['open']>;
}

const text = (
  id: keyof AccountLine,
  label: string,
  width: number,
  more: Partial<EntryColumn<AccountLine>> = {},
): EntryColumn<AccountLine> => ({
  id,
  label,
  width,
  text: (line) => String(line[id]),
  type: (_, typed) => ({ [id]: typed }),
  ...more,
});

export function accountLineColumns(work: AccountLineWork): EntryColumn<AccountLine>[] {
  const amount = (id: 'discount' | 'addition', label: string) =>
    text(id, label, 84, {
      kind: 'num',
      isStop: true,
      type: (_, typed) => ({ [id]: typed, [`${id}Percent`]: percentOfAmount(typed, work.subtotal()) }),
      leave: (_, typed) => ({ [id]: formatRateText(typed) }),
    });
  const percent = (id: 'discount' | 'addition', label: string, name: string) =>
    text(`${id}Percent`, label, 70, {
      kind: 'num',
      name: () => name,
      type: (_, typed) => ({ [`${id}Percent`]: typed, [id]: amountFromPercent(typed, work.subtotal()) }),
      leave: (_, typed) => ({ [`${id}Percent`]: typed.trim() && percentText(cleanNumber(typed)) }),
    });
  const rate = (id: 'exchangeRate' | 'equivalentRate', label: string, name: string) =>
    text(id, label, 90, {
      kind: 'num',
      name: () => name,
      text: (line) => formatRate5Text(line[id] || work.rates[id]),
    });
  return [
    text('account', 'الحساب', 180, {
      name: (position) => `الحساب ${position}`,
      type: (_, account) => ({ account, accountId: '' }),
      isStop: true,
    }),
    amount('discount', 'الحسم'),
    percent('discount', '% حسم', 'نسبة الحسم'),
    amount('addition', 'الإضافات'),
    percent('addition', '% إضافة', 'نسبة الإضافة'),
    text('counterAccount', 'الحساب المقابل', 170, {
      type: (_, counterAccount) => ({ counterAccount, counterAccountId: '' }),
      open: work.pickCounterAccount,
      openLabel: 'اختيار الحساب المقابل',
    }),
    text('statement', 'البيان', 170, { kind: 'statement', name: () => 'بيان الحساب' }),
    text('currencyName', 'العملة', 92, {
      name: () => 'عملة الحساب',
      text: (line) => line.currencyName || work.rates.currencyName,
    }),
    rate('exchangeRate', 'التعادل', 'تعادل الحساب'),
    rate('equivalentRate', 'المكافئ', 'مكافئ الحساب'),
    text('category', 'الفئة', 100, { name: () => 'فئة الحساب' }),
  ];
}
