import { describe, expect, it } from 'vitest';
import { createModel, type ModelParts } from './model.ts';
import type { Command, WindowLook } from './protocol.ts';
import type { Bounds, DesktopWindow, WindowEvents, WindowOptions } from './types.ts';

const eventNames: (keyof WindowEvents)[] = [
  ...(['loading', 'loaded', 'failed', 'show', 'hide', 'focus', 'blur', 'minimize', 'restore'] as const),
  ...(['closeRequest', 'closed'] as const),
];

function setUp(onCommand: (command: Command, number: number) => void = () => {}) {
  const log: string[] = [];
  const commands: Command[] = [];
  const parts: ModelParts = {
    tell(command) {
      commands.push(structuredClone(command));
      onCommand(commands.at(-1)!, commands.length);
      return commands.length;
    },
    documentAddress: () => '/document',
    printToPdf: () => Promise.resolve(new Uint8Array()),
    allClosed: () => log.push('all closed'),
  };
  const model = createModel(parts);
  const open = (route: string, options: Partial<WindowOptions> = {}) => {
    const window = model.open({ route, title: route, width: 400, height: 300, ...options });
    for (const event of eventNames) window.on(event, () => log.push(`${route} ${event}`));
    return window;
  };
  const order = () => model.windows.map((window) => window.title).join(' ');
  return { model, open, log, commands, order };
}

const settled = () => new Promise((done) => setImmediate(done));

type World = ReturnType<typeof setUp> & { a: DesktopWindow; b: DesktopWindow; owned: DesktopWindow };

/** Each starts with `a` and `b` shown, `b` active, and `owned` (of `a`) hidden. */
const cases: { name: string; run(world: World): void; events: string[]; order?: string }[] = [
  {
    name: 'show takes the keyboard, showInactive leaves it',
    run({ owned, a }) {
      owned.showInactive();
      expect([owned.visible, owned.focused]).toEqual([true, false]);
      a.show();
      expect(a.focused).toBe(true);
    },
    events: ['owned show', 'b blur', 'a focus'],
    order: 'b a owned',
  },
  {
    name: 'an owned window moves up with its owner, and does not take it along',
    run({ owned, a, b }) {
      owned.showInactive();
      b.raise();
      a.raise();
      b.raise();
      owned.raise();
    },
    events: ['owned show'],
    order: 'a b owned',
  },
  {
    name: 'windows on top stay above the others',
    run({ open, b }) {
      open('top', { onTop: true });
      b.raise();
    },
    events: [],
    order: 'a owned b top',
  },
  {
    name: 'close asks inside the call and closes there and then, owned windows first and unasked',
    run({ a, log }) {
      a.close();
      expect(log).toEqual(['a closeRequest', 'owned closed', 'a closed']);
      expect(a.destroyed).toBe(true);
    },
    events: ['a closeRequest', 'owned closed', 'a closed'],
  },
  {
    name: 'a prevented close keeps the window',
    run({ a }) {
      a.on('closeRequest', (request) => request.prevent());
      a.close();
      expect(a.destroyed).toBe(false);
    },
    events: ['a closeRequest'],
  },
  {
    name: 'a listener of the close may destroy the window itself, or close it again',
    run({ a, b }) {
      a.on('closeRequest', () => a.destroy());
      b.on('closeRequest', () => b.close());
      a.close();
      b.close();
    },
    events: ['a closeRequest', 'owned closed', 'a closed', 'b closeRequest', 'b closed', 'all closed'],
  },
  {
    name: 'the owner is next when the active window goes, else the topmost',
    run({ owned, a, b }) {
      owned.show();
      b.raise();
      owned.hide();
      expect(a.focused).toBe(true);
      a.hide();
      expect(b.focused).toBe(true);
    },
    events: [
      'owned show',
      'b blur',
      'owned focus',
      'owned hide',
      'owned blur',
      'a focus',
      'a hide',
      'a blur',
      'b focus',
    ],
  },
  {
    name: 'a minimised window stays visible to the host; asked for the keyboard it comes back',
    run({ a, b }) {
      b.minimize();
      expect([b.visible, b.minimized, a.focused]).toEqual([true, true, true]);
      b.focus();
      expect([b.minimized, b.focused]).toEqual([false, true]);
    },
    events: ['b minimize', 'b blur', 'a focus', 'b restore', 'a blur', 'b focus'],
  },
  {
    name: 'a window that takes no keyboard leaves it where it is',
    run({ open, b }) {
      open('menu', { focusable: false, onTop: true }).show();
      expect(b.focused).toBe(true);
    },
    events: ['menu show'],
  },
  {
    name: 'events of a closed window are not delivered, nor does it obey',
    run({ b }) {
      b.hide();
      b.destroy();
      b.show();
      expect([b.visible, b.send('x')]).toEqual([false, false]);
    },
    events: ['b closed', 'a focus'],
  },
  {
    name: 'the user leaves the program and returns',
    run({ model, b }) {
      model.userHere(false);
      expect([b.focused, model.focusedWindow]).toEqual([false, null]);
      model.userHere(true);
      expect(model.focusedWindow).toBe(b);
    },
    events: ['b blur', 'b focus'],
  },
  {
    name: 'a question takes the keyboard from its owner, and gives it back',
    run({ model, b }) {
      const question = model.ask({ kind: 'menu', items: [] }, b);
      b.focus();
      expect([b.focused, model.focusedWindow, model.windows.length]).toEqual([false, null, 3]);
      question.destroy();
      expect(b.focused).toBe(true);
    },
    events: ['b blur', 'b focus'],
  },
  {
    name: 'a notice that came over a question gives the keyboard back to it',
    run({ model, a, owned }) {
      owned.show();
      const question = model.ask({ kind: 'menu', items: [] }, owned);
      const notice = model.ask({ kind: 'menu', items: [] }, a);
      notice.destroy();
      expect([question.focused, a.focused]).toEqual([true, false]);
      question.destroy();
      expect(owned.focused).toBe(true);
    },
    events: ['owned show', 'b blur', 'owned focus', 'owned blur', 'owned focus'],
  },
  {
    name: 'a page counts as loaded only if it is the last one asked for',
    run({ model, a }) {
      a.load('window=a');
      a.load('window=a&again=1');
      model.pageLoaded(a.id, 1);
      expect(a.send('x')).toBe(false);
      model.pageLoaded(a.id, 2);
      expect(a.send('x')).toBe(true);
    },
    events: ['a loading', 'a loading', 'a loaded'],
  },
];

