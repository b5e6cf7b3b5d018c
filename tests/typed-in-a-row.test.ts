/**
 * Who types faster than the program answers: documents of all kinds in a row, with slips that are taken back. Some are found
 * again and corrected or deleted, while a colleague renames cards and works at documents too. Each is stored as it was meant, and
 * no other has changed. `SEED=7` types others and `DOCUMENTS=40` more of them, `LATE=1200` lets each answer take so long, and
 * with `SLOWER=4` the computer is an old one. A failure tells its `HISTORY`, which can be typed again; with `SHORTEST=1` it
 * leaves out all steps without which it fails too.
 */
import type { Frame } from 'playwright-core';
import { expect, test } from 'vitest';
import type { Bridge, RequestName } from '../src/contract/bridge.ts';
import { createRandom, type Random } from '../src/shared/testing/random.ts';
import {
  cards,
  documentKinds,
  firstPurchase,
  kindNames,
  kindOf,
  partyNumber,
  read,
  readStored,
  type,
  withMistakes,
  type Keys,
  type KindName,
  type Stored,
} from './hand.ts';
import { startProgram, type TestProgram } from './program.ts';
import { startWithCards } from './typing.ts';

/**
 * All settings arrive as text. SLOWER 1 slows nothing down, and SHOTS is a folder that gets a
 * picture after each step. SEED counts even with a given HISTORY, because the delays of the
 * answers are drawn from it.
 */
const { SEED = '1', DOCUMENTS = '8', LATE, SLOWER = '1', HISTORY, SHORTEST, SHOTS } = process.env;
/** Between two keys, in milliseconds. */
const pauses = [10, 40, 60, 90, 200];

/** All else of a step comes of its seed: it stays the same where others are left out. */
type Step = [does: keyof Steps, kind: KindName, seed: number];
/**
 * Each gets the kind and a random source made from the step's own seed. Those of the colleague
 * return nothing: they only queue work, and the hand goes on at once.
 */
type Steps = Record<
  'hotkeys' | 'type' | 'correct' | 'remove' | 'clash' | 'rename' | 'note' | 'take',
  (name: KindName, random: Random) => Promise<unknown> | void
>;

/**
 * The whole plan is drawn before any program starts, so it can be printed, replayed and cut. Eight
 * documents give one step for hotkeys and one to four steps per document, so between 9 and 33.
 */
function makeHistory(random: Random, documents: number): Step[] {
  const steps: Step[] = [];
  const add = (does: keyof Steps, kind: KindName) => steps.push([does, kind, random.whole(0, 1e9)]);
  const left: KindName[] = [];
  for (let count = 0; count < documents; count += 1) {
    if (count % 8 === 0) {
      add('hotkeys', 'sale');
      left.push(...kindNames);
    }
    // Kinds are drawn without being put back, so none comes twice before the pile is filled again.
    const [kind] = left.splice(random.whole(0, left.length), 1) as [KindName];
    add('type', kind);
    // The same kind twice in a row lets the hand type on in the window it already has.
    if (random.chance(0.2)) add('type', kind);
    // The colleague works at any kind, not just the one typed last. A rename is twice as likely as
    // a note or a deletion.
    if (random.chance(0.4)) add(random.pick(['rename', 'rename', 'note', 'take']), random.pick(kindNames));
    if (random.chance(0.5)) add(random.pick(['correct', 'correct', 'remove', 'clash']), kind);
  }
  return steps;
}

/**
 * What the test expects of one document. Their order within a kind is the order in which the
 * program must list them.
 */
interface Written {
  reads: string;
  note: string;
  /** As it was seen last, unless somebody has changed it since. */
  stored?: Stored;
  /** The stamp that a correction will replace, which may leave the figure as it was. */
  former?: string;
  /** A return points to it, and nobody may change it any more. */
  isReturned?: boolean;
}

/**
 * Plays the steps in a fresh program and returns null if all went well, otherwise the story up to
 * the failure as text. It doesn't throw for a failed step, so that shorten can call it again and
 * again.
 */
