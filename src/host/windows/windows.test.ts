import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DesktopWindow } from '../../../platform/desktop/types.ts';
import { createRandom } from '../../shared/testing/random.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { createChildWindow } from './tracking.ts';
import {
  focusChildWindow,
  getMinimizedChildWindowItems,
  markChildWindowContentReady,
  minimizeChildWindowToDock,
  restoreMinimizedChildWindow,
} from './showing.ts';

let host: TestDesktop;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval'] });
  host = startTestDesktop();
});

afterEach(() => {
  host.main.close();
  vi.useRealTimers();
});

/** Events come after the running code. */
const settled = () => new Promise((done) => setImmediate(done));

/** Where work windows of 960 x 580 open above a main window of 1920 x 1040, by the number of those on the screen. */
const places = [
  [480, 230],
  [260, 286],
  [700, 342],
  [348, 398],
  [612, 444],
  [216, 444],
  [744, 444],
  [480, 444],
];

/** What a user would expect, in a few lines: windows in the order of their use, lowest first. */
interface Plain {
  window: DesktopWindow;
  owner: Plain | null;
  shown: boolean;
  docked: boolean;
}

test.each([1, 2, 3, 4, 5, 6])('order, focus and places after 500 random steps (%i)', async (seed) => {
  const random = createRandom(seed);
  const pick = <Item>(items: Item[]): Item | undefined => random.pick(items);
  let plain: Plain[] = [];
  let focused = null as Plain | null;
  let latest: Plain | null = null;

  const withOwned = (item: Plain) => plain.filter((other) => other === item || other.owner === item);
  const toTop = (item: Plain, next = item) => {
    const group = withOwned(item);
    plain = [...plain.filter((other) => !group.includes(other)), ...group];
    focused = next;
  };
  const leave = (item: Plain, gone: Plain[]) => {
    if (focused !== item) return;
    const isNext = (other: Plain) => other.shown && !gone.includes(other);
    const next = item.owner && isNext(item.owner) ? item.owner : plain.findLast(isNext);
    if (next) toTop(next);
    else focused = null;
  };
  const steps: Record<string, (item: Plain | undefined) => void> = {
    open() {
      if (plain.length === 20) return;
      const owner = random.chance(0.2)
        ? (pick(plain.filter((other) => other.shown && !other.owner)) ?? null)
        : null;
      const cascades = owner == null;
      const onScreen = plain.filter((other) => other.shown && !other.owner).length;
      const { window } = createChildWindow({
        route: owner ? 'account-picker' : 'sales-invoice',
        title: 'x',
        width: cascades ? 960 : 400,
        height: cascades ? 580 : 300,
        owner: owner?.window ?? host.main,
        cascades,
      });
      focusChildWindow(window);
      if (cascades) expect([window.bounds.x, window.bounds.y]).toEqual(places[onScreen % places.length]);
      latest = { window, owner, shown: false, docked: false };
      plain.push(latest);
    },
    ready(item) {
      if (!item) return;
      markChildWindowContentReady(item.window);
      if (item.shown || item.docked) return;
      item.shown = true;
      plain = [...plain.filter((other) => other !== item), item];
      if (item === latest) focused = item;
      // Otherwise beneath the window that the user works in.
      else if (focused) toTop(focused.owner ?? focused, focused);
    },
    click(item) {
      if (!item?.shown) return;
      host.click(item.window);
      if (focused !== item) latest = null; // a late window leaves him where he went
      toTop(item);
    },
    clickMain() {
      host.click(host.main);
      if (focused) latest = null;
      focused = null;
    },
    dock(item) {
      if (!item?.shown) return;
      minimizeChildWindowToDock(item.window);
      leave(item, withOwned(item));
      Object.assign(item, { shown: false, docked: true });
    },
    restore() {
      const item = pick(plain.filter((other) => other.docked));
      if (!item) return;
      expect(restoreMinimizedChildWindow(String(item.window.id))).toBe(true);
      Object.assign(item, { shown: true, docked: false });
      latest = item;
      toTop(item);
    },
    close(item) {
      if (!item) return;
      item.window.close();
      vi.advanceTimersByTime(100);
      const gone = withOwned(item);
      for (const one of gone) leave(one, gone);
      plain = plain.filter((other) => !gone.includes(other));
      if (latest && gone.includes(latest)) latest = null;
    },
  };

  for (let count = 0; count < 500; count += 1) {
    const name = pick([...Object.keys(steps), 'open', 'ready', 'ready'])!;
    steps[name]!(pick(plain));
    await settled();
    const shown = plain.filter((item) => item.shown);
    const ids = (items: DesktopWindow[]) => items.map((window) => window.id);
    const onScreen = host.desktop.windows.filter((window) => window.visible && window !== host.main);
    const where = `step ${count}: ${name}`;
    expect(ids(onScreen.filter((window) => window.owner === host.main)), where).toEqual(
      ids(shown.filter((item) => !item.owner).map((item) => item.window)),
    );
    for (const { window, owner } of shown) {
      if (owner?.shown)
        expect(onScreen.indexOf(window), where).toBeGreaterThan(onScreen.indexOf(owner.window));
    }
    expect(host.desktop.focusedWindow?.id, where).toBe((focused?.window ?? host.main).id);
    expect(getMinimizedChildWindowItems().length, where).toBe(plain.filter((item) => item.docked).length);
  }
});
