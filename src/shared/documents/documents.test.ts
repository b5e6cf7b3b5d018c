import { expect, test } from 'vitest';
import { mergeWithBlankRows, resolveDocumentPosition } from './document-grid.ts';
import {
  accountCardFormSignature,
  inventoryDocumentFormSignature,
  invoiceFormSignature,
  journalFormSignature,
} from './form-signatures.ts';
import {
  extraCostsTotal,
  inputWarehouseOf,
  outputWarehouseOf,
  producedItemsOf,
} from '../stock/manufacturing-operations.ts';
import { defaultUnitName } from '../stock/materials.ts';

test('a grid of five slots stays five rows long', () => {
  const blank = [1, 2, 3, 4, 5].map((id) => ({ id, item: '' }));
  const saved = [
    { id: 77, item: 'أ' },
    { id: 78, item: 'ب' },
  ];
  expect(mergeWithBlankRows(saved, blank).map((row) => row.id + row.item)).toEqual([
    '1أ',
    '2ب',
    '3',
    '4',
    '5',
  ]);
  expect(mergeWithBlankRows(saved, blank.slice(0, 1))).toHaveLength(2);
});

const documents = [
  { id: 4, operationNumber: 'T-1' },
  { id: 9, operationNumber: 'T-2' },
];

test.each([
  { name: 'its id', reference: { documentId: 9 }, position: 2 },
  { name: 'its number', reference: { voucher: ' T-2 ' }, position: 2 },
  { name: 'the position it carries', reference: { id: 5, documentPosition: '7' }, position: 7 },
  { name: 'a bare position', reference: '12', position: 12 },
  { name: 'nothing', reference: null, position: null },
])('a document is placed by $name', ({ reference, position }) => {
  expect(resolveDocumentPosition(reference, documents, 'operationNumber')).toBe(position);
});

const line = { item: 'زيت', quantity: '2' };

test.each([
  {
    name: 'a blank row with a warehouse',
    sign: invoiceFormSignature,
    changed: { rows: [{ warehouse: 'أ' }] },
    same: true,
  },
  { name: 'blanks around a text', sign: invoiceFormSignature, changed: { notes: '  ' }, same: true },
  {
    name: 'the default status',
    sign: invoiceFormSignature,
    changed: { documentStatus: 'posted' },
    same: true,
  },
  {
    name: 'the gift of a line',
    sign: invoiceFormSignature,
    changed: { rows: [{ ...line, giftQuantity: '1' }] },
    base: { rows: [line] },
    same: false,
  },
  {
    name: 'a general discount',
    sign: invoiceFormSignature,
    changed: { adjustmentRows: [{ discount: '1' }] },
    same: false,
  },
  {
    name: 'a required cost centre',
    sign: accountCardFormSignature,
    changed: { requireCostCenter: true },
    same: false,
  },
  {
    name: 'a payment link',
    sign: journalFormSignature,
    changed: { rows: [{ account: 'أ', paymentLink: '1' }] },
    base: { rows: [{ account: 'أ' }] },
    same: false,
  },
  {
    name: 'the unit of a line',
    sign: inventoryDocumentFormSignature,
    changed: { rows: [{ unit: 'كغ' }] },
    same: false,
  },
])('a form changed by $name has the same signature: $same', ({ sign, changed, base = {}, same }) => {
  expect(sign(changed) === sign(base)).toBe(same);
});

test('manufacturing operations of any age name their warehouses, items and costs', () => {
  expect(outputWarehouseOf({ warehouseName: ' ' })).toBe('معمل');
  expect(inputWarehouseOf({ outputWarehouseName: 'أ' })).toBe('أ');
  expect(producedItemsOf({ producedItems: [], producedItem: 'خبز' })).toEqual(['خبز']);
  const extraCosts = [
    { amountBase: 0, amount: 50 },
    { amount: 50, exchangeRate: 2 },
    { amountBase: '7.5', amount: 1 },
  ];
  expect(extraCostsTotal({ extraCosts })).toBe(0 + 50 * 2 + 7.5);
});

test('a material without its second unit is sold in its first', () => {
  expect(defaultUnitName({ defaultUnit: '2', unitName: 'علبة' })).toBe('علبة');
  expect(defaultUnitName({ unit3Name: 'طبلية' })).toBe('طبلية');
});
