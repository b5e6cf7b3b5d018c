/** What the connection window collects, and what it may send. */

import type { SqlServerSettings, SqlServerStatus } from '../../../contract/sql-server.ts';

/** The server's name carries the instance, as people write it: SERVER\INSTANCE. */
export type ConnectionForm = Omit<SqlServerSettings, 'instance' | 'database'> & { password: string };

export const emptyConnection: ConnectionForm = {
  server: '',
  authMode: 'windows',
  user: '',
  password: '',
  encrypt: false,
  trustServerCertificate: true,
};

/** An empty password field then means the password that the host keeps. */
export const isStoredPasswordUsable = (form: ConnectionForm, status: Partial<SqlServerStatus>): boolean =>
  status.hasStoredPassword === true &&
  status.authMode === 'sql' &&
  form.user.trim() === (status.user ?? '').trim();

export function canConnect(form: ConnectionForm, status: Partial<SqlServerStatus>): boolean {
  if (!form.server.trim()) return false;
  if (form.authMode === 'windows') return true;
  return form.user.trim() !== '' && (form.password !== '' || isStoredPasswordUsable(form, status));
}

/** The settings that the host holds, or has just tried. */
export function fillFromStatus(form: ConnectionForm, status: SqlServerStatus): ConnectionForm {
  const { server, instance, authMode, user, encrypt, trustServerCertificate, state } = status;
  const hasOwnInstance = !server || server.includes('\\') || !instance?.trim();
  return {
    server: server ? (hasOwnInstance ? server : `${server}\\${instance}`) : form.server,
    authMode: authMode === 'sql' ? 'sql' : 'windows',
    user: user ?? '',
    password: state === 'ready' ? '' : form.password,
    encrypt: encrypt === true,
    trustServerCertificate: trustServerCertificate !== false,
  };
}
