/** Postings, revaluation and the final accounts find these accounts by their numbers, whatever they are called. */

import { cleanText } from '../values.ts';

/** What the program uses each for. */
const purposes: Partial<Record<string, string>> = {
  121: 'لحسابات الزبائن',
  124: 'للمخزون',
  125: 'لضريبة المشتريات',
  131: 'للصندوق',
  132: 'للبنك',
  221: 'لحسابات الموردين',
  231: 'لضريبة المبيعات',
  1241: 'لبضاعة آخر المدة في الميزانية',
  12401: 'لمخزون المواد الأولية',
  12402: 'لمخزون المواد الجاهزة',
  21199: 'لمقابل بضاعة أول المدة',
  31: 'للمشتريات',
  32: 'لمرتجع المشتريات',
  41: 'للمبيعات',
  42: 'لمرتجع المبيعات',
  71: 'لبضاعة أول المدة',
  72: 'لبضاعة آخر المدة',
  509: 'لخسائر فروقات العملة',
  609: 'لأرباح فروقات العملة',
};

export const KEPT_ACCOUNT_NUMBERS: readonly string[] = Object.keys(purposes);

/** Why an account can't get the new number; empty where it can. */
export function describeKeptNumber(before: unknown, accountNumber: unknown): string {
  const number = cleanText(before);
  if (!purposes[number] || number === cleanText(accountNumber)) return '';
  return `يستخدم البرنامج الحساب ${number} ${purposes[number]}، لذلك يبقى على رقمه. يمكنك تغيير اسمه.`;
}

/** For whoever gives a card one of these numbers before the program has needed it. */
export function describeNumberInUse(accountNumber: unknown): string {
  const number = cleanText(accountNumber);
  if (!purposes[number]) return '';
  return `يستخدم البرنامج الحساب ${number} ${purposes[number]}، وسيقيّدها على هذه البطاقة.`;
}
