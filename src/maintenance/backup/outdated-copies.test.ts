import { expect, test } from 'vitest';
import { findOutdatedCopies, type KeepingRules } from './outdated-copies.ts';

const nameOf = (time: string) => `MorDb001-2026-${time.replace(' ', 'T')}-00-00-000Z.morvane-backup`;

interface Case extends KeepingRules {
  name: string;
  /** Month, day and hour. The first is the new one. */
  copies: string[];
  goes: string[];
}

test.each<Case>([
  {
    name: 'the oldest makes room',
    maxBackups: 2,
    copies: ['05-09 12', '05-09 11', '05-09 10'],
    goes: ['05-09 10'],
  },
  {
    name: 'a busy day leaves the last copy of each day before',
    maxBackups: 2,
    keepsDays: true,
    copies: ['05-09 12', '05-09 11', '05-09 10', '05-08 14', '05-08 12', '05-01 12'],
    goes: ['05-09 10', '05-08 12'],
  },
  {
    name: 'seven days stay',
    maxBackups: 1,
    keepsDays: true,
    copies: ['05-09 12', '05-08 12', '05-07 12', '05-06 12', '05-05 12', '05-04 12', '05-03 12', '05-02 12'],
    goes: ['05-02 12'],
  },
  {
    name: 'what is later than the newest was written by a clock that was ahead, and counts as the oldest',
    maxBackups: 2,
    copies: ['05-09 12', '11-30 10', '11-30 09', '05-09 10'],
    goes: ['11-30 10', '11-30 09'],
  },
  {
    name: 'what is older than the file is of another one, which was lost',
    maxBackups: 1,
    madeAt: '2026-05-09T11:30:00Z',
    copies: ['05-09 14', '05-09 12', '05-09 10', '05-08 12'],
    goes: ['05-09 12'],
  },
  {
    name: 'also where the clock of the server is a little ahead',
    maxBackups: 1,
    madeAt: '2026-05-09T12:10:00Z',
    copies: ['05-09 12', '05-09 10'],
    goes: [],
  },
  {
    name: 'but not by a year: copies would pile up',
    maxBackups: 1,
    madeAt: '2027-05-09T12:10:00Z',
    copies: ['05-09 12', '05-09 10'],
    goes: ['05-09 10'],
  },
])('$name', ({ copies, goes, ...rules }) => {
  const names = copies.map(nameOf);
  expect(findOutdatedCopies(names, [names[0]!], rules).sort()).toEqual(goes.map(nameOf).sort());
});
