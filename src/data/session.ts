/** Who works with which company on this desktop. Signing in and out changes it; everybody reads it. */
import type { CompanyFile, UserSummary } from '../contract/records.ts';
import { normalizeCurrencyCode } from '../shared/currencies/currencies.ts';

export interface Session {
  activeDatabase: CompanyFile | null;
  lastOpenedDatabase: CompanyFile | null;
  /** Chosen, and waiting for a password. */
  pendingLoginDatabase: CompanyFile | null;
  activeUser: UserSummary | null;
  activeUserName: string;
  /** After a sign-in without the server, until it is reached again. */
  localReadOnlyMode: boolean;
  isClosingAllWindows: boolean;
}

export const session: Session = {
  activeDatabase: null,
  lastOpenedDatabase: null,
  pendingLoginDatabase: null,
  activeUser: null,
  activeUserName: '',
  localReadOnlyMode: false,
  isClosingAllWindows: false,
};

/** Empty while no company is open. */
export const getActiveDatabaseName = (): string => session.activeDatabase?.database.trim() ?? '';

export const sessionEnded = (): Error => new Error('انتهت جلستك. سجّل الدخول من جديد.');

/** For whoever reads or changes the books. An administrator can end a session while its windows are still open. */
export function requireActiveDatabaseName(): string {
  const name = getActiveDatabaseName();
  if (!name) throw new Error('No open database');
  if (!session.activeUserName) throw sessionEnded();
  return name;
}

/** In which the open company keeps its books. */
export const getBaseCurrencyName = (): string => normalizeCurrencyCode(session.activeDatabase?.currencyName);
