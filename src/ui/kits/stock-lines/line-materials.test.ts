import { expect, test } from 'vitest';
import { materialCard } from '../../testing.ts';
import { findMeantMaterial } from './line-materials.ts';

const materials = [
  materialCard(1, 'بسكويت', { unitName: 'كرتون' }),
  materialCard(2, 'كرتون مضلع'),
  materialCard(3, 'باراسيتامول', { barcodes: ['6221400014000'] }),
  materialCard(4, '6204'),
  materialCard(5, '6204 مغلق'),
  materialCard(6, 'زيت زيتون', { materialNumber: '77' }),
  materialCard(7, 'قهوة', { materialNumber: '770' }),
];

test.each([
  ['the only one with such a word', 'مضلع', 'كرتون مضلع'],
  ['none of several by its unit', 'كرتون', undefined],
  ['no barcode that contains a price', '14000', undefined],
  ['a whole barcode', '6221400014000', 'باراسيتامول'],
  ['a name of digits', '6204', '6204'],
  ['a number that others begin with', '77', 'زيت زيتون'],
  ['a part of a number', '7', undefined],
  ['letters that people write for one another', 'قهوه', 'قهوة'],
])('a typed text means %s', (_name, text, expected) => {
  expect(findMeantMaterial(materials, text)?.materialName).toBe(expected);
});
