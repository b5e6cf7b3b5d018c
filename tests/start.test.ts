import { afterEach, expect, test } from 'vitest';
import { startProgram, type TestProgram } from './program.ts';

let program: TestProgram;
afterEach(() => program.close());

test.each([
  { start: 'the first', settings: null, state: 'unconfigured', error: '' },
  { start: 'one with a damaged settings file', settings: '{"server": ', state: 'error', error: /JSON/ },
  { start: 'one with a server', settings: undefined, state: 'ready', error: '' },
])('$start start ends in the main window: $state', async ({ settings, state, error }) => {
  program = await startProgram({ settings });
  await program.window('main');
  expect(await program.surface.locator('[data-route="splash"]').count()).toBe(0);
  expect(await program.ask('getLocalSqlServerStatus')).toMatchObject({
    ok: state === 'ready',
    state,
    error: typeof error === 'string' ? error : expect.stringMatching(error),
  });
  await program.window(state === 'ready' ? 'open-database' : 'provider');
});

test('a request that fails tells its page why, and the program ends when it is asked to', async () => {
  program = await startProgram({ settings: null });
  await expect(program.ask('initializeLocalSqlServer', { server: ';' })).rejects.toThrow(
    'SQL Server name is invalid',
  );
  program.ask('quitApp').catch(() => undefined);
  expect(await program.ended).toBe(0);
  expect(program.output()).not.toMatch(/error/i);
});
