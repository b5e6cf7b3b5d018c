/** The warehouses of the company: a directory that opens their stock, and the picker that hands one back. */

import type { WarehouseCard } from '../../../contract/records.ts';
import { ask, bridge } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import type { Column } from '../../controls/table.tsx';
import { PickerWindow } from '../../kits/picker/picker-window.tsx';
import { replyOf } from '../../kits/replies.ts';
import { useList } from '../../kits/use-list.tsx';
import { useLookupSearch } from '../../lookups.ts';
import type { ScreenProps } from '../../routes.ts';

const pickerColumns: Column<WarehouseCard>[] = [
  {
    id: 'number',
    label: 'رقم المستودع',
    kind: 'code',
    width: 140,
    value: ({ warehouseNumber }) => warehouseNumber,
  },
  { id: 'name', label: 'اسم المستودع', value: ({ warehouseName }) => warehouseName },
];
const directoryColumns: Column<WarehouseCard>[] = [
  ...pickerColumns,
  { id: 'keeper', label: 'أمين المستودع', width: 170, value: ({ keeperName }) => keeperName },
  { id: 'address', label: 'العنوان', width: 210, value: ({ address }) => address },
];

async function openStock({ id, warehouseNumber, warehouseName }: WarehouseCard, onOpened: () => void) {
  await bridge().openWarehouseStockWindow?.({ warehouseId: id, warehouseNumber, warehouseName });
  onOpened();
}

function handBack({ id, warehouseNumber, warehouseName, keeperName, address }: WarehouseCard) {
  void bridge().selectWarehouseCard?.({ id, warehouseNumber, warehouseName, keeperName, address });
}

export default function WarehouseDirectoryWindow({
  onClose,
  isPicker,
}: ScreenProps & { isPicker?: boolean }) {
  return (
    <PickerWindow
      title={isPicker ? 'اختيار مستودع' : 'دليل المستودعات'}
      onClose={onClose}
      list={useList('المستودعات', () => replyOf(ask('listWarehouseCards'), 'warehouses'), ['warehouse-card'])}
      search={useLookupSearch(isPicker ? 'warehouse-picker' : 'warehouse-directory')}
      searched={['warehouseNumber', 'warehouseName', 'keeperName', 'address']}
      placeholder="ابحث باسم أو رقم المستودع"
      tableLabel="جدول المستودعات"
      columns={isPicker ? pickerColumns : directoryColumns}
      nothing="لا توجد مستودعات"
      takenBy={isPicker ? 'confirmation' : 'double-click'}
      onTake={(warehouse) => (isPicker ? handBack(warehouse) : void openStock(warehouse, onClose))}
      tools={
        <Button icon="new" onClick={() => void bridge().openWarehouseCardWindow?.()}>
          مستودع جديد
        </Button>
      }
    />
  );
}
