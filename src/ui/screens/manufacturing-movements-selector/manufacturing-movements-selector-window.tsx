/** Of which days the movements of manufacturing are to be shown. */

import { useState } from 'react';
import { bridge } from '../../bridge.ts';
import { PeriodFields, refusePeriod, SelectorWindow } from '../../kits/report/selector-window.tsx';
import type { ScreenProps } from '../../routes.ts';
import { readReportPeriodParams } from '../../window-params.ts';

export default function ManufacturingMovementsSelectorWindow({ onClose }: ScreenProps) {
  const [period, setPeriod] = useState(readReportPeriodParams);
  const [message, setMessage] = useState('');
  const refusal = refusePeriod(period);
  /** The host closes this window once the list is open. */
  const show = async () => {
    setMessage(refusal);
    if (refusal) return false;
    const isOpened = await bridge()
      .openManufacturingMovementsPreviewWindow?.(period)
      .catch(() => false);
    if (!isOpened) setMessage('تعذر فتح حركات التصنيع');
    return false;
  };
  return (
    <SelectorWindow
      title="حركات التصنيع"
      label="تحديد فترة حركات التصنيع"
      canShow={period.fromDate !== '' && period.toDate !== ''}
      hint={refusal}
      message={message}
      action="استعراض الحركات"
      startsAtButton
      onShow={show}
      onClose={onClose}
    >
      <PeriodFields period={period} onChange={setPeriod} />
    </SelectorWindow>
  );
}
