/** The channel between host and surface, without a browser. */

import { expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startDesktop } from './test-desktop.ts';

it('goes on hearing the surface after a report that could not be handled', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  const { desktop, address, close } = await startDesktop();
  const { origin, host, searchParams } = new URL(address);
  const surface = new WebSocket(`ws://${host}/desktop/channel`, { headers: { Origin: origin } });
  await new Promise((done) => surface.on('open', done));
  const hello = { say: 'hello', key: searchParams.get('key'), width: 800, height: 600, here: true };
  const placed = { say: 'bounds', window: desktop.open({ route: 'one', title: '', width: 9, height: 9 }).id };
  const resized = { say: 'area', width: 640, height: 480 };
  for (const report of [hello, { ...placed, seen: 999, bounds: null }, resized]) {
    surface.send(JSON.stringify(report));
  }
  await expect.poll(() => desktop.workArea().width).toBe(640);
  expect(logged).toHaveBeenCalledOnce();
  await close();
});