async function live(steps: readonly Step[]): Promise<string | null> {
  // Answers come when they will: they mustn't change what the hand does.
  const luck = createRandom(Number(SEED));
  // Setting up is neither delayed nor does it use up luck. Delays begin just before the first
  // step.
  let isLate = false;
  // Without LATE four of seven answers come at once on average, and the others take 150, 400 or
  // 1500.
  const lateness = () =>
    !isLate ? 0 : LATE === undefined ? luck.pick([0, 0, 0, 0, 150, 400, 1500]) : Number(LATE);
  const program = await startWithCards(cards, { lateness });
  let other: TestProgram | undefined;
  const told: string[] = [];
  try {
    const companies = await program.window('open-database');
    await companies.getByRole('button', { name: 'إلغاء' }).click();
    await (await program.window('main')).getByRole('main', { name: 'لوحة الشركة' }).waitFor();
    const { surface } = program;
    const session = await surface.context().newCDPSession(surface);
    // The rate is a factor: 4 makes the processor four times slower for this page. It is set after
    // the preparations, and the colleague's program keeps its speed.
    await session.send('Emulation.setCPUThrottlingRate', { rate: Number(SLOWER) });
    // The colleague is a second program that signs in to the same database, so his changes reach
    // the hand's program only through what is stored.
    other = await startProgram();
    const database = await program.ask('getActiveDatabase');
    await other.ask('verifyPassword', { database, username: 'مدير', password: 'secret-1' });
    isLate = true;
    await work(program, other, steps, told);
    return null;
  } catch (error) {
    if (SHOTS) await program.surface.screenshot({ path: `${SHOTS}/typed-in-a-row.png` });
    const { stack, cause } = error as Error;
    // A polled expectation can carry the real comparison in its cause, so that is looked at first.
    const { expected, actual } = (cause ?? error) as { expected?: unknown; actual?: unknown };
    return [...told, JSON.stringify({ expected, actual }, null, 1), stack].join('\n');
  } finally {
    // Runs after success and failure alike. The second program may not have been started yet.
    await program.close();
    await other?.close();
  }
}

/**
 * The place in `kinds` decides the key: the first is Ctrl+1, the fourth Ctrl+4. Each kind must
 * have an action, which the hotkeys step sees to by its filter.
 */
async function chooseHotkeys(program: TestProgram, kinds: readonly KindName[]): Promise<void> {
  await program.ask('openDesktopShortcutsWindow');
  const choice = await program.window('desktop-shortcuts');
  const { database } = (await program.ask('getActiveDatabase')) as { database: string };
  // This runs inside the page, where nothing from here is visible, so the values go in as an
  // argument.
  await choice.evaluate(
    ({ database, quickActionIds }) =>
      (
        globalThis as unknown as { morvaneWindow: Required<Bridge> }
      ).morvaneWindow.notifyDesktopShortcutsChanged({
        ...{ database, quickActionIds },
        keyboardShortcuts: ['Ctrl+1', 'Ctrl+2', 'Ctrl+3', 'Ctrl+4'],
      }),
    { database, quickActionIds: kinds.map((name) => kindOf(name).action!) },
  );
  await choice.getByRole('button', { name: 'إغلاق', exact: true }).first().click();
}

