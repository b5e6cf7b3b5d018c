import { expect, test } from 'vitest';
import { orderToEdit } from './order-values.ts';

test('amounts from outside are corrected as they count, and what is no number as it was written', () => {
  const line = { itemName: 'شاي', unit: 'كيس', quantity: '2,5', unitPrice: '1,234.50', discount: 'كثير' };
  const { lines } = orderToEdit({ customerName: 'سامر', currency: 'USD', lines: [line] });
  expect(lines[0]).toMatchObject({ quantity: 2.5, unitPrice: 1234.5, discount: 'كثير' });
});