describe('windows', () => {
  it.each(cases)('$name', async ({ run, events, order }) => {
    const world = setUp();
    const a = world.open('a');
    const owned = world.open('owned', { owner: a });
    const b = world.open('b');
    a.show();
    b.show();
    await settled();
    world.log.length = 0;
    run({ ...world, a, b, owned });
    await settled();
    expect(world.log).toEqual(events);
    if (order) expect(world.order()).toBe(order);
  });

  it('delivers events after the running code and before its timers', async () => {
    const { open, log } = setUp();
    const window = open('a');
    setTimeout(() => log.push('timer'));
    window.load('window=a');
    window.show();
    log.push('code');
    await new Promise((done) => setTimeout(done, 5));
    expect(log).toEqual(['code', 'a loading', 'a show', 'a focus', 'timer']);
  });

  const limits = { minWidth: 300, minHeight: 200, maxWidth: 500 };
  const bounds: { name: string; run(window: DesktopWindow): void; bounds: Partial<Bounds> }[] = [
    { name: 'centred at first', run: () => {}, bounds: { x: (1366 - 400) / 2, y: (768 - 300) / 2 } },
    {
      name: 'never below the minimum nor above the maximum',
      run: (window) => window.setBounds({ width: 100, height: 100 }),
      bounds: { width: 300, height: 200 },
    },
    {
      name: 'never above the maximum',
      run: (window) => window.setBounds({ width: 900 }),
      bounds: { width: 500 },
    },
    {
      name: 'off the screen where asked, in whole units',
      run: (window) => window.setBounds({ x: -4000.4, y: NaN }),
      bounds: { x: -4000, y: (768 - 300) / 2 },
    },
    {
      name: 'maximised',
      run: (window) => window.maximize(),
      bounds: { x: 0, y: 0, width: 1366, height: 768 },
    },
    {
      name: 'back from maximised to what was set meanwhile',
      run(window) {
        window.maximize();
        window.setBounds({ x: 5 });
        window.unmaximize();
      },
      bounds: { x: 5, width: 400 },
    },
    {
      name: 'a new minimum leaves the present size',
      run: (window) => window.setMinimumSize(450, 250),
      bounds: { width: 400, height: 300 },
    },
  ];
  it.each(bounds)('bounds: $name', ({ run, bounds }) => {
    const window = setUp().open('a', limits);
    run(window);
    expect(window.bounds).toMatchObject(bounds);
  });
});

/**
 * A surface that carries out commands late and whose user acts meanwhile. Beside it the plainest account of the
 * order: every window has the time of its last raise.
 */
