/** Days and instants as texts: read, written in the server's styles, added to and counted between. */
import { SqlError, type SqlType } from '../types.ts';

/** Seconds since 1970 and the part below a second in steps of 100 ns. */
interface Moment {
  /**
   * Whole seconds, negative before 1970.
   */
  seconds: number;
  /**
   * From 0 to 9,999,999; whoever computes with it has to carry the rest into `seconds`.
   */
  ticks: number;
}

const secondsOfDay = 86_400;

/** The server has no year 0 and none above 9999. */
const firstSecond = Date.parse('0001-01-01T00:00:00Z') / 1000;
/**
 * Only whole seconds are compared with this limit, so every fraction of the last second is still
 * allowed.
 */
const lastSecond = Date.parse('9999-12-31T23:59:59Z') / 1000;

function readMoment(stored: string): Moment {
  // A stored date has nothing after its tenth character and is read as midnight. The Z keeps the
  // machine's own time zone out of it.
  const day = Date.parse(`${stored.slice(0, 10)}T${stored.slice(11, 19) || '00:00:00'}Z`);
  // The digits after the point are taken as a count of ticks, which is right only because stored
  // texts always write seven of them.
  return { seconds: day / 1000, ticks: Number(stored.slice(20) || 0) };
}

function writeMoment({ seconds, ticks }: Moment, type: SqlType['name']): string {
  // Far beyond the last year there is no number for an instant at all.
  if (!(seconds >= firstSecond && seconds <= lastSecond)) {
    throw new SqlError(517, `Adding a value to a '${type}' column caused an overflow.`);
  }
  const text = new Date(seconds * 1000).toISOString();
  // The range was checked before, so the year has four digits here and the slices fall in the
  // right places.
  if (type === 'date') return text.slice(0, 10);
  return `${text.slice(0, 10)} ${text.slice(11, 19)}.${String(ticks).padStart(7, '0')}`;
}

// ── reading texts ────────────────────────────────────────────────────────────────────────────────────────────

/** Where year, month and day stand in the text of a style. Without a style only the order year first is clear. */
const yearFirst = /^(\d{4})([-/])(\d{1,2})\2(\d{1,2})/;
const compact = /^(\d{4})(\d{2})(\d{2})/;
/**
 * `order` names the groups of the pattern that hold year, month and day. '02/01/2026' is 2 January
 * in style 103 with [3, 2, 1], and 1 February in style 101 with [3, 1, 2].
 */
const dayOrders: Record<number, { pattern: RegExp; order: [year: number, month: number, day: number] }> = {
  101: { pattern: /^(\d{1,2})\/(\d{1,2})\/(\d{4})/, order: [3, 1, 2] },
  103: { pattern: /^(\d{1,2})\/(\d{1,2})\/(\d{4})/, order: [3, 2, 1] },
  104: { pattern: /^(\d{1,2})\.(\d{1,2})\.(\d{4})/, order: [3, 2, 1] },
  105: { pattern: /^(\d{1,2})-(\d{1,2})-(\d{4})/, order: [3, 2, 1] },
};
/**
 * Seconds, fraction and offset may be missing, but nothing else may follow: the pattern holds to
 * the end of the text.
 */
const timePattern = /^(?:T| +)(\d{1,2}):(\d{2})(?::(\d{2})(?:\.(\d{1,7}))?)?(?: ?(Z|[+-]\d{2}:\d{2}))?$/;

export interface WrittenMoment {
  /** As written, without regard to the offset. */
  local: string;
  /** Minutes east of UTC; null when none was written. */
  offset: number | null;
  /**
   * Kept apart because `local` is filled up to seven digits and no longer shows how many were
   * written.
   */
  fractionDigits: number;
}

