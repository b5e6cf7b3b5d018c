/** Company files, SQL Server, sign-in and administration. */
import type { companyRequests } from '../../contract/company.ts';
import { session } from '../../data/session.ts';
import { connectSqlServer, getSqlServerStatus } from '../sql-server.ts';
import { state } from '../state.ts';
import type { Handlers } from './handlers.ts';

export const companyHandlers: Handlers<typeof companyRequests> = {
  getLocalSqlServerStatus: getSqlServerStatus,
  initializeLocalSqlServer: (settings) => connectSqlServer({ force: true, ...(settings && { settings }) }),

  getActiveDatabase: () => session.pendingLoginDatabase ?? session.activeDatabase,
  hasActiveDatabase: () => session.activeDatabase !== null,
  getDatabaseSelectionState: () => state.databaseSelectionInProgress,
};
