/** Accounts and currencies as stored documents name them: by a text, beside or in place of an id. */
import { normalizeCurrencyCode } from '../currencies/currencies.ts';
import { cleanText } from '../values.ts';

export const ACCOUNT_DELETE_REFERENCE_ERROR =
  'لا يمكن حذف الحساب لأنه مستخدم في فاتورة أو قيد أو سند أو حركة مالية، أو لأنه حساب رئيسي لحسابات أخرى';

/** 121 of "121 - الصندوق", also of "121-x"; a bare name has none. */
export const getAccountReferenceNumber = (value: unknown): string =>
  /^(\d+)\s*(?:-|$)/.exec(cleanText(value))?.[1] ?? '';

/** الصندوق of "121 - الصندوق". */
export const getAccountReferenceName = (value: unknown): string =>
  /^\d+\s*-\s*(.+)$/s.exec(cleanText(value))?.[1] ?? '';

/** The names under which stored references may know an account that is being renamed. */
export const getAccountRenamePreviousNames = (
  previousName: unknown,
  nameInDefaultChart: unknown,
): string[] => [...new Set([cleanText(previousName), cleanText(nameInDefaultChart)].filter(Boolean))];

/** One currency, however its name is written. */
export const getCurrencyCacheKey = (currency: { currencyName?: unknown }): string =>
  normalizeCurrencyCode(currency.currencyName, '').toUpperCase();
