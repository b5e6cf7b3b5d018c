import { expect, test } from 'vitest';
import { runWithSqlServerDeadlockRetry } from './deadlock-retry.ts';
import { explainServerError, isOfflineNetworkError, isSqlServerDeadlockError } from './failures.ts';

const failures: { name: string; error: unknown; offline?: true; deadlock?: true }[] = [
  { name: 'a network code in small letters', error: { code: 'etimedout', message: 'x' }, offline: true },
  { name: 'a message of the driver', error: new Error('Failed to connect to HOST:1433'), offline: true },
  {
    name: 'a lost connection that ODBC numbers',
    error: { number: 10054, state: '08S01', message: 'أغلق المضيف البعيد اتصالا قائما' },
    offline: true,
  },
  {
    name: 'a COMMIT whose connection ODBC lost',
    error: { message: 'Communication link failure', originalError: { number: 0, state: '08S01' } },
    offline: true,
  },
  {
    name: 'a server error that names a table',
    error: { number: 208, message: 'Invalid object morvane_connector_x' },
  },
  { name: 'a refused login', error: { code: 'ELOGIN', message: "Login failed for user 'connect'." } },
  {
    name: 'a login refused over ODBC',
    error: { code: 18456, message: "Login failed for user 'NETWORK\\sami'." },
  },
  {
    name: 'a server that French Windows does not find',
    error: Object.assign(new Error("Le serveur n'a pas été trouvé"), { name: 'ConnectionError' }),
    offline: true,
  },
  { name: 'no data', error: new Error('لا يوجد') },
  { name: 'a deadlock', error: { number: 1205, message: 'x' }, deadlock: true },
  {
    name: 'a deadlock told by the driver below',
    error: { originalError: { info: { number: 1205 } } },
    deadlock: true,
  },
  {
    name: 'a deadlock among several errors',
    error: { number: 3621, precedingErrors: [{ number: 1205 }] },
    deadlock: true,
  },
  {
    name: 'a deadlock in words',
    error: 'Transaction was chosen as the Deadlock Victim. Rerun',
    deadlock: true,
  },
  { name: 'a number that only holds 1205', error: new Error('document 12050') },
];
test.each(failures)('$name', ({ error, offline = false, deadlock = false }) => {
  expect([isOfflineNetworkError(error), isSqlServerDeadlockError(error)]).toEqual([offline, deadlock]);
});

const explained: { name: string; error: unknown; text: RegExp | null }[] = [
  {
    name: 'a row that others need',
    error: { number: 547, message: 'The DELETE statement conflicted …' },
    text: /^ترتبط بهذا السجل سجلات أخرى.*\nThe DELETE statement conflicted …$/,
  },
  {
    name: 'a refused login, with its cause before it',
    error: {
      code: 'ELOGIN',
      message: "Login failed for user 'local'.",
      originalError: { precedingErrors: [{ number: 5172, message: "file 'books.mdf'" }, { number: 18456 }] },
    },
    text: /تالف.*\nfile 'books.mdf'$/,
  },
  {
    name: 'a login refused over ODBC',
    error: { code: 18456, message: 'x' },
    text: /^رفض الخادم تسجيل الدخول.*\nx$/,
  },
  {
    name: 'a COMMIT on a full disk',
    error: { message: 'x', originalError: { number: 1105, message: 'the disk is full' } },
    text: /^امتلأ القرص.*\nthe disk is full$/,
  },
  {
    name: 'an amount that its column has no room for',
    error: { number: 8115, message: 'Arithmetic overflow' },
    text: /^أحد الأرقام أكبر من المسموح به/,
  },
  {
    name: 'a text that its column has no room for',
    error: {
      number: 2628,
      message:
        "String or binary data would be truncated in table 'MorDb002.dbo.sales_invoices', column 'notes'.",
    },
    text: /^النص في حقل «البيان أو الملاحظات» أطول من المسموح به/,
  },
  {
    name: 'the same, of an older server',
    error: { number: 8152, message: 'truncated.' },
    text: /^أحد النصوص أطول/,
  },
  { name: 'a mistake in a statement', error: { number: 207, message: 'Invalid column name' }, text: null },
];
test.each(explained)('$name is told in the words of the user', ({ error, text }) => {
  if (text) expect(explainServerError(error)).toMatch(text);
  else expect(explainServerError(error)).toBeNull();
});

const deadlock = { number: 1205 };
const retries: { name: string; outcomes: unknown[]; waits: number[] }[] = [
  { name: 'goes on after two deadlocks', outcomes: [deadlock, deadlock, 'saved'], waits: [100, 200] },
  { name: 'gives up after three', outcomes: [deadlock, deadlock, deadlock], waits: [100, 200] },
  { name: 'never repeats another failure', outcomes: [new Error('refused')], waits: [] },
];
test.each(retries)('$name', async ({ outcomes, waits }) => {
  const slept: unknown[] = [];
  const reported: unknown[] = [];
  const work = (attempt: number) => {
    const outcome = outcomes[attempt];
    return outcome === 'saved' ? Promise.resolve(outcome) : Promise.reject(outcome as Error);
  };
  const result = await runWithSqlServerDeadlockRetry(work, {
    baseDelayMs: 100,
    random: () => 0,
    sleep: (delay) => Promise.resolve(slept.push(delay)),
    onRetry: (_error, retry, delay) => reported.push([retry, delay]),
  }).catch((error: unknown) => error);
  expect(result).toBe(outcomes.at(-1));
  expect(slept).toEqual(waits);
  expect(reported).toEqual(waits.map((delay, index) => [index + 1, delay]));
});
