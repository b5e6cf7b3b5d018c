/** The calendar popup that serves the date fields of small windows. One page is shown again and again. */

import { useEffect, useId, useRef, useState } from 'react';
import { bridge, useHostEvent } from '../../bridge.ts';
import { dayOrToday } from '../../controls/calendar-days.ts';
import { MonthSheet } from '../../controls/calendar.tsx';

export default function DatePickerWindow() {
  const sheetId = useId();
  const grid = useRef<HTMLDivElement>(null);
  const [request, setRequest] = useState({ requestId: '', value: '' });
  const [marked, setMarked] = useState(() => dayOrToday(''));

  useHostEvent('onDatePickerShow', ({ requestId, value }) => {
    setRequest({ requestId: requestId ?? '', value: value ?? '' });
    setMarked(dayOrToday(value ?? ''));
    grid.current?.focus();
  });

  // After the subscription above: from now on the host may send show requests.
  useEffect(() => {
    void bridge().markDatePickerReady?.();
    const hideOnEscape = (event: KeyboardEvent) => {
      if (event.key === 'Escape') void bridge().hideDatePickerWindow?.();
    };
    addEventListener('keydown', hideOnEscape);
    return () => removeEventListener('keydown', hideOnEscape);
  }, []);

  return (
    <section className="calendar calendar--page" role="dialog" aria-label="اختيار التاريخ">
      <MonthSheet
        id={sheetId}
        value={request.value}
        marked={marked}
        onMark={setMarked}
        onChoose={(value) => void bridge().selectDatePickerDate?.({ requestId: request.requestId, value })}
        gridRef={grid}
      />
    </section>
  );
}
