import { afterEach, expect, test } from 'vitest';
import type { Bridge } from '../src/contract/bridge.ts';
import { startProgram, type TestProgram } from './program.ts';
import { startWithCards } from './typing.ts';

let program: TestProgram;
afterEach(() => program.close());

test('a day clicked in the calendar popup reaches the window that asked', async () => {
  program = await startProgram({ settings: null });
  const main = await program.window('main');
  const chosen = main.evaluate(
    () =>
      new Promise((done) => {
        const bridge = (globalThis as unknown as { morvaneWindow: Bridge }).morvaneWindow;
        bridge.onDatePickerDateSelected!(done);
        const anchor = { left: 600, top: 100, right: 720, bottom: 130 };
        void bridge.openDatePickerWindow!({ requestId: 'from', value: '2026-03-01', anchor });
      }),
  );
  const popup = await program.window('date-picker');
  await popup.getByRole('gridcell', { name: '15' }).first().click();
  expect(await chosen).toEqual({ requestId: 'from', value: '2026-03-15' });
});

test('a day typed while the calendar is still opening arrives whole', async () => {
  program = await startWithCards([], { lateness: () => 200 });
  await (await program.window('open-database')).getByRole('button', { name: 'إلغاء' }).click();
  await program.ask('openCustomerStatementWindow');
  const page = await program.window('customer-statement');
  const field = page.getByRole('combobox', { name: 'إلى تاريخ' });
  const year = (await field.innerText()).slice(-4);
  await field.click();
  await program.surface.keyboard.type('28/2', { delay: 60 });
  await program.surface.keyboard.press('Enter');
  await expect.poll(() => field.innerText()).toBe(`28/02/${year}`);
});
