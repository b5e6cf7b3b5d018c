/**
 * Who types faster than the program answers: documents of all kinds in a row, with slips that are taken back. Some are found
 * again and corrected or deleted, while a colleague renames cards. Each is stored as it was meant. `SEED=7` types others and
 * `DOCUMENTS=40` more of them, `LATE=1200` lets each answer take so long, and with `SLOWER=4` the computer is an old one.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Bridge, RequestName } from '../src/contract/bridge.ts';
import { createRandom } from '../src/shared/testing/random.ts';
import type { InvoiceRecord } from '../src/contract/invoice-records.ts';
import {
  cards,
  documentKinds,
  firstPurchase,
  partyNumber,
  readAt,
  readStored,
  type,
  withMistakes,
  type Keys,
  type KindName,
} from './hand.ts';
import { startProgram, type TestProgram } from './program.ts';
import { startWithCards } from './typing.ts';

const { SEED = '1', DOCUMENTS = '16', LATE, SLOWER = '1' } = process.env;
const random = createRandom(Number(SEED));
/** Answers come when they will: they mustn't change what the hand does. */
const luck = createRandom(Number(SEED));

/** Hotkeys lead from window to window. What has none is opened from the menus, and typed in one window. */
const rounds: readonly (readonly KindName[])[] = [
  ['sale', 'receipt', 'purchase', 'payment'],
  ['saleReturn', 'journal', 'receipt', 'sale'],
  ['transfer'],
  ['production'],
];

/** Those whose first figure is a quantity. */
const correctable: readonly KindName[] = ['sale', 'purchase', 'transfer', 'production'];

let program: TestProgram;
let other: TestProgram;
let isLate = false;
/** Most come soon, and some after others that were asked for later. */
const lateness = () => (!isLate ? 0 : LATE === undefined ? luck.pick([0, 0, 0, 150, 400]) : Number(LATE));
beforeEach(async () => {
  program = await startWithCards(cards, { lateness });
  const companies = await program.window('open-database');
  await companies.getByRole('button', { name: 'إلغاء' }).click();
  await (await program.window('main')).getByRole('main', { name: 'لوحة الشركة' }).waitFor();
  other = await startProgram();
  const database = await program.ask('getActiveDatabase');
  await other.ask('verifyPassword', { database, username: 'مدير', password: 'secret-1' });
}, 90_000);
afterEach(async () => {
  if (process.env.SHOTS)
    await program.surface.screenshot({ path: `${process.env.SHOTS}/typed-in-a-row.png` });
  await program.close();
  await other?.close();
});

async function chooseHotkeys(kinds: readonly KindName[]): Promise<void> {
  await program.ask('openDesktopShortcutsWindow');
  const choice = await program.window('desktop-shortcuts');
  const { database } = (await program.ask('getActiveDatabase')) as { database: string };
  await choice.evaluate(
    ({ database, quickActionIds }) =>
      (
        globalThis as unknown as { morvaneWindow: Required<Bridge> }
      ).morvaneWindow.notifyDesktopShortcutsChanged({
        ...{ database, quickActionIds },
        keyboardShortcuts: ['Ctrl+1', 'Ctrl+2', 'Ctrl+3', 'Ctrl+4'],
      }),
    { database, quickActionIds: kinds.map((name) => documentKinds[name].action) },
  );
  await choice.getByRole('button', { name: 'إغلاق', exact: true }).first().click();
}