function simulate(seed: number) {
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const surface = {
    looks: new Map<number, WindowLook>(),
    order: [] as number[],
    active: null as number | null,
    seen: 0,
  };
  const toSurface: { command: Command; number: number }[] = [];
  const toHost: (() => void)[] = [];
  const world = setUp((command, number) => toSurface.push({ command, number }));
  const { model } = world;
  const windows: DesktopWindow[] = [];
  const raised = new Map<DesktopWindow, number>();
  const told = new Map<DesktopWindow, { visible: boolean; focused: boolean; minimized: boolean }>();
  let clock = 0;

  const isAbove = (window: DesktopWindow | null, owner: DesktopWindow): boolean =>
    window != null && (window === owner || isAbove(window.owner, owner));
  const raise = (window: DesktopWindow) => {
    const group = windows.filter((other) => !other.destroyed && isAbove(other, window));
    group.sort((one, other) => raised.get(one)! - raised.get(other)!);
    for (const member of group) raised.set(member, ++clock);
  };

  function obey() {
    const next = toSurface.shift();
    if (!next) return;
    const { command } = next;
    surface.seen = next.number;
    if (command.do === 'look') {
      surface.looks.set(command.window, { ...surface.looks.get(command.window)!, ...command.look });
    }
    if (command.do === 'gone') surface.looks.delete(command.window);
    if (command.do === 'order') surface.order = command.windows;
    if (command.do === 'active') surface.active = command.window;
  }

  function click(window: DesktopWindow) {
    if (!surface.looks.get(window.id)?.shown) return;
    const { seen } = surface;
    surface.active = window.id;
    toHost.push(() => {
      const order = model.windows.map(({ id }) => id).join();
      model.userFocused(window.id, seen);
      if (model.windows.map(({ id }) => id).join() !== order) raise(window);
    });
  }

  function drag(window: DesktopWindow) {
    const look = surface.looks.get(window.id);
    if (!look?.shown) return;
    const { seen } = surface;
    const bounds = { ...look.normalBounds, x: random(900), y: random(500) };
    Object.assign(look, { bounds, normalBounds: bounds, maximized: false });
    toHost.push(() => model.userPlaced(window.id, bounds, seen));
  }

  const acts: ((window: DesktopWindow) => void)[] = [
    (window) => (window.show(), raise(window)),
    (window) => (window.showInactive(), raise(window)),
    (window) => (window.focus(), raise(window)),
    (window) => (window.raise(), raise(window)),
    (window) => window.hide(),
    (window) => window.minimize(),
    (window) => window.restore(),
    (window) => window.maximize(),
    (window) => window.unmaximize(),
    (window) => window.setBounds({ x: random(900), width: 300 + random(200) }),
    (window) => random(6) === 0 && window.close(),
    click,
    click,
    drag,
    () => toHost.shift()?.(),
    obey,
    obey,
    obey,
    () => {
      const owner = windows.filter((window) => !window.destroyed)[random(6)];
      const window = model.open({ route: '', title: '', width: 400, height: 300, ...(owner && { owner }) });
      const state = { visible: false, focused: false, minimized: false };
      told.set(window, state);
      window.on('show', () => (state.visible = true));
      window.on('hide', () => (state.visible = false));
      window.on('focus', () => (state.focused = true));
      window.on('blur', () => (state.focused = false));
      window.on('minimize', () => (state.minimized = true));
      window.on('restore', () => (state.minimized = false));
      windows.push(window);
      raised.set(window, ++clock);
    },
  ];
  return {
    step() {
      const alive = windows.filter((window) => !window.destroyed);
      const window = alive[random(alive.length || 1)];
      const act = acts[random(acts.length)]!;
      if (window) act(window);
      else acts.at(-1)!(undefined as never);
    },
    drain() {
      while (toHost.length > 0 || toSurface.length > 0) {
        toHost.shift()?.();
        obey();
      }
    },
    check() {
      const alive = windows.filter((window) => !window.destroyed);
      const expected = [...alive].sort((one, other) => raised.get(one)! - raised.get(other)!);
      expect(model.windows.map(({ id }) => id)).toEqual(expected.map(({ id }) => id));
      expect(surface.order).toEqual(expected.map(({ id }) => id));
      expect(surface.active).toBe(model.focusedWindow?.id ?? null);
      for (const window of alive) {
        const { bounds, maximized } = surface.looks.get(window.id)!;
        expect({ bounds, maximized }).toEqual({ bounds: window.bounds, maximized: window.maximized });
        const { visible, focused, minimized } = window;
        expect(told.get(window)).toEqual({ visible, focused, minimized });
      }
      const focused = model.focusedWindow;
      if (focused) expect(surface.looks.get(focused.id)!.shown).toBe(true);
    },
  };
}

it('agrees with a slow surface, its user and the plain account of the order, whatever happens', async () => {
  for (let seed = 1; seed <= 150; seed += 1) {
    const run = simulate(seed);
    for (let round = 0; round < 8; round += 1) {
      for (let step = 0; step < 25; step += 1) run.step();
      run.drain();
      await settled();
      try {
        run.check();
      } catch (error) {
        throw new Error(`seed ${seed}, round ${round}`, { cause: error });
      }
    }
  }
});
