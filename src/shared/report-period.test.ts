import { expect, test } from 'vitest';
import { periodOfYear } from './report-period.ts';

test.each([
  { name: 'not known yet', today: '2026-05-15', period: ['2026-01-01', '2026-05-15'] },
  { name: 'running', firstDay: '2026-07-01', today: '2027-05-15', period: ['2026-07-01', '2027-05-15'] },
  { name: 'over', firstDay: '2026-01-01', today: '2027-01-03', period: ['2026-01-01', '2027-01-03'] },
  { name: 'not begun', firstDay: '2027-01-01', today: '2026-12-28', period: ['2027-01-01', '2027-01-01'] },
  {
    name: 'ended',
    firstDay: '2026-01-01',
    lastDay: '2026-12-31',
    today: '2027-05-15',
    period: ['2026-01-01', '2026-12-31'],
  },
])('reports of a year that is $name', ({ firstDay = '', lastDay = '', today, period }) => {
  const [fromDate, toDate] = period;
  expect(periodOfYear({ firstDay, lastDay }, today)).toEqual({ fromDate, toDate });
});
