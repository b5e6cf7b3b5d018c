/** Currency codes, names and option lists. The names come from the locale data of the platform. */

import { foldText } from '../lookup.ts';
import { cleanText } from '../values.ts';

/** For platforms that list few currencies or none. */
const ISO_4217_CODES =
  'AED AFN ALL AMD AOA ARS AUD AWG AZN BAM BBD BDT BGN BHD BIF BMD BND BOB BOV BRL BSD BTN BWP BYN BZD CAD CDF CHE CHF CHW CLF CLP CNY COP COU CRC CUP CVE CZK DJF DKK DOP DZD EGP ERN ETB EUR FJD FKP GBP GEL GHS GIP GMD GNF GTQ GYD HKD HNL HTG HUF IDR ILS INR IQD IRR ISK JMD JOD JPY KES KGS KHR KMF KPW KRW KWD KYD KZT LAK LBP LKR LRD LSL LYD MAD MDL MGA MKD MMK MNT MOP MRU MUR MVR MWK MXN MXV MYR MZN NAD NGN NIO NOK NPR NZD OMR PAB PEN PGK PHP PKR PLN PYG QAR RON RSD RUB RWF SAR SBD SCR SDG SEK SGD SHP SLE SOS SRD SSP STN SVC SYP SZL THB TJS TMT TND TOP TRY TTD TWD TZS UAH UGX USD USN UYI UYU UYW UZS VED VES VND VUV WST XAF XAG XAU XBA XBB XBC XBD XCD XDR XOF XPD XPF XPT XSU XTS XUA XXX YER ZAR ZMW ZWL'.split(
    ' ',
  );

const platformCodes = Intl.supportedValuesOf?.('currency') ?? [];

/** Every code of the catalogue, in no order that people would look for; the catalogue itself is sorted by name. */
export const knownCurrencyCodes: ReadonlySet<string> = new Set(
  (platformCodes.length >= 100 ? platformCodes : ISO_4217_CODES).filter((code) => /^[A-Z]{3}$/.test(code)),
);

export interface IsoCurrency {
  code: string;
  arabicName: string;
  englishName: string;
  symbol: string;
  /** How many parts make one unit: "100" for two decimals. */
  partsPrecision: string;
}

const described = new Map<string, IsoCurrency>();
let names: { arabic: Intl.DisplayNames; english: Intl.DisplayNames } | undefined;

/** Describing all codes takes 50 ms, so a window pays only for those that it shows. */
export function describeCurrency(code: string): IsoCurrency {
  let currency = described.get(code);
  if (!currency) {
    names ??= {
      arabic: new Intl.DisplayNames(['ar'], { type: 'currency' }),
      english: new Intl.DisplayNames(['en'], { type: 'currency' }),
    };
    const format = new Intl.NumberFormat('en', {
      style: 'currency',
      currency: code,
      currencyDisplay: 'narrowSymbol',
    });
    currency = {
      code,
      arabicName: names.arabic.of(code) ?? code,
      englishName: names.english.of(code) ?? code,
      symbol: format.formatToParts(0).find((part) => part.type === 'currency')?.value ?? code,
      partsPrecision: String(10 ** (format.resolvedOptions().maximumFractionDigits ?? 2)),
    };
    described.set(code, currency);
  }
  return currency;
}

const CODE_ALIASES: Record<string, string> = {
  DOLLAR: 'USD',
  'US DOLLAR': 'USD',
  EURO: 'EUR',
  'TURKISH LIRA': 'TRY',
  'SYRIAN POUND': 'SYP',
};

export function findIsoCurrency(code: unknown): IsoCurrency | null {
  const text = cleanText(code).toUpperCase();
  const known = CODE_ALIASES[text] ?? text;
  return knownCurrencyCodes.has(known) ? describeCurrency(known) : null;
}

/** "USD — دولار أمريكي"; a name that is no code stands alone. */
export function currencyOptionLabel(code: unknown): string {
  const currency = findIsoCurrency(code);
  return currency ? `${cleanText(code)} — ${currency.arabicName}` : cleanText(code);
}

export function normalizeCurrencyCode(name: unknown, fallback = 'USD'): string {
  const text = cleanText(name) || fallback;
  return text.toLowerCase() === 'dollar' ? 'USD' : text;
}

/** Currencies are searched as everything else. */
export const currencySearchKey = foldText;

export interface CurrencyOptions {
  defaultCurrencyName: string;
  /** The default first, nothing twice. */
  currencyOptions: string[];
}

export function currencyOptionsWithBase(
  currencies: readonly { currencyName?: unknown; isBase?: unknown }[],
  fallback = 'USD',
): CurrencyOptions {
  const listed = currencies.map((currency) => cleanText(currency.currencyName)).filter((name) => name !== '');
  const base = cleanText(currencies.find((currency) => currency.isBase)?.currencyName);
  const defaultCurrencyName = base || cleanText(fallback) || listed[0] || 'USD';
  return { defaultCurrencyName, currencyOptions: [...new Set([defaultCurrencyName, ...listed])] };
}
