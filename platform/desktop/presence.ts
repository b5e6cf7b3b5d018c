/** Keeps the surface on the screen: what follows when its browser is closed, crashes or is missing. */

import type { Runner } from './runner.ts';

export interface PresenceParts {
  runner: Runner;
  address: string;
  /** No browser is started; the address is printed instead. */
  serve: boolean;
  isConnected(): boolean;
  print(line: string): void;
  /** Asks every window to close, and answers a moment later whether all did. */
  closeAll(): Promise<boolean>;
  quit(): void;
}

/** So long a surface that reloads may stay away, and a closed browser may take to end. */
const reloadTime = 1000;
/** So long a running browser may take to show the surface in place of the one just started. */
const takeoverTime = 5000;
/** So long a browser may take to end by itself when the program ends. */
const farewellTime = 2000;
const crashesAllowed = { count: 2, within: 5 * 60_000 };

export function createPresence(parts: PresenceParts) {
  const { runner } = parts;
  const crashes: number[] = [];
  let serving = parts.serve;
  let shownEver = false;
  let shownSinceStart = false;
  let saidLeaving = false;
  let endedWell = false;
  let over = false;

  const isMissing = () => !parts.isConnected() && !serving && !over;

  function start() {
    if (serving) return parts.print(`Desktop: ${parts.address}`);
    shownSinceStart = false;
    saidLeaving = false;
    endedWell = false;
    runner.start(parts.address, (reason) => {
      endedWell = reason == null && !parts.isConnected();
      if (!shownSinceStart) void neverShown(reason);
    });
  }

  /** A browser that ends at once and in order has handed the surface on to one with the same profile. */
  async function neverShown(reason: string | null) {
    if (reason == null) await after(takeoverTime);
    if (!isMissing()) return;
    if (shownEver) return again();
    parts.print(reason ?? 'The browser has not shown the desktop');
    serving = true;
    start();
  }

  async function again() {
    const now = Date.now();
    crashes.push(now);
    if (crashes.filter((time) => now - time < crashesAllowed.within).length > crashesAllowed.count) {
      parts.print('The browser that shows the desktop has crashed three times in five minutes');
      return parts.quit();
    }
    await runner.stop();
    if (isMissing()) start();
  }

  return {
    start,
    get serving() {
      return serving;
    },
    connected() {
      shownEver = true;
      shownSinceStart = true;
      saidLeaving = false;
      endedWell = false;
      runner.settled();
    },
    leaving: () => void (saidLeaving = true),
    async lost() {
      // A surface that reloads says farewell too, and is soon back. Without one, the browser's end tells more.
      await (saidLeaving ? after(reloadTime) : runner.end(reloadTime));
      if (!isMissing()) return;
      if (!saidLeaving && !endedWell) return again();
      // The user closed the desktop. A window that refuses to close brings it back, with the question it has.
      const allClosed = await parts.closeAll();
      if (!isMissing()) return;
      if (allClosed) parts.quit();
      else start();
    },
    async stop() {
      over = true;
      await runner.end(farewellTime);
      // A surface that has left in order leaves its browser to the other programs and prints that it shows.
      if (!saidLeaving) await runner.stop();
    },
  };
}

export const after = (time: number) => new Promise<void>((done) => setTimeout(done, time));