export function parseMoment(text: string, style: number | null): WrittenMoment | null {
  const trimmed = text.replace(/^ +| +$/g, '');
  // An empty text is the first moment of 1900, not an error.
  if (trimmed === '') return { local: '1900-01-01 00:00:00.0000000', offset: null, fractionDigits: 0 };
  const day = readDay(trimmed, style);
  if (day === null) return null;
  // `length` counts what was written, not the filled-up day: '2026-1-2' takes eight characters
  // though its text has ten.
  const rest = trimmed.slice(day.length);
  if (rest === '') return { local: `${day.text} 00:00:00.0000000`, offset: null, fractionDigits: 0 };
  const time = timePattern.exec(rest);
  if (time === null) return null;
  const [, hour = '', minute = '', second = '00', fraction = '', zone] = time;
  // The pattern checks only how many digits there are, so 25:00 gets this far.
  if (Number(hour) > 23 || Number(minute) > 59 || Number(second) > 59) return null;
  const offset = readOffset(zone);
  // Offsets reach 14 hours either way, and 14:00 itself is allowed.
  if (offset !== null && Math.abs(offset) > 14 * 60) return null;
  return {
    local: `${day.text} ${hour.padStart(2, '0')}:${minute}:${second}.${fraction.padEnd(7, '0')}`,
    offset,
    fractionDigits: fraction.length,
  };
}

function readOffset(zone: string | undefined): number | null {
  if (zone === undefined) return null;
  if (zone === 'Z') return 0;
  // '+05:30' gives 5 × 60 + 30 = 330. The sign is put on the sum, so '-05:30' gives -330 and not
  // -270.
  const minutes = Number(zone.slice(1, 3)) * 60 + Number(zone.slice(4, 6));
  return zone.startsWith('-') ? -minutes : minutes;
}

function readDay(text: string, style: number | null): { text: string; length: number } | null {
  const ordered = style === null ? undefined : dayOrders[style];
  const inOrder = ordered?.pattern.exec(text);
  // Once the pattern of the style fits, its answer is final: '02/30/2026' in style 101 is null. A
  // text that doesn't fit, or a style not listed, goes on to the forms with the year first.
  if (ordered && inOrder) {
    const [year, month, day] = ordered.order.map((group) => inOrder[group]!);
    return realDay(year!, month!, day!, inOrder[0].length);
  }
  const dashed = yearFirst.exec(text);
  if (dashed) return realDay(dashed[1]!, dashed[3]!, dashed[4]!, dashed[0].length);
  const plain = compact.exec(text);
  return plain && realDay(plain[1]!, plain[2]!, plain[3]!, plain[0].length);
}

function realDay(year: string, month: string, day: string, length: number) {
  const text = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return isDay(text) ? { text, length } : null;
}

const monthLengths = [31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31];

/** Is a text of the form 2026-01-02 a day of the calendar? */
function isDay(text: string): boolean {
  // The last slice is left open, so anything after the day makes it NaN and the comparisons below
  // fail.
  const [year, month, day] = [text.slice(0, 4), text.slice(5, 7), text.slice(8)].map(Number) as [
    number,
    number,
    number,
  ];
  const isLeap = year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0);
  // A month of 0 or 13 finds no length, and the undefined is turned into false below.
  const length = month === 2 && isLeap ? 29 : monthLengths[month - 1];
  return year > 0 && length !== undefined && day >= 1 && day <= length;
}

const usualDay = /^\d{4}-\d{2}-\d{2}$/;

/** A day as it is stored, which is also how nearly all texts write it. */
export function isStoredDay(text: string): boolean {
  // isDay only cuts at fixed places, so the pattern has to vouch for the dashes and digits first.
  return usualDay.test(text) && isDay(text);
}

/** The instant in UTC. */
export function toUtc({ local, offset }: WrittenMoment): string {
  // Null and 0 are treated alike: without an offset the text is taken to be UTC already.
  if (!offset) return local;
  const moment = readMoment(local);
  // Offsets count east of UTC, so they are subtracted. Near either end of the calendar this may
  // leave the range and raise 517.
  return writeMoment({ ...moment, seconds: moment.seconds - offset * 60 }, 'datetimeoffset');
}

/** DATETIME knows steps of 1/300 second only. */
export function toDatetime(stored: string): string {
  const moment = readMoment(stored);
  // Comparing texts is enough, because years are always written with four digits.
  if (stored < '1753') {
    throw new SqlError(
      242,
      'The conversion of a data type to a datetime data type resulted in an out-of-range value.',
    );
  }
  // .005 is 50,000 ticks, or 1.5 steps, which rounds to 2. Two steps are 6.67 ms, so .007 is kept.
  const steps = Math.round((moment.ticks * 300) / 10_000_000);
  const milliseconds = Math.round((steps * 1000) / 300);
  // .999 rounds to 300 steps, which is 1000 ms: a whole second is carried and the fraction becomes
  // 0.
  const seconds = moment.seconds + Math.floor(milliseconds / 1000);
  return writeMoment({ seconds, ticks: (milliseconds % 1000) * 10_000 }, 'datetime');
}

