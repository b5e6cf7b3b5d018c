/** The pickers: the request that opens one, the one by which it gives its choice, and the event that brings it to the window that asked. */
import type { BridgeEvents, EventName, RequestName } from './bridge.ts';
import type { LookupPickerType } from './events.ts';
import type { PayloadOf } from './forms.ts';

export const pickers = {
  'account-picker': {
    opens: 'openAccountPickerWindow',
    chooses: 'selectAccountCard',
    chosen: 'onAccountSelected',
  },
  'cost-center-picker': {
    opens: 'openCostCenterPickerWindow',
    chooses: 'selectCostCenter',
    chosen: 'onCostCenterSelected',
  },
  'currency-picker': {
    opens: 'openCurrencyPickerWindow',
    chooses: 'selectCurrency',
    chosen: 'onCurrencySelected',
  },
  'material-group-picker': {
    opens: 'openMaterialGroupPickerWindow',
    chooses: 'selectMaterialGroup',
    chosen: 'onMaterialGroupSelected',
  },
  'material-picker': {
    opens: 'openMaterialPickerWindow',
    chooses: 'selectMaterialCard',
    chosen: 'onMaterialSelected',
  },
  'warehouse-picker': {
    opens: 'openWarehousePickerWindow',
    chooses: 'selectWarehouseCard',
    chosen: 'onWarehouseSelected',
  },
} as const satisfies Record<
  LookupPickerType,
  { opens: RequestName; chooses: RequestName; chosen: EventName }
>;

export type Choice<Picker extends LookupPickerType> = PayloadOf<
  BridgeEvents[(typeof pickers)[Picker]['chosen']]
>;