/** A colleague at his own desktop: renames what the hand types by number, and corrects his purchase. */
function startColleague(other: TestProgram) {
  const names = new Map(['أرز', 'شاي', 'بقالة الندى'].map((name) => [name, name]));
  const named = (text: string) => [...names].reduce((all, [name, now]) => all.replaceAll(name, now), text);
  let notes = '';
  let work = Promise.resolve();
  const save = async (request: RequestName, form: object) =>
    expect(await other.ask(request, form)).toMatchObject({ ok: true });

  const rename = async (name: string, to: string) => {
    const isMaterial = name !== 'بقالة الندى';
    const answer = (await other.ask(isMaterial ? 'listMaterialCards' : 'listAccountCards')) as object;
    const field = isMaterial ? 'materialName' : 'accountName';
    const cards = Object.values(answer).find(Array.isArray) as Record<string, unknown>[];
    const card = cards.find((card) => card[field] === names.get(name));
    await save(isMaterial ? 'saveMaterialCard' : 'saveAccountCard', { ...card, [field]: to });
    names.set(name, to);
  };
  const correct = async (text: string) => {
    const rows = firstPurchase.rows.map((row) => ({ ...row, item: named(row.item) }));
    await save('savePurchaseInvoice', { ...firstPurchase, rows, id: '1', notes: text });
    notes = text;
  };
  return {
    named,
    /** Meanwhile the hand types on. */
    begin() {
      const name = random.pick([...names.keys()]);
      const number = random.whole(1, 100);
      const isRenaming = random.chance(0.6);
      work = work.then(() => (isRenaming ? rename(name, `${name} ${number}`) : correct(`بيان ${number}`)));
    },
    async end() {
      await work;
      const { invoices } = (await other.ask('getPurchaseInvoices', { show: { position: 1 } })) as {
        invoices: InvoiceRecord[];
      };
      expect(invoices[0]).toMatchObject({ notes, totalForeign: 3 * 10_000 * 5 });
    },
  };
}

/** `number` is what its kind counts. */
interface Written {
  number: number;
  reads: string;
}

