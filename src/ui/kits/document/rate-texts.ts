/** The two rates of a document as its fields hold them. */

import { formatInverseRate10, formatRate10 } from '../../../shared/formats.ts';

export interface RatePair {
  equivalentRate: string;
  exchangeRate: string;
}

export const PAR: RatePair = { equivalentRate: '1.00000', exchangeRate: '1.00000' };

export const NO_RATES: RatePair = { equivalentRate: '', exchangeRate: '' };

/** One that is missing follows from the other. */
export function rateTexts(rates: { equivalentRate?: unknown; exchangeRate?: unknown }): RatePair {
  const equivalentRate = formatRate10(
    rates.equivalentRate,
    formatInverseRate10(rates.exchangeRate, PAR.equivalentRate),
  );
  return {
    equivalentRate,
    exchangeRate: formatRate10(rates.exchangeRate, formatInverseRate10(equivalentRate, PAR.exchangeRate)),
  };
}
