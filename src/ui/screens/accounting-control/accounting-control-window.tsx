/** What the accounting engine keeps up to date, one view at a time. */

import { useState, type ComponentType } from 'react';
import { useHostEvent } from '../../bridge.ts';
import type { ScreenProps } from '../../routes.ts';
import { readWindowParam } from '../../window-params.ts';
import { ControlFrame, type ControlViewName, type ControlViewProps } from './control-view.tsx';
import { InventoryView } from './inventory-view.tsx';
import { useManufacturingScope } from './manufacturing-scope.ts';
import { ManufacturingSelectorView } from './manufacturing-selector-view.tsx';
import { ManufacturingView } from './manufacturing-view.tsx';
import { SettlementsView } from './settlements-view.tsx';

const ACCOUNTING_CONTROL_VIEW_TITLES: Record<ControlViewName, string> = {
  settlements: 'تسوية الفواتير',
  inventory: 'تكلفة المخزون',
  'manufacturing-selector': 'متابعة التصنيع',
  manufacturing: 'متابعة التصنيع',
};

/** Each reads for itself, so that a late answer finds its view gone instead of another one. */
const views: Record<ControlViewName, ComponentType<ControlViewProps>> = {
  settlements: SettlementsView,
  inventory: InventoryView,
  'manufacturing-selector': ManufacturingSelectorView,
  manufacturing: ManufacturingView,
};

const DEFAULT_VIEW = 'settlements';

export default function AccountingControlWindow({ onClose }: ScreenProps) {
  const [view, setView] = useState(() => readWindowParam('view') || DEFAULT_VIEW);
  useHostEvent('onAccountingControlView', (next) => setView(next || DEFAULT_VIEW));
  const scope = useManufacturingScope();
  if (!Object.hasOwn(views, view)) return <ControlFrame title="مركز المحاسبة" onClose={onClose} />;
  const name = view as ControlViewName;
  const View = views[name];
  const title = ACCOUNTING_CONTROL_VIEW_TITLES[name];
  return <View title={title} scope={scope} onView={setView} onClose={onClose} />;
}