test('what a hand types, finds again, corrects and deletes is stored as it was meant', async () => {
  const { surface } = program;
  const session = await surface.context().newCDPSession(surface);
  await session.send('Emulation.setCPUThrottlingRate', { rate: Number(SLOWER) });
  const colleague = startColleague(other);
  const written = new Map<KindName, Written[]>();
  const sold = new Map<string, string>();
  const steps: string[] = [];
  const pauses = [0, 20, 60];

  const numberOf = (name: KindName, number: number) =>
    `${(documentKinds[name] as { prefix?: string }).prefix ?? ''}${String(number).padStart(4, '0')}`;
  const positionOf = (name: KindName, index: number) =>
    index + 1 + ((documentKinds[name] as { before?: number }).before ?? 0);
  const told = (name: KindName) => written.get(name)!.map(({ reads }) => colleague.named(reads));

  const typeDocument = async (name: KindName, opens: Keys, elsewhere: Keys, looksAfter: boolean) => {
    const { keys, reads } = documentKinds[name].mean(random, sold);
    const documents = written.get(name) ?? [];
    const number = (documents.at(-1)?.number ?? positionOf(name, -1)) + 1;
    written.set(name, [...documents, { number, reads }]);
    if (name === 'sale') sold.set(numberOf(name, number), reads);
    // The last Enter is for the message, which who types on doesn't wait for.
    const save = ['Control+s', 'Enter', ...(looksAfter || random.chance(0.5) ? ['Enter'] : [])];
    const typed = [...opens, ...withMistakes(random, keys, elsewhere), ...save];
    steps.push(`${name} ${number}: ${reads} (${JSON.stringify(typed)})`);
    await type(program, typed, random.pick(pauses));
  };

  /** The hand looks at the screen until it shows the document. */
  const findAgain = async (name: KindName, index: number) => {
    const { route } = documentKinds[name];
    const { number, reads } = written.get(name)![index]!;
    const position = positionOf(name, index);
    const last = written.get(name)!.length - 1;
    // The colleague may rename what it names meanwhile.
    const isStored = async () => (await readAt(program, name, positionOf(name, last))) === told(name).at(-1);
    await expect.poll(isStored, { timeout: 30_000 }).toBe(true);
    const page = await program.window(route);
    const box = page.getByRole('group', { name: /^التنقل/ }).getByRole('textbox');
    await expect.poll(() => box.inputValue()).toBe(String(positionOf(name, last + 1)));
    const way = random.pick(['number', 'arrow', ...('prefix' in documentKinds[name] ? ['ledger'] : [])]);
    steps.push(`${name} ${number} found by ${way}`);
    if (way === 'ledger') {
      await program.ask('openLedgerPreviewWindow', { accountNumber: partyNumber(reads) });
      const ledger = await program.window('ledger-preview');
      await ledger
        .getByRole('row')
        .filter({ hasText: numberOf(name, number) })
        .first()
        .dblclick();
      const entry = await program.window('journal-entry');
      await entry.getByRole('button', { name: 'أصل', exact: true }).click();
    } else if (way === 'number') {
      await box.click();
      await type(program, ['Control+a', String(number), 'Enter'], random.pick(pauses));
    } else {
      for (let place = positionOf(name, last); place >= position; place -= 1) {
        await page.getByRole('button', { name: 'السابق', exact: true }).click();
        await expect.poll(() => box.inputValue()).toBe(String(place));
      }
    }
    await expect.poll(() => box.inputValue()).toBe(String(position));
    await page.getByRole('button', { name: 'حذف', exact: true, disabled: false }).waitFor();
    return page;
  };

  const correct = async (name: KindName, index: number) => {
    const page = await findAgain(name, index);
    const document = written.get(name)![index]!;
    const quantity = String(random.whole(1, 30));
    document.reads = document.reads.replace(/\d+/, quantity);
    steps.push(`  its first quantity becomes ${quantity}`);
    await page.getByRole('textbox', { name: 'الكمية', exact: true }).first().click();
    await type(program, ['Control+a', quantity, 'Enter', 'Control+s', 'Enter'], random.pick(pauses));
  };

  const remove = async (name: KindName, index: number) => {
    const page = await findAgain(name, index);
    steps.push('  deleted');
    await page.getByRole('button', { name: 'حذف', exact: true }).click();
    await page.getByRole('button', { name: 'تأكيد الحذف' }).click();
    const [document] = written.get(name)!.splice(index, 1);
    sold.delete(numberOf(name, document!.number));
  };

  const goBack = async (name: KindName) => {
    const documents = written.get(name)!;
    const index = random.whole(0, documents.length);
    const isReturned = name === 'sale' && !sold.has(numberOf(name, documents[index]!.number));
    // Not every kind counts on from the number of a last one that is gone.
    const isLast = index === documents.length - 1;
    if (random.chance(0.5) && !isReturned && !isLast) await remove(name, index);
    else await correct(name, index);
  };

  const work = async () => {
    for (const kinds of rounds) {
      if (kinds.length > 1) await chooseHotkeys(kinds);
      isLate = true;
      if (kinds.length === 1) await program.ask(documentKinds[kinds[0]!].opens);
      let last = kinds.length === 1 ? kinds[0] : undefined;
      for (let count = 0; count < Number(DOCUMENTS) / rounds.length; count += 1) {
        const name = kinds[count] ?? random.pick(kinds);
        const hotkey = kinds.indexOf(name) + 1;
        const opens = name === last ? [] : [kinds.length === 1 ? 'Control+n' : `Control+${hotkey}`];
        const goesBack = correctable.includes(name) && random.chance(0.5);
        const other = (kinds.length === 1 ? rounds[1]! : kinds)[hotkey % 4]!;
        const elsewhere = [`Control+${(hotkey % 4) + 1}`, { sees: documentKinds[other].route }];
        await typeDocument(name, opens, elsewhere, goesBack);
        if (random.chance(0.4)) colleague.begin();
        if (goesBack) await goBack(name);
        last = goesBack ? undefined : name;
      }
      await colleague.end();
      for (const name of written.keys()) {
        await expect.poll(() => readStored(program, name), { timeout: 60_000 }).toEqual(told(name));
      }
      isLate = false;
    }
  };
  await work().catch((error: unknown) => {
    throw new Error(`SEED=${SEED}:\n${steps.join('\n')}`, { cause: error });
  });
}, 600_000);
