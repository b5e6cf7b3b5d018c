/** How every report is read: at once, again on request or after a notice, and patiently while the host prepares it. */

import { useEffect, useRef, useState } from 'react';
import { useLatest } from '../../pick.ts';
import { decimalsOf, setBaseDecimals } from '../../../shared/currencies/decimals.ts';
import type { ReportPeriod } from '../../../shared/report-period.ts';
import { describeFailure } from '../../failures.ts';
import { readMoneyDecimals, readReportPeriodParams } from '../../window-params.ts';

/** How a report is to be read. */
export interface Reading {
  force: boolean;
  /** As the window was asked for, else until today: it may stand open over midnight. */
  period: ReportPeriod;
}

export interface Report<Result> {
  /** The last one read: it stays in sight while the next one is being read. */
  result: Result | null;
  /** Of the result. */
  period: ReportPeriod;
  status: 'loading' | 'ready' | 'error';
  /** Why there is none. */
  message: string;
  /** The button: begins anew, and lets the host look through its figures first. */
  refresh: () => void;
  /** A notice: those that come during a read share the next one. */
  follow: () => void;
}

/**
 * A report that follows what ten colleagues save would else be read without a break, and cost everybody: it rests so many times as
 * long as it was read.
 */
const REST = 10;
const LONGEST_REST_MS = 30_000;

const RETRIES = 20;
const RETRY_DELAY_MS = 250;

/**
 * `load` throws the sentence that the user reads; `loading` in its answer asks for another try. After a failure nothing is left
 * to show, unless the window has a place of its own for the sentence and `keepsResult`. Another `choice` than before, made in
 * the window itself, is read at once. All amounts are shown in the decimals of the result's currency.
 */
export function useReport<Result extends object>(
  load: (how: Reading) => Promise<Result & { loading?: boolean; currencyName?: string }>,
  fallback: string,
  { keepsResult = false, choice = '' }: { keepsResult?: boolean; choice?: string } = {},
): Report<Result> {
  const [state, setState] = useState<Omit<Report<Result>, 'refresh' | 'follow'>>(() => ({
    result: null,
    period: readReportPeriodParams(),
    status: 'loading',
    message: '',
  }));
  /** The running read; a newer one leaves the older without effect. */
  const work = useRef({ run: 0, isReading: false, isOutdated: false, restsUntil: 0, timer: 0 });

  const read = useLatest((force: boolean) => {
    const { current } = work;
    const run = (current.run += 1);
    const start = performance.now();
    clearTimeout(current.timer);
    Object.assign(current, { isReading: true, isOutdated: false, timer: 0 });
    const period = readReportPeriodParams();
    setState((known) => ({ ...known, status: 'loading', message: '' }));
    const end = (outcome: Partial<typeof state>) => {
      const now = performance.now();
      current.isReading = false;
      current.restsUntil = now + Math.min((now - start) * REST, LONGEST_REST_MS);
      setState((known) => ({ ...known, ...outcome }));
      if (current.isOutdated) follow();
    };
    const attempt = async (retriesLeft: number) => {
      try {
        const result = await load({ force: force && retriesLeft === RETRIES, period });
        if (current.run !== run) return;
        const { currencyName } = result;
        setBaseDecimals(currencyName ? () => decimalsOf(currencyName) : readMoneyDecimals);
        if (!result.loading || retriesLeft === 0) return end({ result, period, status: 'ready' });
        setState((known) => ({ ...known, result, period }));
        setTimeout(() => current.run === run && void attempt(retriesLeft - 1), RETRY_DELAY_MS);
      } catch (error) {
        const message = describeFailure(error instanceof Error ? error.message : '', fallback);
        if (current.run === run) end({ ...(!keepsResult && { result: null }), status: 'error', message });
      }
    };
    void attempt(RETRIES);
  });

  const follow = useLatest(() => {
    const { current } = work;
    if (current.isReading) current.isOutdated = true;
    else if (!current.timer) {
      current.timer = window.setTimeout(() => read(false), current.restsUntil - performance.now());
    }
  });

  useEffect(() => {
    const { current } = work;
    read(false);
    return () => {
      current.run += 1;
      clearTimeout(current.timer);
    };
  }, [read, choice]);
  // Whoever comes to look at it, or to print it, waits for no rest.
  useEffect(() => {
    const look = () => {
      if (work.current.timer) read(false);
    };
    addEventListener('focus', look);
    return () => removeEventListener('focus', look);
  }, [read]);

  return {
    ...state,
    refresh: () => read(true),
    follow,
  };
}
