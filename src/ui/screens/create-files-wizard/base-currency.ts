/** The base currency of a new company, and how it is found among all currencies of the world. */

import type { BaseCurrencyFields } from '../../../contract/company.ts';
import { currencySearchKey, findIsoCurrency } from '../../../shared/currencies/currencies.ts';
import { CURRENCY_RECORDS_BY_CODE } from '../../../shared/currencies/currency-catalogue.ts';

/** Replaces every field, so that no name or symbol of the currency chosen before stays behind. */
export function baseCurrencyOf(code: string, before?: BaseCurrencyFields): BaseCurrencyFields {
  const template = CURRENCY_RECORDS_BY_CODE.get(code);
  return {
    currencyName: code,
    currencyLatinName: template?.englishName ?? before?.currencyLatinName ?? '',
    currencySymbol: template?.symbol ?? before?.currencySymbol ?? '',
    currencyPartsName: template?.partsName ?? before?.currencyPartsName ?? '',
    currencyLatinPartsName: template?.latinPartsName ?? before?.currencyLatinPartsName ?? '',
    currencyPartsPrecision: template?.partsPrecision ?? before?.currencyPartsPrecision ?? '',
    currencyRate: '1',
  };
}

/** Fields left empty take what the catalogue says. Sent empty, they would name any currency a dollar. */
export function completeBaseCurrency(typed: BaseCurrencyFields): BaseCurrencyFields {
  const complete = baseCurrencyOf(typed.currencyName);
  for (const [field, text] of Object.entries(typed) as [keyof BaseCurrencyFields, string][]) {
    if (text.trim()) complete[field] = text;
  }
  return complete;
}

const searchKeys = new Map<string, string[]>();

/** A currency is found by its code, its symbol and every word of its names. */
function searchKeysOf(code: string): string[] {
  let keys = searchKeys.get(code);
  if (!keys) {
    const currency = findIsoCurrency(code);
    const names = [code.trim(), currency?.arabicName, currency?.englishName, currency?.symbol];
    const words = names.flatMap((name) => (name ? [name, ...name.split(/[\s\-–—/]+/)] : []));
    keys = words.map(currencySearchKey).filter((key) => key !== '');
    searchKeys.set(code, keys);
  }
  return keys;
}

/** The next one after `start` with a word that begins so, going round; -1 when there is none. */
export function findNextCurrencyMatch(codes: readonly string[], query: string, start: number): number {
  const wanted = currencySearchKey(query);
  if (!wanted) return -1;
  const from = Number.isInteger(start) ? start : -1;
  for (let step = 1; step <= codes.length; step += 1) {
    const index = (from + step + codes.length) % codes.length;
    if (searchKeysOf(codes[index]!).some((key) => key.startsWith(wanted))) return index;
  }
  return -1;
}
