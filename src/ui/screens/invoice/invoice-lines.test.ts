import { expect, test } from 'vitest';
import type { InvoiceLine } from '../../../contract/invoice-records.ts';
import { returnedLines } from './invoice-form.ts';
import { withQuantity } from './invoice-lines.ts';

test('a part of a returned line brings back its part of gifts, discount and addition', () => {
  const sold = {
    item: 'شاي',
    quantity: '4',
    price: '10',
    giftQuantity: 2,
    discountValue: 10,
    additionValue: 0,
  };
  const [line] = returnedLines([sold as InvoiceLine]);
  const part = { giftQuantity: '0.5', discountValue: '2.5', additionValue: '' };
  expect(withQuantity(line!, '1', undefined)).toEqual({ quantity: '1', ...part });
  expect(withQuantity({ ...line!, ...part }, '4', undefined)).toMatchObject({
    giftQuantity: '2',
    discountValue: '10',
  });
});