// ── writing texts ────────────────────────────────────────────────────────────────────────────────────────────

const months = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

function usual(type: SqlType['name'], day: string, time: string): string {
  if (type === 'date') return day;
  if (type === 'datetime2') return `${day} ${time}`;
  if (type === 'datetimeoffset') return `${day} ${time} +00:00`;
  const hour = Number(time.slice(0, 2));
  // Hours 0 and 12 are both shown as 12. Hour and day are filled with a space, not a zero: `Jan  2
  // 2026  1:45PM`.
  const shownHour = String(hour % 12 === 0 ? 12 : hour % 12).padStart(2);
  const shownDay = String(Number(day.slice(8))).padStart(2);
  const month = months[Number(day.slice(5, 7)) - 1]!;
  const half = hour < 12 ? 'AM' : 'PM';
  return `${month} ${shownDay} ${day.slice(0, 4)} ${shownHour}${time.slice(2, 5)}${half}`;
}

/** Tells when it was at offset 0, whatever the value's own offset is. */
export const UTC_STYLE = 127;

/** Null when the style is none of those known here. */
export function momentText(stored: string, type: SqlType['name'], style: number | null): string | null {
  const day = stored.slice(0, 10);
  const [year, month, date] = day.split('-');
  const time = stored.slice(11);
  // Twelve characters leave three digits of the second, as in `13:45:00.123`.
  const fraction = type === 'datetime' ? time.slice(0, 12) : time;
  const zone = type === 'datetimeoffset' ? ' +00:00' : '';
  const isDate = type === 'date';
  switch (style) {
    case null:
      return usual(type, day, time);
    case 23:
      return day;
    case 101:
      return `${month}/${date}/${year}`;
    case 103:
      return `${date}/${month}/${year}`;
    case 104:
      return `${date}.${month}.${year}`;
    case 105:
      return `${date}-${month}-${year}`;
    case 111:
      return `${year}/${month}/${date}`;
    case 112:
      return `${year}${month}${date}`;
    case 108:
      // A date has no time to show, so the caller is told that the style doesn't fit.
      return isDate ? null : time.slice(0, 8);
    case 120:
      return isDate ? day : `${day} ${time.slice(0, 8)}${zone}`;
    case 121:
      return isDate ? day : `${day} ${fraction}${zone}`;
    case 126: {
      const shown = type === 'datetime' && fraction.endsWith('.000') ? fraction.slice(0, 8) : fraction;
      // This form has no space before the offset, while styles 120 and 121 keep it.
      return isDate ? day : `${day}T${shown}${zone.trim()}`;
    }
    case UTC_STYLE:
      return type === 'datetimeoffset' ? `${day}T${time}Z` : null;
    default:
      return null;
  }
}

// ── adding and counting ──────────────────────────────────────────────────────────────────────────────────────

const partNames: Record<string, string[]> = {
  year: ['year', 'yy', 'yyyy'],
  quarter: ['quarter', 'qq', 'q'],
  month: ['month', 'mm', 'm'],
  day: ['day', 'dd', 'd', 'dayofyear', 'dy', 'y'],
  week: ['week', 'wk', 'ww'],
  hour: ['hour', 'hh'],
  minute: ['minute', 'mi', 'n'],
  second: ['second', 'ss', 's'],
  millisecond: ['millisecond', 'ms'],
};

export function datePart(written: string): string | null {
  const name = written.toLowerCase();
  // Letter case doesn't matter, and `dayofyear` counts as `day`. An unknown word gives null.
  return Object.keys(partNames).find((part) => partNames[part]!.includes(name)) ?? null;
}

export function isTimePart(part: string): boolean {
  return ['hour', 'minute', 'second', 'millisecond'].includes(part);
}

/**
 * Months differ in length, so these parts are counted in months and those below in seconds.
 * Milliseconds are in neither table and have their own branch wherever a part is used.
 */
const partMonths: Record<string, number> = { year: 12, quarter: 3, month: 1 };
const partSeconds: Record<string, number> = {
  week: 7 * secondsOfDay,
  day: secondsOfDay,
  hour: 3600,
  minute: 60,
  second: 1,
};

