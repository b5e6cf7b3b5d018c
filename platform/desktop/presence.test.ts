/** Two programs of one user are shown by one browser: the first has started it, the second was handed on to it. */

import { expect, it, vi } from 'vitest';
import { createPresence } from './presence.ts';

function start() {
  let connected = false;
  const runner = {
    start: vi.fn<(address: string, ended: (reason: string | null) => void) => void>(),
    show: vi.fn(),
    end: () => Promise.resolve(),
    settled: vi.fn(),
    stop: vi.fn(() => Promise.resolve()),
  };
  const closeAll = vi.fn(() => Promise.resolve(true));
  const presence = createPresence({
    runner,
    address: '',
    serve: false,
    isConnected: () => connected,
    print: vi.fn(),
    closeAll,
    quit: vi.fn(),
  });
  presence.start();
  const setConnected = (now: boolean) => {
    connected = now;
    if (now) presence.connected();
  };
  return { runner, closeAll, presence, setConnected, browserEnds: runner.start.mock.calls[0]![1] };
}

it('the first leaves the browser to the second when it ends', async () => {
  const { runner, presence, setConnected } = start();
  setConnected(true);
  presence.leaving();
  await presence.stop();
  expect(runner.stop).not.toHaveBeenCalled();
});

it.each(['before', 'after'])(
  'the second brings its windows back after a crash: handed on %s it was seen',
  async (when) => {
    const { runner, closeAll, presence, setConnected, browserEnds } = start();
    if (when === 'before') browserEnds(null);
    setConnected(true);
    if (when === 'after') browserEnds(null);
    setConnected(false);
    await presence.lost();
    expect(runner.start).toHaveBeenCalledTimes(2);
    expect(closeAll).not.toHaveBeenCalled();
  },
);
