/** Another day than today's, for tests that must pass on each. Time goes on from there. */

const RealDate = Date;

/** Days on which programs fail: the last minutes of a year, its first ones, and 29 February. */
const oddMoments = ['2028-12-31T23:50:00', '2028-02-29T12:00:00', '2031-01-01T00:05:00'];

/** Moves the clock of this process, unless it is the turn of the real one. */
export function moveClock(turn: number): void {
  const moment = [...oddMoments, null][turn % (oddMoments.length + 1)];
  if (!moment) return;
  const ahead = RealDate.parse(moment) - RealDate.now();
  globalThis.Date = class extends RealDate {
    constructor(...given: unknown[]) {
      super(...((given.length === 0 ? [RealDate.now() + ahead] : given) as [number]));
    }
    static override now = () => RealDate.now() + ahead;
  } as DateConstructor;
}

export function resetClock(): void {
  globalThis.Date = RealDate;
}
