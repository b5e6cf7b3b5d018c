import { expect, test } from 'vitest';
import type { SqlServerStatus } from '../../../contract/sql-server.ts';
import { canConnect, emptyConnection, fillFromStatus } from './connection-form.ts';

const stored: SqlServerStatus = {
  ok: false,
  state: 'error',
  server: 'SRV',
  instance: 'SQLEXPRESS',
  database: 'MorConfig',
  authMode: 'sql',
  user: 'sa',
  encrypt: true,
  trustServerCertificate: false,
  hasStoredPassword: true,
  login: '',
  error: 'x',
};

test.each([
  { server: 'SRV', instance: 'SQLEXPRESS', shown: 'SRV\\SQLEXPRESS' },
  { server: 'SRV\\TWO', instance: 'SQLEXPRESS', shown: 'SRV\\TWO' },
  { server: 'SRV', instance: ' ', shown: 'SRV' },
  { server: '', instance: 'SQLEXPRESS', shown: 'typed' },
])('a server "$server" with the instance "$instance" reads $shown', ({ server, instance, shown }) => {
  const form = { ...emptyConnection, server: 'typed', password: 'secret' };
  const filled = fillFromStatus(form, { ...stored, server, instance });
  expect(filled).toMatchObject({ server: shown, authMode: 'sql', user: 'sa', password: 'secret' });
});

test.each([
  { name: 'no server', form: { server: ' ' }, can: false },
  { name: 'Windows authentication', form: { server: '.' }, can: true },
  { name: 'the stored password', form: { server: '.', authMode: 'sql', user: ' sa ' }, can: true },
  { name: 'another user without a password', form: { server: '.', authMode: 'sql', user: 'me' }, can: false },
  { name: 'another user', form: { server: '.', authMode: 'sql', user: 'me', password: 'x' }, can: true },
  { name: 'no user', form: { server: '.', authMode: 'sql', password: 'x' }, can: false },
] as const)('$name can connect: $can', ({ form, can }) => {
  expect(canConnect({ ...emptyConnection, ...form }, stored)).toBe(can);
});
