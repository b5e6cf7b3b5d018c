/** A date field. Its calendar opens in the window or, where the window is too small for it, as a popup of the host. */

import { useId, useRef, useState, type FocusEvent, type KeyboardEvent } from 'react';
import { isoToDisplayDate } from '../../shared/dates.ts';
import { toLatinDigits } from '../../shared/values.ts';
import { bridge, useHostEvent } from '../bridge.ts';
import { dayByTyping, dayOrToday, monthOf } from './calendar-days.ts';
import { dayId, handleSheetKey, MonthSheet } from './calendar.tsx';
import { useFieldAttributes } from './field.tsx';
import { Icon } from './icon.tsx';
import { placeCalendar, usePopup } from './popup.ts';

interface DatePickerInputProps {
  /** Year-month-day, or empty. */
  value: string;
  onChange: (day: string) => void;
  /** Needed outside a `Field`. */
  ariaLabel?: string;
  disabled?: boolean;
  /** For windows lower than the calendar. */
  externalWindow?: boolean;
}

const newRequestId = () => `date-picker-${Date.now()}-${Math.random().toString(36).slice(2)}`;

export function DatePickerInput({
  value,
  onChange,
  ariaLabel,
  disabled,
  externalWindow,
}: DatePickerInputProps) {
  const sheetId = useId();
  const attributes = useFieldAttributes();
  const [requestId] = useState(newRequestId);
  const [isOpen, setOpen] = useState(false);
  const [marked, setMarked] = useState(() => dayOrToday(value));
  const { field, popup } = usePopup<HTMLButtonElement, HTMLDivElement>(
    isOpen,
    placeCalendar,
    monthOf(marked),
  );

  useHostEvent('onDatePickerDateSelected', (answer) => {
    if (answer.requestId === requestId && answer.value) onChange(answer.value);
  });

  const open = () => {
    if (externalWindow) {
      const { left, top, right, bottom } = field.current!.getBoundingClientRect();
      void bridge().openDatePickerWindow?.({ requestId, value, anchor: { left, top, right, bottom } });
      return;
    }
    // The sheet stays at the month where it was left; within it the keys start from the chosen day.
    const selected = dayOrToday(value);
    if (monthOf(selected) === monthOf(marked)) setMarked(selected);
    setOpen(true);
  };
  const choose = (day: string) => {
    setMarked(day);
    setOpen(false);
    field.current?.focus();
    onChange(day);
  };

  /** Digits open the sheet, too, and lead to the day that they name. */
  const typed = useRef('');
  const typedDay = () => dayByTyping(dayOrToday(value), typed.current);
  const typeDay = (event: KeyboardEvent): boolean => {
    const key = toLatinDigits(event.key);
    const goesOn = isOpen && typed.current !== '' && /^[\d/.-]$/.test(key);
    if (externalWindow || event.ctrlKey || event.altKey || !(goesOn || /^\d$/.test(key))) return false;
    event.preventDefault();
    const text = goesOn ? typed.current + key : key;
    typed.current = Number(text.slice(0, 2)) > 31 ? key : text;
    if (!isOpen) open();
    setMarked(typedDay() ?? dayOrToday(value));
    return true;
  };

  /** What was typed counts, however the field is left. What names no day changes nothing. */
  const leave = () => {
    const day = isOpen && typedDay();
    if (day) onChange(day);
    typed.current = '';
    setOpen(false);
  };

  const handleKey = (event: KeyboardEvent) => {
    if (event.target === field.current && typeDay(event)) return;
    if (event.key === 'Tab' && typed.current) return leave();
    typed.current = '';
    if (isOpen && event.key === 'Escape') {
      event.stopPropagation();
      setOpen(false);
      field.current?.focus();
    } else if (event.target !== field.current) return;
    else if (isOpen) handleSheetKey(event, { marked, onMark: setMarked, onChoose: choose });
    else if (event.key === 'ArrowDown') {
      event.preventDefault();
      open();
    }
  };
  const closeWhenLeft = (event: FocusEvent) => {
    if (!event.currentTarget.contains(event.relatedTarget)) leave();
  };

  return (
    <div className="drop" onKeyDown={handleKey} onBlur={closeWhenLeft}>
      <button
        type="button"
        className="control"
        role="combobox"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-label={ariaLabel}
        aria-controls={isOpen ? sheetId : undefined}
        aria-activedescendant={isOpen ? dayId(sheetId, marked) : undefined}
        disabled={disabled}
        ref={field}
        onClick={() => (isOpen ? setOpen(false) : open())}
        {...attributes}
      >
        <Icon name="calendar" />
        <span className="control__value code">
          {value.split('-').length === 3 && isoToDisplayDate(value)}
        </span>
      </button>
      {isOpen && (
        <div
          className="calendar"
          popover="manual"
          role="dialog"
          aria-label="اختيار التاريخ"
          ref={popup}
          onMouseDown={(event) => event.preventDefault()}
        >
          <MonthSheet id={sheetId} value={value} marked={marked} onMark={setMarked} onChoose={choose} />
        </div>
      )}
    </div>
  );
}
