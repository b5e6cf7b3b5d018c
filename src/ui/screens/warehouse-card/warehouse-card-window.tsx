/** The card of one warehouse. */

import { ask, bridge } from '../../bridge.ts';
import { CardField, RecordCardWindow } from '../../kits/record-card/record-card-window.tsx';
import { distinct, required } from '../../kits/record-card/records.ts';
import { useRecordCard } from '../../kits/record-card/use-record-card.ts';
import { replyOf } from '../../kits/replies.ts';
import type { ScreenProps } from '../../routes.ts';

/** Phone, notes and the flag have no field: a save sends them back as they came. */
const blank = {
  warehouseNumber: '',
  warehouseName: '',
  keeperName: '',
  phone: '',
  address: '',
  notes: '',
  isActive: true,
};

const names = { number: 'warehouseNumber', name: 'warehouseName' } as const;

export default function WarehouseCardWindow({ onClose }: ScreenProps) {
  const card = useRecordCard({
    texts: {
      record: 'المستودع',
      records: 'المستودعات',
      thisRecord: 'هذا المستودع',
      nothingToDelete: 'لا يوجد مستودع محفوظ لحذفه',
    },
    number: 'warehouseNumber',
    name: 'warehouseName',
    blank,
    list: () => replyOf(ask('listWarehouseCards'), 'warehouses'),
    kinds: ['warehouse-card'],
    save: (warehouse) => replyOf(ask('saveWarehouseCard', warehouse), 'warehouse'),
    remove: (card) => replyOf(ask('deleteWarehouseCard', card), 'warehouse'),
    checks: [
      required('warehouseNumber', 'رقم المستودع مطلوب'),
      required('warehouseName', 'اسم المستودع مطلوب'),
      distinct(names, 'number', () => 'رقم المستودع مستخدم بالفعل'),
      distinct(names, 'name', () => 'اسم المستودع مستخدم بالفعل'),
    ],
    searched: ['warehouseName', 'warehouseNumber', 'keeperName', 'address'],
    severalFound: (search) => void bridge().openWarehouseDirectoryWindow?.({ search }),
  });
  return (
    <RecordCardWindow title="بطاقة مستودع" card={card} onClose={onClose}>
      <CardField card={card} field="warehouseNumber" label="رقم المستودع" kind="code" width={300} required />
      <CardField card={card} field="warehouseName" label="اسم المستودع" required isStart />
      <CardField card={card} field="keeperName" label="أمين المستودع" />
      <CardField card={card} field="address" label="العنوان" />
    </RecordCardWindow>
  );
}