async function work(program: TestProgram, other: TestProgram, steps: readonly Step[], told: string[]) {
  const written = Object.fromEntries(kindNames.map((name) => [name, []])) as unknown as Record<
    KindName,
    Written[]
  >;
  // This purchase is there before the hand begins. Without it here the first look at purchases
  // would find one too many. Notes, corrections and deletions leave it alone.
  written.purchase.push({ reads: firstPurchase, note: '' });
  // The key stays the name as it was first typed, the value is what the card is called now.
  const names = new Map(['أرز', 'شاي', 'بقالة الندى'].map((name) => [name, name]));
  let hotkeys: KindName[] = [];
  /** Where the hand types on without a look. */
  let last: KindName | undefined;
  // True while the message after the last save may still be waiting for its Enter.
  let owesEnter = false;

  // What the document should read by now. Names are replaced from the first one straight to the
  // current one, so after renames to `شاي 12` and `شاي 40` the text has only `شاي 40`. A note
  // follows in brackets.
  const textOf = ({ reads, note }: Written) =>
    [...names].reduce((text, [name, now]) => text.replaceAll(name, now), reads) + (note && ` (${note})`);

  /** Waits until all documents of the kind are stored as they were meant, and sees that nobody has touched the others. */
  const see = async (name: KindName): Promise<void> => {
    // Kept outside of the poll, so that the checks below use the very reading that matched.
    let found: Stored[] = [];
    const readAll = async () => {
      found = await readStored(program, name);
      // While the old stamp is still there the correction hasn't arrived. The added words keep the
      // poll waiting even if the new figure happens to equal the old one.
      return found.map(({ reads, stamp }, index) =>
        stamp === written[name][index]?.former ? `${reads}, not yet corrected` : reads,
      );
    };
    // The whole list is compared in order, so a document that is missing, doubled or in the wrong
    // place fails too.
    await expect.poll(readAll, { timeout: 30_000 }).toEqual(written[name].map(textOf));
    for (const [index, document] of written[name].entries()) {
      const { stored: before } = document;
      const now = found[index]!;
      // Number and stamp must be those seen last: a new stamp would mean that somebody saved it
      // unasked. Where `stored` was cleared a change is expected, and the new values are simply
      // taken over.
      if (before)
        expect([now.number, now.stamp], `${name} ${now.number}`).toEqual([before.number, before.stamp]);
      document.stored = now;
    }
  };

  // ── the colleague ──────────────────────────────────────────────────────────────────────────────────────────

  let colleague = Promise.resolve();
  const ask = async (request: RequestName, form: object) =>
    expect(await other.ask(request, form)).toMatchObject({ ok: true });

  // The new name is built from the first one, so numbers don't pile up. The card is looked up by
  // its current name and sent back whole with one field changed.
  const rename = async (random: Random) => {
    const name = random.pick([...names.keys()]);
    const to = `${name} ${random.whole(1, 100)}`;
    const [lists, saves, field] =
      name === 'بقالة الندى'
        ? (['listAccountCards', 'saveAccountCard', 'accountName'] as const)
        : (['listMaterialCards', 'saveMaterialCard', 'materialName'] as const);
    const answer = (await other.ask(lists)) as object;
    const all = Object.values(answer).find(Array.isArray) as Record<string, unknown>[];
    await ask(saves, { ...all.find((card) => card[field] === names.get(name)), [field]: to });
    // Only after the program has accepted it, or the expected texts would be ahead of the books.
    names.set(name, to);
    told.push(`  the colleague has renamed ${to}`);
  };
  // Reads anew to get the current stamp and record. The document must have been seen stored
  // before, as its id comes from there.
  const findTheirs = async (name: KindName, document: Written) =>
    (await readStored(other, name)).find(({ id }) => id === document.stored!.id)!;
  const note = async (name: KindName, document: Written, random: Random) => {
    const text = `بيان ${random.whole(1, 1000)}`;
    const { record } = await findTheirs(name, document);
    await ask(kindOf(name).saves, { ...record, [kindOf(name).notes]: text });
    // Clearing `stored` lets the next look accept the new stamp.
    Object.assign(document, { note: text, stored: undefined });
    told.push(`  the colleague has noted ${text} in ${name}: ${document.reads}`);
  };
  const take = async (name: KindName, document: Written) => {
    const { id, stamp } = await findTheirs(name, document);
    await ask(kindOf(name).deletes, { id, updatedAt: stamp });
    written[name].splice(written[name].indexOf(document), 1);
    told.push(`  the colleague has deleted ${name}: ${document.reads}`);
  };
  /** Meanwhile the hand types on. */
  const atDocument =
    (change: (name: KindName, document: Written, random: Random) => Promise<void>) =>
    (name: KindName, random: Random) => {
      // A share instead of an index, since the length of the list is known only when his turn
      // comes: 0.5 of five documents is index 2.
      const place = random.between(0, 1);
      // Chained, so the colleague does one thing after another while the hand doesn't wait. A
      // failure comes out where the chain is awaited.
      colleague = colleague.then(async () => {
        // He takes only what has been seen stored. A document still being typed or corrected has
        // no `stored`, and a returned sale may not be changed.
        const free = written[name].filter(({ stored, isReturned }) => stored && !isReturned);
        const document = free[Math.floor(place * free.length)];
        if (document && document.reads !== firstPurchase) await change(name, document, random);
      });
    };

  // ── the hand ───────────────────────────────────────────────────────────────────────────────────────────────

  const isCalm = (page: Frame) => page.waitForFunction(() => !document.querySelector('[data-keys-wait]'));
  /** Keys wait for the program, the mouse doesn't: who takes it looks first. */
  const look = async () => {
    // The owed Enter comes first, otherwise the message would stay open and the wait for its end
    // below would never finish.
    if (owesEnter) await program.surface.keyboard.press('Enter');
    owesEnter = false;
    // His renames and notes change what is expected, so they must be done before anything is
    // compared.
    await colleague;
    if (last) {
      await see(last);
      const page = await program.window(documentKinds[last].route);
      await isCalm(page);
      await program.surface.getByRole('alertdialog').waitFor({ state: 'detached' });
    }
    // After a look the hand may be sent to another window, so typing on or Control+n no longer
    // counts as a way to the next document.
    last = undefined;
  };
  const save: Keys = ['Control+s', 'Enter'];

  // Types one new document and returns once the keys are pressed, not once it is stored: the next
  // look checks that.
  const typeDocument = async (name: KindName, random: Random): Promise<void> => {
    let sale: Written | undefined;
    // A return needs the number of a sale, which is known only after the sale has been seen
    // stored.
    if (name === 'saleReturn') {
      await look();
      await see('sale');
      sale = written.sale.find(({ isReturned }) => !isReturned);
      // Without a sale that can still be returned, the hand types a sale instead.
      if (!sale) return typeDocument('sale', random);
      // Marked before the first key, so that from now on neither the colleague nor a later step
      // picks this sale.
      sale.isReturned = true;
    }
    const { route, opens, mean } = kindOf(name);
    const { keys, reads } = mean(random, { number: sale?.stored?.number ?? '', reads: sale?.reads ?? '' });
    // Zero means that the kind has no hotkey, as indexOf gives -1 then.
    const hotkey = hotkeys.indexOf(name) + 1;
    const ways: Keys[] = hotkey > 0 ? [[`Control+${hotkey}`]] : [];
    // The empty way types straight on in the window as it was left after the last save.
    if (last === name) ways.push([], ['Control+n']);
    const way = ways.length > 0 && random.chance(0.8) ? random.pick(ways) : null;
    // Opening by menu doesn't queue behind the keys, so everything before must be finished.
    if (!way) {
      await look();
      await program.ask(opens);
    }
    // Picks a hotkey of another kind, if chance grants one, as a detour for the slips.
    const next = hotkeys.findIndex((other) => other !== name && random.chance(0.5));
    const elsewhere: Keys =
      next < 0 ? [] : [`Control+${next + 1}`, { sees: documentKinds[hotkeys[next]!].route }];
    // The last Enter is for the message, which who types on doesn't wait for.
    owesEnter = random.chance(0.5);
    const typed = [...(way ?? []), ...withMistakes(random, keys, elsewhere)];
    // A click waits for the keys before it, as keys do.
    const isClicked = random.chance(0.25);
    // Saved by keys with nothing owed this is Control+s, Enter, Enter. Saved by mouse with the
    // last Enter owed, only one Enter is left.
    const saved = [...(isClicked ? [] : ['Control+s']), 'Enter', ...(owesEnter ? [] : ['Enter'])];
    const pause = random.pick(pauses);
    const how = `${way ? '' : 'by menu, '}${isClicked ? 'saved by mouse, ' : ''}${pause} ms`;
    told.push(`${name}: ${reads} (${how}: ${JSON.stringify([...typed, ...saved])})`);
    // Expected from before the first key, but without `stored`, so the colleague leaves it alone
    // until it has been seen.
    written[name].push({ reads, note: '' });
    last = name;
    await type(program, typed, pause);
    if (isClicked)
      await (await program.window(route)).getByRole('button', { name: 'حفظ', exact: true }).click();
    await type(program, saved, pause);
  };

  /** The hand looks at the screen until it shows the document. */
  const findAgain = async (name: KindName, random: Random) => {
    await look();
    // The look above covers only the kind typed last. This one fills `stored` for all documents of
    // the wanted kind, and number and position are read from it.
    await see(name);
    const free = written[name].filter(({ reads, isReturned }) => reads !== firstPurchase && !isReturned);
    // Nothing to find is no failure: the callers then skip their step.
    if (free.length === 0) return null;
    const chosen = random.pick(free);
    const { number, position } = chosen.stored!;
    const { route, opens, lists } = kindOf(name);
    await program.ask(opens);
    const page = await program.window(route);
    await page.waitForFunction(() => document.hasFocus());
    await isCalm(page);
    const navigator = page.getByRole('group', { name: /^التنقل/ }).getByRole('textbox');
    const { count } = (await program.ask(lists, { show: {} })) as { count: number };
    // The window opens on a new document, one past the last: with 5 stored it shows 6. Before
    // that, number and arrows would start from the wrong place.
    await expect.poll(() => navigator.inputValue()).toBe(String(count + 1));
    // Arrows only for the last eight, to keep the walk short: of 10 documents, position 3
    // qualifies and position 2 doesn't.
    const ways = ['number', ...(count - position < 8 ? ['arrow'] : [])];
    if (['sale', 'purchase', 'saleReturn'].includes(name)) ways.push('ledger');
    const way = random.pick(ways);
    told.push(`${name} ${number} found by ${way}`);
    if (way === 'ledger') {
      await program.ask('openLedgerPreviewWindow', { accountNumber: partyNumber(chosen.reads) });
      // Another one may stand behind it.
      const shown = 'iframe[data-route="ledger-preview"][data-active]';
      const ledger = (await (await program.surface.waitForSelector(shown)).contentFrame())!;
      await ledger.getByRole('row').filter({ hasText: number }).first().dblclick();
      const entry = await program.window('journal-entry');
      await entry.getByRole('heading', { name: number }).waitFor(); // it may have shown another one
      await entry.getByRole('button', { name: 'أصل', exact: true }).click();
    } else if (way === 'number') {
      await navigator.click();
      // Only the bare number is typed: `RV-0001` becomes `1`.
      await type(program, ['Control+a', number.replace(/^\D+0*/, ''), 'Enter'], random.pick(pauses));
    } else {
      // With 6 stored and position 4 wanted, three clicks lead from 7 over 6 and 5 to 4. Each is
      // awaited before the next.
      for (let place = count; place >= position; place -= 1) {
        await page.getByRole('button', { name: 'السابق', exact: true }).click();
        await expect.poll(() => navigator.inputValue()).toBe(String(place));
      }
    }
    await expect.poll(() => navigator.inputValue()).toBe(String(position));
    await page.getByRole('button', { name: 'حذف', exact: true, disabled: false }).waitFor();
    return { page, document: chosen };
  };
  type Found = NonNullable<Awaited<ReturnType<typeof findAgain>>>;

  // Types one new figure into all cells that belong together and returns how the document should
  // read then. It doesn't save: that is left to the caller.
  const correctFigure = async (name: KindName, { page, document: chosen }: Found, random: Random) => {
    const [cells, text] = kindOf(name).figures;
    // No more comes back than was sold.
    const figure = String(name === 'saleReturn' ? 1 : random.whole(1, 30));
    told.push(`  becomes ${figure}`);
    for (const [cell, row] of cells) {
      await isCalm(page);
      await page.getByRole('textbox', { name: cell, exact: true }).nth(row).click();
      await type(program, ['Control+a', figure, 'Enter'], random.pick(pauses));
    }
    // The outer pattern finds the part with the figure, the inner one swaps its first number, so
    // other numbers in the text stay.
    return chosen.reads.replace(text, (before) => before.replace(/\d+/, figure));
  };
  const correct = async (name: KindName, random: Random) => {
    const found = await findAgain(name, random);
    if (!found) return;
    const reads = await correctFigure(name, found, random);
    await type(program, save, random.pick(pauses));
    // The old stamp is read before `stored` is cleared. From it the next look can tell whether the
    // correction has arrived.
    Object.assign(found.document, { reads, stored: undefined, former: found.document.stored!.stamp });
    last = name;
  };
  const remove = async (name: KindName, random: Random) => {
    const found = await findAgain(name, random);
    if (!found) return;
    told.push('  deleted');
    await found.page.getByRole('button', { name: 'حذف', exact: true }).click();
    await found.page.getByRole('button', { name: 'تأكيد الحذف' }).click();
    written[name].splice(written[name].indexOf(found.document), 1);
    last = name;
  };
  /** The colleague saves or deletes what the hand is just correcting: it is told, and makes a new document of its own. */
  const clash = async (name: KindName, random: Random) => {
    const found = await findAgain(name, random);
    if (!found) return;
    const { page, document } = found;
    const reads = await correctFigure(name, found, random);
    // Who has changed nothing is asked nothing: his window shows what the colleague has made of it.
    if (reads === document.reads) return;
    // Copied before the colleague acts, as his note would otherwise end up in the hand's own
    // document too.
    const own = { reads, note: document.note };
    // Called directly and awaited instead of queued, because he must be done before the hand
    // saves.
    await (random.chance(0.5) ? take(name, document) : note(name, document, random));
    await type(program, save, random.pick(pauses));
    await page.getByRole('button', { name: 'نسخة جديدة' }).click();
    await page.getByText('راجع المستند الجديد ثم احفظه').waitFor();
    await read();
    await type(program, [...save, 'Enter'], random.pick(pauses));
    told.push('  and is saved as a new one');
    // The new one goes to the end of the list. The colleague's version keeps its place with the
    // old figure, or is gone if he deleted it.
    written[name].push(own);
    last = name;
  };

  const does: Steps = {
    hotkeys: async (_name, random) => {
      await look();
      const all = kindNames.filter((name) => kindOf(name).action);
      // Drawn without putting back, so the four hotkeys lead to four different kinds.
      hotkeys = random.list(4, () => all.splice(random.whole(0, all.length), 1)[0]!);
      told.push(`hotkeys: ${hotkeys.join(', ')}`);
      await chooseHotkeys(program, hotkeys);
    },
    type: typeDocument,
    ...{ correct, remove, clash },
    // The promise is kept in the chain and not returned, otherwise the hand would wait for the
    // rename.
    rename: (_name, random) => void (colleague = colleague.then(() => rename(random))),
    note: atDocument(note),
    take: atDocument(take),
  };
  for (const [index, [name, kind, seed]] of steps.entries()) {
    // A source of its own for each step: leaving one out doesn't change what the others draw.
    await does[name](kind, createRandom(seed));
    if (SHOTS) await program.surface.screenshot({ path: `${SHOTS}/${index}-${name}-${kind}.png` });
  }
  await look();
  // During the steps only the kinds in question were looked at. Here each one is compared, also
  // those the colleague touched last.
  for (const name of kindNames) await see(name);
  // No step works at these lists, so they must still be empty.
  const untouched = ['getReturnPurchaseInvoices', 'getBeginningInventory', 'getOpeningEntries'] as const;
  for (const lists of untouched) expect(await program.ask(lists), lists).toMatchObject({ count: 0 });
}

