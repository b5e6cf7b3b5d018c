/** The whole program with a new company, and documents typed in it as people do. */
import type { Frame, Locator } from 'playwright-core';
import { expect } from 'vitest';
import type { RequestName } from '../src/contract/bridge.ts';
import { newCompany } from './desktop.ts';
import { startProgram, type TestProgram } from './program.ts';

/** Each card with the request that saves it. */
export async function startWithCards(
  cards: readonly (readonly [RequestName, object | string])[],
  options?: Parameters<typeof startProgram>[0],
): Promise<TestProgram> {
  const program = await startProgram(options);
  const creating = program.ask('createCompany', newCompany());
  await program.surface.getByRole('alertdialog').getByRole('button', { name: 'فهمت' }).click();
  const { company } = (await creating) as { company: { database: string } };
  await program.ask('verifyPassword', { database: company, username: 'مدير', password: 'secret-1' });
  for (const [name, card] of cards) {
    const answer = (await program.ask(name, card)) as { ok: boolean; error?: string };
    if (!answer.ok) throw new Error(answer.error);
  }
  return program;
}

export interface TypedDocument {
  page: Frame;
  cell: (name: string, row?: number) => Locator;
  /** Into the first line and on from there, each text with Enter. */
  type: (...texts: string[]) => Promise<void>;
  find: (field: string, text: string) => Promise<void>;
  save: (saved: RegExp) => Promise<void>;
  /** After a refusal, which has led the cursor to its cell: whoever has read it has paused. */
  correct: (name: string, text: string) => Promise<void>;
}

/** `lines` names the grid. */
export async function typeIn(program: TestProgram, route: string, lines: string): Promise<TypedDocument> {
  const page = await program.window(route);
  const { keyboard } = program.surface;
  const cell = (name: string, row = 0) =>
    page.getByRole('region', { name: lines }).getByRole('textbox', { name, exact: true }).nth(row);
  /** Keys wait for answers, the mouse doesn't: a hand that changes to it looks first. */
  const settled = () => page.waitForFunction(() => !document.querySelector('[data-keys-wait]'));
  return {
    page,
    cell,
    async type(...texts) {
      await settled();
      await cell('المادة').click();
      for (const text of texts) {
        await keyboard.type(text);
        await keyboard.press('Enter');
      }
    },
    async find(field, text) {
      await settled();
      await page.getByRole('textbox', { name: field }).fill(text);
      await keyboard.press('Enter');
    },
    async correct(name, text) {
      await settled();
      await page.waitForTimeout(400);
      expect(await cell(name).evaluate((input) => input === document.activeElement)).toBe(true);
      await cell(name).fill(text);
    },
    async save(saved) {
      await settled();
      await page.getByRole('button', { name: 'حفظ', exact: true }).click();
      await page.getByRole('button', { name: 'تأكيد الحفظ' }).click();
      await page.getByRole('status').getByText(saved).waitFor();
    },
  };
}
