/** Dates travel as year-month-day and are shown as day/month/year. */

export function todayIsoDate(date = new Date()): string {
  const [year, month, day] = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  return `${String(year).padStart(4, '0')}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
}

/** Anything but a year-month-day text is shown as it is. */
export function isoToDisplayDate(value: unknown): string {
  const text = value == null ? '' : String(value);
  const parts = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text.trim());
  return parts ? `${parts[3]}/${parts[2]}/${parts[1]}` : text;
}
