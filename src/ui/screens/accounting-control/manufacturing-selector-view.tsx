/** Which period, material and warehouse the follow-up of manufacturing is about. */

import { useEffect, useState } from 'react';
import { bridge } from '../../bridge.ts';
import { Field } from '../../controls/field.tsx';
import { WarehousePickerField } from '../../controls/warehouse-picker-field.tsx';
import { CriterionField } from '../../kits/report/criterion.tsx';
import { PeriodFields, refusePeriod, SelectorWindow } from '../../kits/report/selector-window.tsx';
import { useWarehouseCards } from '../../lookups.ts';
import type { ControlViewProps } from './control-view.tsx';

export function ManufacturingSelectorView({ title, scope, onView, onClose }: ControlViewProps) {
  const { material, editedSelection, edit, apply } = scope;
  const [message, setMessage] = useState('');
  const warehouses = useWarehouseCards();
  useEffect(() => void bridge().resizeAccountingControlWindow?.('manufacturing-selector'), []);

  /** The report takes the place of the selector, and the window stays. */
  const show = async () => {
    const refusal = refusePeriod(editedSelection);
    setMessage(refusal);
    if (!refusal && (await apply())) onView('manufacturing');
    return false;
  };
  return (
    <SelectorWindow
      title={title}
      label="تحديد فترة تقرير التصنيع"
      canShow
      message={message}
      action="استعراض التقرير"
      onShow={show}
      onClose={onClose}
    >
      <div className="form" role="group" aria-label="الفترة">
        <PeriodFields period={editedSelection} onChange={edit} />
      </div>
      <div className="form" role="group" aria-label="نطاق العمليات">
        <CriterionField
          criterion={material}
          label="المادة"
          placeholder="كل المواد أو ابحث عن مادة"
          pickLabel="اختيار مادة"
          autoFocus
        />
        <Field label="المستودع">
          <WarehousePickerField
            mayBeEmpty
            value={editedSelection.warehouseName}
            options={warehouses}
            placeholder="كل المستودعات أو ابحث"
            onChange={(warehouseName) => edit({ warehouseName })}
          />
        </Field>
      </div>
    </SelectorWindow>
  );
}
