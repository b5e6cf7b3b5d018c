/** Who works with which company on this desktop. Signing in and out changes it; everybody reads it. */
import type { CompanyFile, UserSummary } from '../contract/records.ts';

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

export function requireActiveDatabaseName(): string {
  const name = getActiveDatabaseName();
  if (!name) throw new Error('No open database');
  return name;
}
