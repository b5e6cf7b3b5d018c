import { expect, test } from 'vitest';
import type { ManufacturingVarianceRow } from '../../../contract/variance-records.ts';
import {
  barHeights,
  buildManufacturingDailyTrend,
  compareWithPreviousPeriod,
  MANUFACTURING_KPI_CARDS,
  previousPeriodRange,
  trendTone,
  type ProductionMetrics,
} from './manufacturing-figures.ts';

test.each([
  ['2026-03-01 2026-03-31', '2026-01-29 2026-02-28'],
  ['2024-03-01 2024-03-31', '2024-01-30 2024-02-29'],
  ['2027-01-01 2027-01-01', '2026-12-31 2026-12-31'],
  ['2027-01-01 2027-06-30', '2026-07-04 2026-12-31'],
  ['2026-05-10 2026-05-01', '2026-05-09 2026-05-09'],
])('before the period %s came %s', (period, before) => {
  const [fromDate, toDate] = period.split(' ') as [string, string];
  expect(Object.values(previousPeriodRange({ fromDate, toDate })).join(' ')).toBe(before);
});

test.each([
  { current: 150, previous: 100, shown: 'up 50', good: 'profit' },
  { current: 75, previous: 100, shown: 'down 25', good: 'loss' },
  { current: -50, previous: -100, shown: 'up 50', good: 'profit' },
  { current: 5, previous: 5.0000001, shown: 'flat 0', good: undefined },
  { current: 5, previous: 0, shown: 'up null', good: undefined },
  { current: null, previous: 5, shown: 'flat null', good: undefined },
])('$current after $previous is $shown', ({ current, previous, shown, good }) => {
  const comparison = compareWithPreviousPeriod(current, previous);
  expect(`${comparison.direction} ${comparison.percentage}`).toBe(shown);
  expect(trendTone(comparison)).toBe(good);
  const bad = good && (good === 'profit' ? 'loss' : 'profit');
  expect(trendTone(comparison, true)).toBe(bad);
});

const made = (operationDate: string, input: number, output: number, quantitiesComparable = true) =>
  ({
    ...{ operationDate, quantitiesComparable, actualInputQuantity: input, actualOutputQuantity: output },
    scrapQuantity: quantitiesComparable ? input - output : null,
  }) as ManufacturingVarianceRow;

test('the chart shows the last fourteen days with comparable quantities, and no bar disappears', () => {
  const month = Array.from({ length: 20 }, (_, index) =>
    made(`2026-05-${String(20 - index).padStart(2, '0')}`, 100, 100),
  );
  const days = buildManufacturingDailyTrend([
    ...month,
    made('2026-05-20', 100, 90),
    made('2026-06-01', 9, 9, false),
  ]);
  expect(days.map(({ label }) => label)).toEqual(
    month
      .slice(0, 14)
      .map((row) => row.operationDate.slice(5))
      .reverse(),
  );
  expect(days.at(-1)).toEqual({ label: '05-20', input: 100 + 100, output: 100 + 90, waste: 10 });
  const heights = barHeights(days);
  expect(heights.at(-1)).toEqual({ input: 100, output: 95, waste: 5 });
  expect(heights[0]).toEqual({ input: 50, output: 50, waste: 1 });
  expect(barHeights([{ label: '', input: 1000, output: 0, waste: 1 }])).toEqual([
    { input: 100, output: 4, waste: 4 },
  ]);
});

test.each([
  { name: 'what was lost where units differ is unknown', operationCount: 2, lost: null, shown: '-' },
  { name: 'nothing was lost where nothing was made', operationCount: 0, lost: null, shown: '0.00' },
  { name: 'a known loss is told', operationCount: 2, lost: 30 - 24, shown: '6.00' },
])('$name', ({ operationCount, lost, shown }) => {
  const card = MANUFACTURING_KPI_CARDS.find(({ key }) => key === 'wastePercent')!;
  const metrics = { operationCount, scrapQuantity: lost } as ProductionMetrics;
  expect(card.facts.map(({ value }) => value(metrics))).toEqual([shown]);
});
