/**
 * Who types faster than the program answers: documents of all kinds in a row, without a look at the screen. Each is stored as
 * it was meant. `SEED=7` types others and `DOCUMENTS=40` more of them, `LATE=1200` lets each answer take so long, and with
 * `SLOWER=4` the computer is an old one.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Bridge } from '../src/contract/bridge.ts';
import { createRandom } from '../src/shared/testing/random.ts';
import { cards, documentKinds, readStored, type, type KindName } from './hand.ts';
import type { TestProgram } from './program.ts';
import { startWithCards } from './typing.ts';

const { SEED = '1', DOCUMENTS = '16', LATE, SLOWER = '1' } = process.env;
const random = createRandom(Number(SEED));

/** Hotkeys lead from window to window. What has none is opened from the menus, and typed in one window. */
const rounds: readonly (readonly KindName[])[] = [
  ['sale', 'receipt', 'purchase', 'payment'],
  ['saleReturn', 'journal', 'receipt', 'sale'],
  ['transfer'],
  ['production'],
];

let program: TestProgram;
let isLate = false;
/** Most come soon, and some after others that were asked for later. */
const lateness = () => (!isLate ? 0 : LATE === undefined ? random.pick([0, 0, 0, 150, 400]) : Number(LATE));
beforeEach(async () => {
  program = await startWithCards(cards, { lateness });
  const companies = await program.window('open-database');
  await companies.getByRole('button', { name: 'إلغاء' }).click();
  await (await program.window('main')).getByRole('main', { name: 'لوحة الشركة' }).waitFor();
}, 90_000);
afterEach(async () => {
  if (process.env.SHOTS)
    await program.surface.screenshot({ path: `${process.env.SHOTS}/typed-in-a-row.png` });
  await program.close();
});

async function chooseHotkeys(kinds: readonly KindName[]): Promise<void> {
  await program.ask('openDesktopShortcutsWindow');
  const choice = await program.window('desktop-shortcuts');
  await choice.evaluate(
    (quickActionIds) =>
      (
        globalThis as unknown as { morvaneWindow: Required<Bridge> }
      ).morvaneWindow.notifyDesktopShortcutsChanged({
        ...{ database: 'MorDb001', quickActionIds },
        keyboardShortcuts: ['Ctrl+1', 'Ctrl+2', 'Ctrl+3', 'Ctrl+4'],
      }),
    kinds.map((name) => documentKinds[name].action),
  );
  await choice.getByRole('button', { name: 'إغلاق', exact: true }).first().click();
}

test('documents typed in a row are stored as they were meant', async () => {
  const { surface } = program;
  const session = await surface.context().newCDPSession(surface);
  await session.send('Emulation.setCPUThrottlingRate', { rate: Number(SLOWER) });
  const meant = new Map<KindName, string[]>();
  const sold = new Map<string, string>();

  const typeDocument = async (name: KindName, opens: string[]) => {
    const { keys, reads } = documentKinds[name].mean(random, sold);
    const texts = meant.get(name) ?? [];
    meant.set(name, [...texts, reads]);
    if (name === 'sale') sold.set(`SI-${String(texts.length + 1).padStart(4, '0')}`, reads);
    // The last Enter is for the message, which others don't wait for.
    const save = ['Control+s', 'Enter', ...(random.chance(0.5) ? ['Enter'] : [])];
    await type(surface.keyboard, [...opens, ...keys, ...save], random.pick([0, 20, 60]));
  };

  for (const kinds of rounds) {
    if (kinds.length > 1) await chooseHotkeys(kinds);
    else await program.ask(documentKinds[kinds[0]!].opens);
    isLate = true;
    let last = kinds.length > 1 ? undefined : kinds[0];
    for (let count = 0; count < Number(DOCUMENTS) / rounds.length; count += 1) {
      const name = kinds[count] ?? random.pick(kinds);
      await typeDocument(name, name === last ? [] : [`Control+${kinds.indexOf(name) + 1}`]);
      last = name;
    }
    for (const [name, texts] of meant) {
      await expect.poll(() => readStored(program, name), { timeout: 60_000 }).toEqual(texts);
    }
    isLate = false;
  }
}, 600_000);
