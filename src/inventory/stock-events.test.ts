import { expect, test } from 'vitest';
import {
  buildMaterialCatalog,
  compareInventoryEvents,
  getSequenceKey,
  normalizeMaterialQuantity,
  toSortableSequenceKey,
} from './stock-events.ts';
import { createRandom } from '../shared/testing/random.ts';

const catalog = buildMaterialCatalog([
  { id: 7, material_name: 'قمح', unit_name: 'kg', unit2_name: 'Ton', unit2_factor: '1,000' },
  { id: '8', materialName: 'سكر', materialNumber: 'S-1', unitName: 'كغ' },
]);

test.each([
  [
    'a factor typed with a separator',
    { material_id: 7, unit: ' ton ', quantity: 2.5 },
    'id:7',
    2500,
    'configured',
  ],
  ['a kilogram under another name', { item: 'سكر', unit: 'كيلوغرام', quantity: -3 }, 'id:8', 3, 'configured'],
  ['a material by its number', { itemName: 's-1', unitName: 'كغ', quantity: 1 }, 'id:8', 1, 'configured'],
  ['a unit that the material lacks', { item: 'سكر', unit: 'علبة', quantity: 4 }, 'id:8', 4, 'fallback-1'],
  [
    'an unknown material',
    { item: ' Red  Tea', unit: 'BOX', quantity: 4 },
    'name:red tea::unit:box',
    4,
    'fallback-1',
  ],
])('%s', (_, line, materialKey, baseQuantity, conversionSource) => {
  expect(normalizeMaterialQuantity(line, catalog)).toMatchObject({
    materialKey,
    baseQuantity,
    conversionSource,
  });
});

test('the stored key sorts as the events do', () => {
  const random = createRandom(6);
  const events = random.list(300, () => ({
    postingDate: `2026-01-0${random.whole(1, 4)}`,
    sourcePriority: random.pick([10, 20, 60, undefined]),
    createdAt: random.pick(['', '2026-01-01T08:00:00.000Z', '2026-01-01T10:00:00.000Z']),
    documentId: random.whole(1, 120),
    subOrder: random.pick([0, 1, 100]),
    lineNo: random.whole(1, 30),
    sourceLineId: random.whole(1, 3),
    sourceType: 'sale' as const,
  }));
  const sorted = events
    .sort(compareInventoryEvents)
    .map((event) => toSortableSequenceKey(getSequenceKey(event)));
  expect([...sorted].sort()).toEqual(sorted);
});
