/** Stored dates and instants (`2026-01-02`, `2026-01-02 13:45:00.1234567`) to and from the protocol's day and tick counts. */

const dayLength = 86_400_000;
/** Days from 0001-01-01, where the protocol counts from, to 1970-01-01. */
const daysBeforeUnix = 719_162;
/** Days from 0001-01-01 to 1900-01-01, where DATETIME counts from. */
export const daysBefore1900 = 693_595;

const digits = (text: string, from: number, to: number): number => {
  let value = 0;
  for (let i = from; i < to; i++) value = value * 10 + text.charCodeAt(i) - 48;
  return value;
};

/** Days since 0001-01-01. */
export function dayNumber(stored: string): number {
  const year = digits(stored, 0, 4);
  const month = digits(stored, 5, 7);
  const day = digits(stored, 8, 10);
  if (year >= 100) return Date.UTC(year, month - 1, day) / dayLength + daysBeforeUnix;
  return new Date(0).setUTCFullYear(year, month - 1, day) / dayLength + daysBeforeUnix;
}

/** Units of 100 ns since midnight. */
export function ticksOfDay(stored: string): number {
  const seconds = digits(stored, 11, 13) * 3600 + digits(stored, 14, 16) * 60 + digits(stored, 17, 19);
  return seconds * 10_000_000 + digits(stored, 20, 27);
}

export function storedDate(days: number): string {
  return new Date((days - daysBeforeUnix) * dayLength).toISOString().slice(0, 10);
}

export function storedInstant(days: number, ticks: number): string {
  const seconds = Math.floor(ticks / 10_000_000);
  const fraction = String(ticks % 10_000_000).padStart(7, '0');
  const two = (value: number): string => String(value).padStart(2, '0');
  const time = `${two(Math.floor(seconds / 3600))}:${two(Math.floor(seconds / 60) % 60)}:${two(seconds % 60)}`;
  return `${storedDate(days)} ${time}.${fraction}`;
}
