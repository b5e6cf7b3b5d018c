/** Which of the copies that nobody has asked for make room for a new one. */
import { todayIsoDate } from '../../shared/dates.ts';

export const BACKUP_EXTENSION = '.morvane-backup';

const NAMED = /-(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d)-(\d{3})Z\.morvane-backup$/;

const A_DAY_MS = 24 * 60 * 60 * 1000;
const KEPT_DAYS = 7;

export interface KeepingRules {
  maxBackups?: number;
  /** The last one of each of seven days stays too: a busy day shall not take the days before with it. */
  keepsDays?: boolean;
  /**
   * When the company file was made. A new server gives the names of lost files again: an older copy may be all that is left of
   * such a one.
   */
  madeAt?: string;
}

const timeOf = (name: string): number =>
  Date.parse(name.replace(NAMED, '\n$1T$2:$3:$4.$5Z').split('\n')[1] ?? '');

/** Of one company file. Those that are named stay in any case, the new one first. */
export function findOutdatedCopies(
  names: readonly string[],
  [newest, ...needed]: readonly [string, ...string[]],
  { maxBackups = KEPT_DAYS, keepsDays = false, madeAt = '' }: KeepingRules = {},
): string[] {
  const now = timeOf(newest);
  const made = Date.parse(madeAt);
  // A server's clock may be some minutes ahead. One that is days ahead says nothing.
  const first = made - now > A_DAY_MS ? -Infinity : Math.min(made, now) || -Infinity;
  const isAhead = ({ time }: { time: number }) => Number(time > now);
  const copies = names
    .map((name) => ({ name, time: timeOf(name) }))
    .filter(({ name, time }) => time >= first && name !== newest && !needed.includes(name))
    // One that is later than the newest is of a clock that was ahead for a while: it is older than it says.
    .sort((one, other) => isAhead(one) - isAhead(other) || other.time - one.time);
  const days = new Set([dayOf(now)]);
  return copies
    .filter(({ time }, place) => {
      const isLastOfDay = keepsDays && days.size < KEPT_DAYS && !days.has(dayOf(time));
      days.add(dayOf(time));
      return place >= Math.max(1, maxBackups) - 1 && !isLastOfDay;
    })
    .map(({ name }) => name);
}

const dayOf = (time: number): string => todayIsoDate(new Date(time));
