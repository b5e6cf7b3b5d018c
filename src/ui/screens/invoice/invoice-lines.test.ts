import { expect, test } from 'vitest';
import type { InvoiceLine } from '../../../contract/invoice-records.ts';
import { blankLine, returnedLines, type GridLine } from './invoice-form.ts';
import { lineColumns, withQuantity } from './invoice-lines.ts';
import type { InvoicePattern } from '../../kits/stock-lines/stock-line.ts';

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

test('of a returned line only the quantity is typed: all else is as it was sold', () => {
  const visibleFields = [
    'item',
    'unit',
    'quantity',
    'gift',
    'unitPrice',
    'discountPercent',
    'statement',
    'total',
  ];
  const work = {
    findMaterial: () => null,
    priceAgain: () => undefined,
    materialOf: () => undefined,
    netsOf: () => undefined,
    more: [],
  };
  const columns = lineColumns({ visibleFields } as unknown as InvoicePattern, work);
  const typedOf = (line: GridLine) =>
    columns.filter(({ isReadOnly }) => !isReadOnly?.(line)).map(({ id }) => id);
  const [returned] = returnedLines([{ item: 'شاي', quantity: '4', price: '10' } as InvoiceLine]);
  expect(typedOf(returned!)).toEqual(['item', 'quantity', 'statement']);
  expect(typedOf(blankLine(1))).toHaveLength(visibleFields.length);
});