/** Leaves out half of the steps, then a quarter and so on, as long as it still fails. */
async function shorten(steps: readonly Step[]): Promise<readonly Step[]> {
  let shortest = steps;
  // Ten steps are tried in pieces of 5, 3, 2 and 1, and then it ends.
  for (let size = Math.ceil(steps.length / 2); size > 0; size = size > 1 ? Math.ceil(size / 2) : 0) {
    for (let from = 0; from < shortest.length;) {
      const fewer = shortest.toSpliced(from, size);
      // If it still fails without the piece, the next steps have moved up to `from`, so the place
      // stays. Otherwise the piece is needed and is passed over. Any failure counts, not just the
      // first one.
      if (await live(fewer)) shortest = fewer;
      else from += size;
    }
  }
  return shortest;
}

test(
  'what a hand types, finds again, corrects and deletes is stored as it was meant',
  async () => {
    const steps = HISTORY
      ? (JSON.parse(HISTORY) as Step[])
      : makeHistory(createRandom(Number(SEED)), Number(DOCUMENTS));
    let problem = await live(steps);
    if (!problem) return;
    const shortest = SHORTEST ? await shorten(steps) : steps;
    // Played once more so that the story fits the shortened steps. Should it pass this time, the
    // first problem is told.
    if (SHORTEST) problem = (await live(shortest)) ?? problem;
    throw new Error(`SEED=${SEED} HISTORY='${JSON.stringify(shortest)}'\n${problem}`);
  },
  SHORTEST ? 7_200_000 : 600_000,
);
