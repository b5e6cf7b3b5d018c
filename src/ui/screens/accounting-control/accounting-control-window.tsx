/** What the accounting engine keeps up to date, one view at a time. */

import { useState, type ComponentType } from 'react';
import { useHostEvent } from '../../bridge.ts';
import type { ScreenProps } from '../../routes.ts';
import { readWindowParam } from '../../window-params.ts';
import { ControlFrame } from './control-view.tsx';
import { InventoryView } from './inventory-view.tsx';
import { SettlementsView } from './settlements-view.tsx';

const ACCOUNTING_CONTROL_VIEW_TITLES = {
  settlements: 'تسوية الفواتير',
  inventory: 'تكلفة المخزون',
  'manufacturing-selector': 'متابعة التصنيع',
  manufacturing: 'متابعة التصنيع',
};

type ViewName = keyof typeof ACCOUNTING_CONTROL_VIEW_TITLES;

/** Each reads for itself, so that a late answer finds its view gone instead of another one. */
const views: Partial<Record<ViewName, ComponentType<ScreenProps & { title: string }>>> = {
  settlements: SettlementsView,
  inventory: InventoryView,
};

const DEFAULT_VIEW = 'settlements';

export default function AccountingControlWindow({ onClose }: ScreenProps) {
  const [view, setView] = useState(() => readWindowParam('view') || DEFAULT_VIEW);
  useHostEvent('onAccountingControlView', (next) => setView(next || DEFAULT_VIEW));
  const name = Object.hasOwn(ACCOUNTING_CONTROL_VIEW_TITLES, view) ? (view as ViewName) : null;
  const title = name ? ACCOUNTING_CONTROL_VIEW_TITLES[name] : 'مركز المحاسبة';
  const View = name && views[name];
  if (View) return <View title={title} onClose={onClose} />;
  return <ControlFrame title={title} onClose={onClose} />;
}
