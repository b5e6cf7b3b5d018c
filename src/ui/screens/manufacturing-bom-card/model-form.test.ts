import { expect, test } from 'vitest';
import { productionModel } from '../../testing.ts';
import { checkModel, modelState, type ModelState } from './model-form.ts';

const stored = modelState(productionModel(7, 'خلطة'));
const product = (index: number, quantity: string, share: string): ModelState['outputs'][number] => ({
  ...stored.outputs[index]!,
  ...{ item: `منتج ${index}`, quantity, share },
});
const making = (...outputs: ModelState['outputs'][number][]): ModelState => ({ ...stored, outputs });
const costing = (cost: Partial<ModelState['costs'][number]>): ModelState => ({
  ...stored,
  costs: [{ ...stored.costs[0]!, ...cost }],
});

test.each([
  ['a stored model', stored, undefined],
  ['no quantity of its product', making(product(0, '0', '')), 'quantity'],
  ['shares that leave a tenth', making(product(0, '1', '70'), product(1, '1', '20')), 'share'],
  ['a cost with only a statement', costing({ description: 'وردية' }), 'account'],
  ['a cost without an amount', costing({ account: '512 - أجور' }), 'amount'],
  ['a second product without a quantity', making(product(0, '1', ''), product(1, '', '')), 'quantity'],
])('%s', (_name, form, columnId) => {
  expect(checkModel(form)?.cell?.columnId).toBe(columnId);
});

test('a model of an older file makes one piece of what its header names', () => {
  const [first] = modelState(productionModel(7, 'خلطة', { outputQuantity: 0 })).outputs;
  expect(first).toMatchObject({ item: 'خلطة زعتر', unit: 'كغ', quantity: '1.00', share: '100.00' });
});
