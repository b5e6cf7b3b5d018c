import { afterEach, expect, test } from 'vitest';
import type { Bridge } from '../src/contract/bridge.ts';
import { startProgram, type TestProgram } from './program.ts';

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
