import { expect, test } from 'vitest';
import { findUnit, toBaseUnits } from './units.ts';

const card = {
  unitName: 'كغ',
  unit2Name: 'كيس',
  unit2Factor: '1,050',
  unit3Name: 'أوقية',
  unit3Factor: '0.2',
};
const row = {
  unit_name: 'قطعة',
  unit2_name: 'كرتونة',
  unit2_factor: '',
  unit3_name: null,
  unit3_factor: null,
};

test.each([
  { unit: 'كيس ', material: card, expected: 2 * 1050 },
  { unit: 'أوقية', material: card, expected: 2 * 0.2 },
  { unit: 'KG', material: card, expected: 2 },
  { unit: 'طرد', material: card, expected: 2 },
  { unit: 'كرتونة', material: row, expected: 2 },
  { unit: 'كرتونه', material: { ...row, unit2_factor: '12' }, expected: 2 * 12 },
  { unit: '', material: row, expected: 2 },
  { unit: 'كيس', material: undefined, expected: 2 },
])('2 $unit are $expected base units', ({ unit, material, expected }) => {
  expect(toBaseUnits(2, unit, material)).toBe(expected);
});

test.each([
  ['كرتونه', 'كرتونة'],
  ['كغ', 'كغ'],
  ['طن', undefined],
  ['', undefined],
])('the unit "%s" of a line means %s', (typed, unit) => {
  expect(findUnit({ unitName: 'كيلوغرام', unit2Name: 'كرتونة' }, typed)).toBe(unit);
});
