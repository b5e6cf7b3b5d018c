/** Accounts and currencies as stored documents name them: by a text, beside or in place of an id. */
import { normalizeCurrencyCode } from '../currencies/currencies.ts';
import { cleanText } from '../values.ts';

export const ACCOUNT_DELETE_REFERENCE_ERROR =
  'لا يمكن حذف الحساب لأنه مستخدم في فاتورة أو قيد أو سند أو حركة مالية، أو لأنه حساب رئيسي لحسابات أخرى';

/** The names under which stored references may know an account that is being renamed. */
export const getAccountRenamePreviousNames = (
  previousName: unknown,
  nameInDefaultChart: unknown,
): string[] => [...new Set([cleanText(previousName), cleanText(nameInDefaultChart)].filter(Boolean))];

/** One currency, however its name is written. */
export const getCurrencyCacheKey = (currency: { currencyName?: unknown }): string =>
  normalizeCurrencyCode(currency.currencyName, '').toUpperCase();
