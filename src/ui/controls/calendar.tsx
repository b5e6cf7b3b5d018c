/** The month sheet of date fields, in the window and as its own popup. */

import type { KeyboardEvent, Ref } from 'react';
import { Button } from './button.tsx';
import { addMonths, dayByKey, dayOrToday, monthOf, monthTitle, monthWeeks } from './calendar-days.ts';
import { todayIsoDate } from '../../shared/dates.ts';

const WEEKDAYS = [
  ['ح', 'الأحد'],
  ['ن', 'الاثنين'],
  ['ث', 'الثلاثاء'],
  ['ر', 'الأربعاء'],
  ['خ', 'الخميس'],
  ['ج', 'الجمعة'],
  ['س', 'السبت'],
] as const;

interface MonthSheetProps {
  id: string;
  /** The chosen day; today when it is empty. */
  value: string;
  /** The day on which the keys stand. It also tells which month is shown. */
  marked: string;
  onMark: (day: string) => void;
  onChoose: (day: string) => void;
  /** Gives the grid the focus; without it the keys come from the field. */
  gridRef?: Ref<HTMLDivElement>;
}

export const dayId = (sheetId: string, day: string): string => `${sheetId}-${day}`;

/** Moves on the sheet and chooses with Enter or the space bar. Answers whether the key was one of these. */
export function handleSheetKey(
  event: KeyboardEvent,
  { marked, onMark, onChoose }: Pick<MonthSheetProps, 'marked' | 'onMark' | 'onChoose'>,
): boolean {
  const next = dayByKey(marked, event.key);
  if (next) onMark(next);
  else if (event.key === 'Enter' || event.key === ' ') onChoose(marked);
  else return false;
  event.preventDefault();
  event.stopPropagation();
  return true;
}

export function MonthSheet({ id, value, marked, onMark, onChoose, gridRef }: MonthSheetProps) {
  const month = monthOf(marked);
  const selected = dayOrToday(value);
  return (
    <>
      <div className="calendar__head">
        <Button
          kind="quiet"
          icon="previous"
          label="الشهر السابق"
          onClick={() => onMark(addMonths(marked, -1))}
        />
        <span aria-live="polite">{monthTitle(month)}</span>
        <Button kind="quiet" icon="next" label="الشهر التالي" onClick={() => onMark(addMonths(marked, 1))} />
      </div>
      <div
        className="calendar__days"
        role="grid"
        id={id}
        aria-label={monthTitle(month)}
        ref={gridRef}
        tabIndex={gridRef ? 0 : undefined}
        aria-activedescendant={gridRef ? dayId(id, marked) : undefined}
        onKeyDown={gridRef ? (event) => handleSheetKey(event, { marked, onMark, onChoose }) : undefined}
      >
        <div role="row">
          {WEEKDAYS.map(([letter, name]) => (
            <span key={letter} className="calendar__weekday" role="columnheader" aria-label={name}>
              {letter}
            </span>
          ))}
        </div>
        {monthWeeks(month).map((week) => (
          <div key={week[0]} role="row">
            {week.map((day) => (
              <span
                key={day}
                className="calendar__day"
                role="gridcell"
                id={dayId(id, day)}
                aria-selected={day === selected}
                data-marked={day === marked || undefined}
                data-outside={monthOf(day) === month ? undefined : true}
                onClick={() => onChoose(day)}
              >
                {Number(day.slice(8))}
              </span>
            ))}
          </div>
        ))}
      </div>
      <Button onClick={() => onChoose(todayIsoDate())}>اليوم</Button>
    </>
  );
}
