/** How long the user waits for windows, and what they cost. */

import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DesktopWindow } from './index.ts';
import { browserProcesses, happens, hiddenBrowser, killBrowser, startDesktop } from './test-desktop.ts';

type Row = (name: string, value: string, budget?: string) => void;

export default async function bench(row: Row) {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const hasDisplay = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  if (!hasDisplay) process.env.MORVANE_BROWSER = hiddenBrowser(folder);

  const drawn = new Map<string, () => void>();
  const isDrawn = (route: string) => new Promise<void>((done) => drawn.set(`drawn ${route}`, done));
  const start = performance.now();
  const test = await startDesktop(
    { answer: (_from, _name, argument) => drawn.get(String(argument))?.() },
    false,
  );
  const { desktop } = test;

  const open = (route: string, shown = true): [DesktopWindow, Promise<void>] => {
    const window = desktop.open({ route, title: route, width: 700, height: 500 });
    window.load(`window=${route}&timed`);
    if (shown) window.show();
    return [window, isDrawn(route)];
  };
  const timeOf = async (run: () => Promise<unknown>) => {
    const before = performance.now();
    await run();
    return performance.now() - before;
  };
  const median = async (run: (turn: number) => Promise<number>) => {
    const times: number[] = [];
    for (let turn = 0; turn < 5; turn += 1) times.push(await run(turn));
    return `${times.sort((a, b) => a - b)[2]!.toFixed(0)} ms`;
  };

  await open('main')[1];
  row('browser started, first window drawn', `${(performance.now() - start).toFixed(0)} ms`, '1500 ms');

  const opening = async (turn: number) => {
    let window: DesktopWindow | undefined;
    const time = await timeOf(() => {
      const [opened, ready] = open(`open-${turn}`);
      window = opened;
      return ready;
    });
    window!.destroy();
    return time;
  };
  row('window opened and drawn', await median(opening), '150 ms');

  const many = await Promise.all(
    Array.from({ length: 19 }, async (_, index) => {
      const [window, ready] = open(`window-${index}`);
      await ready;
      return window;
    }),
  );
  row('the same with 20 windows open', await median(opening), '150 ms');

  const [prepared, ready] = open('prepared', false);
  await ready;
  const showing = async () => {
    const time = await timeOf(() => {
      const shown = isDrawn('prepared');
      prepared.show();
      return shown;
    });
    prepared.hide();
    return time;
  };
  row('prepared window shown and drawn', await median(showing), '50 ms');
  prepared.destroy();

  if (process.platform === 'linux') {
    const processes = browserProcesses(test.userData);
    const memory = processes.reduce((sum, { pid }) => sum + memoryOf(pid), 0);
    row('memory of the browser with 20 windows', `${(memory / 1024).toFixed(0)} MB`, '700 MB');

    const back = timeOf(() => Promise.all(many.map((window) => happens(window, 'loaded'))));
    killBrowser(test.userData);
    row('20 windows back after a crash', `${(await back).toFixed(0)} ms`, '3000 ms');
  }
  await test.close();
  rmSync(folder, { recursive: true });
  if (!hasDisplay) delete process.env.MORVANE_BROWSER;
}

function memoryOf(pid: number): number {
  try {
    return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? 0);
  } catch {
    return 0;
  }
}
