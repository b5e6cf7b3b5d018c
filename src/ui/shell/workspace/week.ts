/** The week on the workspace: from Monday to Sunday. Days are year-month-day texts. */

import { addDays } from '../../../shared/dates.ts';
import { toDate } from '../../controls/calendar-days.ts';

/** By weekday, Sunday first. */
const WEEKDAY_SHORT_NAMES = ['أح', 'اث', 'ثل', 'أر', 'خم', 'جم', 'سب'];

const fullDate = new Intl.DateTimeFormat('ar-SY-u-nu-latn', { dateStyle: 'full' });

export const startOfWeekMonday = (day: string): string => addDays(day, -((toDate(day).getDay() + 6) % 7));

export const buildWeekCalendarDays = (today: string) =>
  [0, 1, 2, 3, 4, 5, 6].map((count) => {
    const dateKey = addDays(startOfWeekMonday(today), count);
    const date = toDate(dateKey);
    return {
      dateKey,
      day: date.getDate(),
      name: WEEKDAY_SHORT_NAMES[date.getDay()]!,
      active: dateKey === today,
      fullLabel: fullDate.format(date),
    };
  });
