import { expect, test } from 'vitest';
import { isoToDisplayDate, todayIsoDate } from './dates.ts';
import {
  formatAmount,
  formatAmountFixed2,
  formatInverseRate10,
  formatRate10,
  formatRate5Text,
  formatRateText,
  formatUnitCost,
} from './formats.ts';
import { normalizeUnitName, preferredUnitLabel } from './stock/units.ts';

type Case = [value: unknown, expected: string | number];

const tables: Record<string, [(value: unknown) => string | number, Case[]]> = {
  formatAmount: [
    formatAmount,
    [
      [0, ''],
      ['', ''],
      ['1,234', ''],
      [1234, '1,234.00'],
      [-0.5, '-0.50'],
      [-0.001, '0.00'],
      [1.005, '1.01'],
    ],
  ],
  formatAmountFixed2: [
    formatAmountFixed2,
    [
      ['1,234', '1,234.00'],
      [0, '0.00'],
      [-3, '-3.00'],
      [268618937.935, '268,618,937.94'],
      [268618937.93499994, '268,618,937.94'], // the same sum, added up in another order
    ],
  ],
  formatUnitCost: [
    formatUnitCost,
    [
      [7.178571, '7.18'],
      [0.5, '0.50'],
      [1000 / 300_000, '0.003333'],
      [0, ''],
    ],
  ],
  formatRateText: [
    formatRateText,
    [
      ['abc', 'abc'],
      [12, '12.00'],
      ['1,234.5', '1234.50'],
      ['0.1234567', '0.123457'],
      [' ', ''],
    ],
  ],
  'formatRateText, 5 decimals': [(value) => formatRateText(value, 5), [['0.123456', '0.12346']]],
  'formatRateText, 1 decimal': [(value) => formatRateText(value, 1), [['2.25', '2.25']]],
  formatRate5Text: [
    formatRate5Text,
    [
      [3.75, '3.75000'],
      ['47,5', '47.50000'],
      ['0,125', '0.12500'],
      ['12,500', '12500.00000'],
      ['1,250,000.5', '1250000.50000'],
      ['0', '0'],
      ['-2', '-2'],
      ['abc', 'abc'],
      ['', ''],
    ],
  ],
  'formatRate5Text with a fallback': [(value) => formatRate5Text(value, '1.00000'), [['', '1.00000']]],
  formatRate10: [
    formatRate10,
    [
      ['3,5', '3.5000000000'],
      ['12,500', '12500.0000000000'],
      [0, '0.00000'],
      ['', '0.00000'],
    ],
  ],
  formatInverseRate10: [
    formatInverseRate10,
    [
      ['0.25', '4.0000000000'],
      ['12,500', '0.0000800000'],
      [4, '0.2500000000'],
      ['x', '0.00000'],
    ],
  ],
  isoToDisplayDate: [
    isoToDisplayDate,
    [
      ['2026-05-15', '15/05/2026'],
      ['2026-5-1', '2026-5-1'],
      [' x ', ' x '],
      [null, ''],
    ],
  ],
  normalizeUnitName: [
    normalizeUnitName,
    [
      [' KGS ', 'kg'],
      ['كيلو  غرام', 'kg'],
      ['علبة', 'علبة'],
    ],
  ],
};

for (const [name, [run, cases]] of Object.entries(tables)) {
  test.each(cases)(`${name} of %j is %j`, (value, expected) => expect(run(value)).toBe(expected));
}

test('today is the local calendar date', () => {
  expect(todayIsoDate(new Date(2026, 0, 5, 23, 59))).toBe('2026-01-05');
});

test('a unit keeps its preferred spelling only when both mean the same', () => {
  expect(preferredUnitLabel('kg', 'كغ')).toBe('كغ');
  expect(preferredUnitLabel(' علبة ', 'كغ')).toBe('علبة');
});
