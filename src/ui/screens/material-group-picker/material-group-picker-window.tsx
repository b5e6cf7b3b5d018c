/** Hands a group of materials back to the window that asked. */

import type { MaterialGroup } from '../../../contract/records.ts';
import { ask, bridge, useHostEvent } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import type { Column } from '../../controls/table.tsx';
import { PickerWindow } from '../../kits/picker/picker-window.tsx';
import { replyOf } from '../../kits/replies.ts';
import { useList } from '../../kits/use-list.tsx';
import { useLookupSearch } from '../../lookups.ts';
import type { ScreenProps } from '../../routes.ts';

const columns: Column<MaterialGroup>[] = [
  {
    id: 'number',
    label: 'رمز المجموعة',
    kind: 'code',
    width: 140,
    value: (group) => group.groupNumber || '-',
  },
  { id: 'name', label: 'اسم المجموعة', value: (group) => group.groupName || 'مجموعة بدون اسم' },
];

export default function MaterialGroupPickerWindow({ onClose }: ScreenProps) {
  const list = useList('المجموعات', () => replyOf(ask('listMaterialGroups'), 'groups'), ['material-group']);
  useHostEvent('onMaterialGroupCacheChanged', ({ groups }) => list.replace(groups));
  return (
    <PickerWindow
      title="اختيار مجموعة"
      onClose={onClose}
      list={list}
      search={useLookupSearch('material-group-picker')}
      searched={['groupNumber', 'groupName']}
      tableLabel="قائمة المجموعات"
      columns={columns}
      nothing="لا توجد مجموعات"
      takenBy="click"
      onTake={({ id, groupNumber, groupName }) =>
        void bridge().selectMaterialGroup?.({ id, groupNumber, groupName })
      }
      tools={
        <Button
          icon="new"
          aria-label="إضافة مجموعة"
          onClick={() => void bridge().openMaterialGroupWindow?.({ action: 'new' })}
        >
          إضافة
        </Button>
      }
    />
  );
}