export function addToDate(part: string, count: number, stored: string, type: SqlType['name']): string {
  const moment = readMoment(stored);
  const monthsOfPart = partMonths[part];
  if (monthsOfPart !== undefined) {
    return writeMoment({ ...moment, seconds: addMonths(moment.seconds, count * monthsOfPart) }, type);
  }
  if (part === 'millisecond') {
    const ticks = moment.ticks + (count % 1000) * 10_000;
    // The remainder keeps the sign of `count`, so ticks may fall below zero. One millisecond taken
    // from 0 ticks gives -10,000; floor carries -1 second and leaves 9,990,000.
    const carried = Math.floor(ticks / 10_000_000);
    const seconds = moment.seconds + Math.trunc(count / 1000) + carried;
    return writeMoment({ seconds, ticks: ticks - carried * 10_000_000 }, type);
  }
  return writeMoment({ ...moment, seconds: moment.seconds + count * partSeconds[part]! }, type);
}

/** The day stays where it was, or becomes the last one of a shorter month. */
function addMonths(seconds: number, count: number): number {
  const date = new Date(seconds * 1000);
  const day = date.getUTCDate();
  // The day goes to the 1st before the month changes. Otherwise 31 January plus a month would run
  // over into March; so it reaches February and ends on the 28th or 29th.
  date.setUTCDate(1);
  date.setUTCMonth(date.getUTCMonth() + count);
  date.setUTCDate(Math.min(day, daysOfMonth(date)));
  return date.getTime() / 1000;
}

function daysOfMonth(date: Date): number {
  // Day 0 of the next month is the last of this one. Leap years repeat every 400 years, so the
  // year is moved to 2000 or later, because Date.UTC takes years 0 to 99 for 1900 to 1999.
  return new Date(Date.UTC(2000 + (date.getUTCFullYear() % 400), date.getUTCMonth() + 1, 0)).getUTCDate();
}

/** Counts the borders crossed: from 31 December to 1 January is one year. */
export function dateDifference(part: string, from: string, to: string): bigint {
  const start = borders(part, from);
  const end = borders(part, to);
  const difference = BigInt(end) - BigInt(start);
  // The result has to fit an int; in milliseconds that is not quite 25 days.
  if (difference > 2147483647n || difference < -2147483648n) {
    throw new SqlError(
      535,
      'The datediff function resulted in an overflow. The number of dateparts separating two date/time instances is too large. Try to use datediff with a less precise datepart.',
    );
  }
  return difference;
}

function borders(part: string, stored: string): number {
  const { seconds, ticks } = readMoment(stored);
  const monthsOfPart = partMonths[part];
  if (monthsOfPart !== undefined) {
    // Months are numbered through from year 0: December 2025 is 24311 and January 2026 is 24312.
    // Divided by 3 and rounded down they give 8103 and 8104, one quarter apart.
    const count = Number(stored.slice(0, 4)) * 12 + Number(stored.slice(5, 7)) - 1;
    return Math.floor(count / monthsOfPart);
  }
  if (part === 'millisecond') return seconds * 1000 + Math.floor(ticks / 10_000);
  // Weeks begin on Sunday; 4 January 1970 was one.
  const shift = part === 'week' ? 4 * secondsOfDay : 0;
  // Floor, unlike cutting toward zero, also keeps the borders right before 1970: one second before
  // it belongs to day -1, not to day 0.
  return Math.floor((seconds + shift) / partSeconds[part]!);
}

export function lastDayOfMonth(stored: string, monthsLater: number): string {
  // Starting from the 1st keeps the day from being shortened on the way. 2026-01-31 and one month
  // later give 2026-02-01, then 2026-03-01, and a day less is 2026-02-28.
  const first = addToDate('month', monthsLater, `${stored.slice(0, 8)}01`, 'date');
  return addToDate('day', -1, addToDate('month', 1, first, 'date'), 'date');
}

export function dateFromParts(year: number, month: number, day: number): string {
  const text = `${String(year).padStart(4, '0')}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
  // A negative or five-digit year, or a month of three digits, breaks the pattern and is refused
  // before isDay cuts the text at fixed places.
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text) || !isDay(text)) {
    throw new SqlError(
      289,
      'Cannot construct data type date, some of the arguments have values which are not valid.',
    );
  }
  return text;
}
