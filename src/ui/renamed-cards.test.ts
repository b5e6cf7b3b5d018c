import { expect, test } from 'vitest';
import { findRenamed, tellRenamed, withCardIds, withRenamed } from './renamed-cards.ts';
import { accountCard, materialCard, warehouseCard } from './testing.ts';

const renamed = [
  ...findRenamed(
    'account',
    [accountCard(1, '131', 'الصندوق'), accountCard(2, '41', 'المبيعات')],
    [accountCard(1, '132', 'صندوق المعرض'), accountCard(2, '41', 'المبيعات')],
  ),
  ...findRenamed('warehouse', [warehouseCard(1, 'الرئيسي')], [warehouseCard(1, 'مستودع حلب')]),
  ...findRenamed('material', [materialCard(1, 'شاي')], [materialCard(1, 'شاي أخضر')]),
  ...findRenamed(
    'material',
    [materialCard(3, 'خدمة', { unitName: '' }), materialCard(4, 'رز', { unitName: 'كيس' })],
    [materialCard(3, 'خدمة', { unitName: 'ساعة' }), materialCard(4, 'رز', { unitName: 'شوال' })],
  ),
];

test.each<[string, object, object]>([
  ['the bare name', { supplier: 'الصندوق' }, { supplier: 'صندوق المعرض' }],
  ['number and name', { cashAccountName: '131 - الصندوق' }, { cashAccountName: '132 - صندوق المعرض' }],
  ['the number alone', { lines: [{ account: '131' }] }, { lines: [{ account: '132' }] }],
  ["a pattern's warehouse", { warehouseName: 'W-1 - الرئيسي' }, { warehouseName: 'W-1 - مستودع حلب' }],
  [
    'a line by its id',
    { rows: [{ item: 'شاي', materialId: '1' }] },
    { rows: [{ item: 'شاي أخضر', materialId: '1' }] },
  ],
  [
    'not another material of that name',
    { rows: [{ item: 'شاي', materialId: '2' }] },
    { rows: [{ item: 'شاي', materialId: '2' }] },
  ],
  [
    'the units of its materials',
    {
      rows: [
        { materialId: '4', unit: 'كيس' },
        { materialId: '3', unit: '' },
        { materialId: '2', unit: 'كيس' },
      ],
    },
    {
      rows: [
        { materialId: '4', unit: 'شوال' },
        { materialId: '3', unit: 'ساعة' },
        { materialId: '2', unit: 'كيس' },
      ],
    },
  ],
  ['no other field', { notes: 'الصندوق' }, { notes: 'الصندوق' }],
])('a typed document follows a renamed card by %s', (_, form, expected) => {
  expect(withRenamed(form, renamed)).toEqual(expected);
});

test('a document that is saved takes along the ids of its cards', () => {
  tellRenamed(
    'account',
    [],
    [accountCard(7, '1215', 'سامر'), accountCard(8, '41', 'نقد'), accountCard(9, '42', 'نقد')],
  );
  tellRenamed('warehouse', [], [warehouseCard(3, 'الرئيسي')]);
  const known = { supplier: 'سامر', warehouseName: 'W-3 - الرئيسي' };
  expect(withCardIds(known)).toEqual({ ...known, partyAccountId: '7', warehouseId: '3' });
  const unclear = { supplier: 'نقد', warehouseName: 'المعرض', notes: 'سامر' };
  expect(withCardIds(unclear)).toEqual(unclear);
});
