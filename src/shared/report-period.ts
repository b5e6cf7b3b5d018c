/** The days that reports of a company file begin with. */
import { todayIsoDate } from './dates.ts';

export interface ReportPeriod {
  fromDate: string;
  toDate: string;
}

interface YearOfFile {
  /** Empty: not known. */
  firstDay: string;
  /** Of a year that was ended: nothing of the file lies behind it. */
  lastDay: string;
}

/** From the first day of the file's year until today. Who prepares the next year sees what it begins with. */
export function periodOfYear({ firstDay, lastDay }: YearOfFile, today = todayIsoDate()): ReportPeriod {
  const fromDate = firstDay || `${today.slice(0, 4)}-01-01`;
  return { fromDate, toDate: lastDay || (today < fromDate ? fromDate : today) };
}
