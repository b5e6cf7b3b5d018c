import { expect, test } from 'vitest';
import { withShares } from '../../kits/stock-lines/product-lines.ts';
import { materialCard, productionModel } from '../../testing.ts';
import { checkModel, modelState, modelToSave, type ModelState } from './model-form.ts';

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

test.each([
  ['the only product bears all', [product(0, '3', '40')], [100]],
  ['without shares the quantities decide', [product(0, '3', ''), product(1, '1', '')], [75, 25]],
  [
    'a ton and 250 kilograms are 1,250 kilograms',
    [{ ...product(0, '1', ''), unit: 'طن' }, product(1, '250', '')],
    [80, 20],
  ],
])('%s', (_name, outputs, shares) => {
  const flour = materialCard(1, 'منتج 0', { unitName: 'كغ', unit2Name: 'طن', unit2Factor: '1,000' });
  const sent = modelToSave(making(...withShares(outputs, [flour])));
  expect(sent.outputs?.map(({ allocationPercent }) => allocationPercent)).toEqual(shares);
});

test('a model of an older file makes one piece of what its header names', () => {
  const [first] = modelState(productionModel(7, 'خلطة', { outputQuantity: 0 })).outputs;
  expect(first).toMatchObject({ item: 'خلطة زعتر', unit: 'كغ', quantity: '1.00', share: '100.00' });
});
