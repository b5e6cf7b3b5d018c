import { describe, expect, test } from 'vitest';
import { buildManufacturingCostSync, calculateManufacturingCostVariance } from './manufacturing-cost-sync.ts';
import { INVENTORY_VALUATION_POLICIES } from '../shared/stock/valuation-policies.ts';
import { replayInventoryValuationPolicy } from './policy-valuation.ts';

type Row = [type: string, quantity: number, unitCost: number, more?: object];
const toRows = (rows: Row[]) =>
  rows.map(([source_type, quantity_delta, unit_cost_base, more], index) => ({
    sequence_key: String(index).padStart(3, '0'),
    source_type,
    quantity_delta: String(quantity_delta),
    unit_cost_base,
    value_delta_base: quantity_delta * unit_cost_base,
    warehouse_key: 'id:1',
    material_key: 'id:1',
    ...more,
  }));

const history: Row[] = [
  ['purchase', 10, 30, { purchase_net_factor: 0.9 }],
  ['sale', -6, 30],
  ['purchase', 10, 20, { purchase_net_factor: 0.8 }],
  ['purchase', 2, 5, { purchase_net_factor: 0.8 }],
  ['sale', -2, 20.625],
];

test('one history has a value of its own under each policy', () => {
  const values = [...INVENTORY_VALUATION_POLICIES].map((policy) => [
    policy,
    replayInventoryValuationPolicy(toRows(history).reverse(), policy).balances[0]?.value,
  ]);
  expect(Object.fromEntries(values)).toEqual({
    default: 300 - 180 + 200 + 10 - 41.25,
    average: 288.75,
    maximum: 14 * 30,
    'last-purchase': 14 * 5,
    'last-purchase-net': 14 * 5 * 0.8,
    fifo: 2 * 30 + 10 * 20 + 2 * 5,
    'layer-average': 256.6666666667,
  });
});

describe('first in, first out', () => {
  const other = { warehouse_key: 'id:2', source_line_id: 5 };
  test.each<[string, Row[], [quantity: number, value: number][]]>([
    [
      'a transfer takes its layers along',
      [
        ['purchase', 10, 30],
        ['purchase', 10, 20],
        ['transfer_out', -12, 25, { source_line_id: 5 }],
        ['transfer_in', 12, 25, other],
      ],
      [
        [8, 8 * 20],
        [12, 10 * 30 + 2 * 20],
      ],
    ],
    [
      'a receipt first covers what was sold before it',
      [
        ['sale', -5, 0],
        ['purchase', 8, 10],
      ],
      [[3, 3 * 10]],
    ],
    [
      'what is missing is valued at the last cost',
      [
        ['purchase', 4, 10],
        ['sale', -6, 10],
      ],
      [[-2, -2 * 10]],
    ],
  ])('%s', (_, rows, expected) => {
    const { balances } = replayInventoryValuationPolicy(toRows(rows), ' FIFO ');
    expect(balances.map((balance) => [balance.quantity, Math.round(balance.value * 1e6) / 1e6])).toEqual(
      expected,
    );
  });
});

test('operations are charged what their movements cost', () => {
  const sync = buildManufacturingCostSync([
    {
      source_id: 1,
      source_line_id: 5,
      source_type: 'manufacturing_input',
      entered_quantity: 2000,
      value_delta_base: -560.7142857143,
    },
    {
      sourceId: '1',
      sourceLineId: '6',
      sourceType: 'manufacturing_output',
      enteredQuantity: 1800,
      valueDeltaBase: 2560.7142857143,
    },
    { source_id: 1, source_type: 'manufacturing_input', entered_quantity: 1, value_delta_base: 9 },
    { source_id: 1, source_line_id: 7, source_type: 'sale', entered_quantity: 1, value_delta_base: 9 },
  ]);
  expect(sync.lines.map((line) => line.unitCost)).toEqual([0.2803571429, 1.4226190476]);
  expect(sync.operations).toEqual([
    { operationId: 1, consumedTotal: 560.7142857143, producedTotal: 2560.7142857143 },
  ]);
  // The last of a material, worth 10 less than nothing, made into something with costs of 25.
  const belowZero = [
    { source_type: 'manufacturing_input', entered_quantity: 1, value_delta_base: 10 },
    { source_type: 'manufacturing_output', entered_quantity: 3, value_delta_base: 15 },
  ].map((movement, index) => ({ source_id: 2, source_line_id: index + 1, ...movement }));
  expect(buildManufacturingCostSync(belowZero)).toMatchObject({
    lines: [{ unitCost: -10 }, { unitCost: 5 }],
    operations: [{ consumedTotal: -10, producedTotal: 25 - 10 }],
  });
  expect([
    calculateManufacturingCostVariance(0, 2560.71),
    calculateManufacturingCostVariance(2500, 2560.71),
  ]).toEqual([0, 60.71]);
});
