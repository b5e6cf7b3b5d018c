/** The currencies of an entry count at the rates of its day, until somebody types others. */

import { useRef } from 'react';
import { normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import { isRateOpen, NO_RATES, tellDayRate, type RatePair } from '../../kits/document/rate-texts.ts';
import { askDayRates, useMissingRates } from '../../kits/document/use-day-rates.ts';
import type { OpenDocument } from '../../kits/document/use-document.ts';
import { useChangedRecords } from '../../kits/followed-read.ts';
import { factorOf, hasRate, type RatedCurrency } from './voucher-rates.ts';
import { withCurrency, type VoucherState } from './voucher-state.ts';

interface VoucherRates {
  /** On the day of the entry. */
  read: (currencyName: string) => Promise<RatedCurrency>;
  /** Of the entry and of a line, where a field was left without one. */
  readOpen: () => void;
  readOpenLine: (line: RatedCurrency) => Promise<RatePair>;
  setCurrency: (currencyName: string) => void;
  setDate: (entryDate: string) => void;
  /** Where the day has changed by itself. */
  followDay: (before: string) => void;
  /** Once the rates of the chosen currency and day are there. */
  settle: () => Promise<void>;
}

export function useVoucherRates(document: OpenDocument<VoucherState>): VoucherRates {
  const { latest, set, fill, setStatus, forShown } = document;
  const tellMissing = useMissingRates(document);
  const read = async (name: string): Promise<RatedCurrency> => {
    const currencyName = normalizeCurrencyCode(name);
    const { entryDate } = latest().form;
    const { rates, missing } = await askDayRates(currencyName, entryDate);
    if (latest().form.entryDate !== entryDate) return read(name);
    if (missing) tellMissing(missing);
    return { currencyName, ...rates };
  };

  // One after the other: what is of one day is then told by what was read for it.
  const reading = useRef<Promise<void>>(Promise.resolve());
  const afterwards = (work: () => Promise<void>) => void (reading.current = reading.current.then(work));

  const readChosen = async () => {
    const { currencyName } = latest().form;
    const found = await forShown(read(currencyName));
    const { form } = latest();
    if (!found || form.currencyName !== currencyName || hasRate(form)) return;
    // The currency itself was chosen, and counts as typed.
    fill({ equivalentRate: found.equivalentRate, exchangeRate: found.exchangeRate });
  };

  const readOpenLine = async (line: RatedCurrency): Promise<RatePair> => {
    const { equivalentRate, exchangeRate } = await read(line.currencyName);
    const message = tellDayRate(line, line.currencyName, { equivalentRate, exchangeRate });
    if (message) setStatus({ message });
    return { equivalentRate, exchangeRate };
  };
  const readOpen = async () => {
    const found = await forShown(readOpenLine(latest().form));
    if (found && isRateOpen(latest().form)) set(found);
  };

  const followDay = async (before: string, entryDate: string) => {
    const { form } = latest();
    const rated = [form, ...form.lines, ...(form.cashCurrency ? [form.cashCurrency] : [])];
    const names = [...new Set(rated.map(({ currencyName }) => currencyName).filter(Boolean))];
    const readBoth = names.map(async (name) => ({
      name,
      before: (await askDayRates(name, before)).rates,
      ...(await askDayRates(name, entryDate)),
    }));
    const read = await forShown(Promise.all(readBoth));
    if (!read || latest().form.entryDate !== entryDate) return;
    const follow = <Rated extends RatedCurrency>(one: Rated): Rated => {
      const found = read.find(({ name }) => name === one.currencyName);
      const isOfDay = found && (!hasRate(one) || factorOf(one) === factorOf(found.before));
      return isOfDay ? { ...one, ...found.rates } : one;
    };
    set(({ lines, cashCurrency, ...entry }) => {
      const { equivalentRate, exchangeRate } = follow<RatedCurrency>(entry);
      return {
        ...{ equivalentRate, exchangeRate },
        lines: lines.map(follow),
        cashCurrency: cashCurrency && follow(cashCurrency),
      };
    });
    tellMissing(read.find((one) => one.missing)?.missing);
  };

  useChangedRecords(['currency', 'currency-bulletin'], () => {
    const { entryDate, lines, cashCurrency, ...entry } = latest().form;
    const named = [...lines, ...(cashCurrency ? [cashCurrency] : [])].filter((one) => one.currencyName);
    // Day and rates stay: only what is missing is there now.
    if (![entry, ...named].every(hasRate)) afterwards(() => followDay(entryDate, entryDate));
  });

  return {
    read,
    readOpen: () => afterwards(readOpen),
    readOpenLine,
    setCurrency: (currencyName) => {
      set((form) => withCurrency(form, { currencyName, ...NO_RATES }));
      afterwards(readChosen);
    },
    setDate: (entryDate) => {
      const before = latest().form.entryDate;
      set({ entryDate });
      if (entryDate && entryDate !== before) afterwards(() => followDay(before, entryDate));
    },
    followDay: (before) => afterwards(() => followDay(before, latest().form.entryDate)),
    settle: () => reading.current,
  };
}
