/** The rates of a document follow its currency and its day. */

import { useRef } from 'react';
import { normalizeKey } from '../../../shared/lookup.ts';
import { ask } from '../../bridge.ts';
import { noteLookup } from '../../controls/lookups-under-way.ts';
import type { StatusLineProps } from '../../controls/status.tsx';
import { describeFailure } from '../../failures.ts';
import { NO_RATES, rateTexts, type RatePair } from './rate-texts.ts';

/** As fields hold them. Where none is known by that day they are empty, and the sentence says so. */
export async function askDayRates(
  currencyName: string,
  rateDate: string,
): Promise<{ rates: RatePair; missing?: string }> {
  const answer = await ask('getCurrencyRateAt', { currencyName, rateDate });
  if (answer.ok) return { rates: rateTexts(answer) };
  const missing = `لا يوجد سعر صرف تاريخي للعملة ${currencyName} في تاريخ ${rateDate} أو قبله`;
  return { rates: NO_RATES, missing: describeFailure(answer.error, missing) };
}

interface RatedDocument {
  latest: () => { form: { currencyName: string } };
  fill: (rates: RatePair) => void;
  setStatus: (status: StatusLineProps) => void;
  forShown: <Answer>(answer: Promise<Answer>) => Promise<Answer | undefined>;
}

interface StoredRates extends Record<keyof RatePair, string | number> {
  currencyName: string;
  day: string;
}

export interface DayRates {
  /** After another currency or day was chosen. */
  read: () => Promise<void>;
  /** With each record that is shown: a stored one keeps its rates for its own currency and day, a new one takes those of the day. */
  show: (stored: StoredRates | null) => Promise<void>;
}

export function useDayRates(
  { latest, fill, setStatus, forShown }: RatedDocument,
  dayOf: () => string,
): DayRates {
  const stored = useRef<StoredRates | null>(null);
  const asked = useRef(0);

  const readNow = async () => {
    const own = (asked.current += 1);
    const { currencyName } = latest().form;
    const rateDate = dayOf();
    if (!currencyName || !rateDate) return;
    const kept = stored.current;
    if (kept && kept.day === rateDate && normalizeKey(kept.currencyName) === normalizeKey(currencyName)) {
      return fill(rateTexts(kept));
    }
    const answer = await forShown(askDayRates(currencyName, rateDate));
    if (!answer || own !== asked.current) return;
    fill(answer.rates);
    if (answer.missing) setStatus({ state: 'error', message: answer.missing });
  };

  const read = async () => {
    const reading = readNow();
    noteLookup(reading);
    await reading;
  };

  return {
    read,
    show: async (record) => {
      stored.current = record;
      if (!record) await read();
    },
  };
}
