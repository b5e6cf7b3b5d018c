/** Company files, SQL Server, sign-in and administration. */

import { withArgument, withoutArgument } from './forms.ts';
import type { CompanyFile } from './records.ts';
import type { SqlServerSettings, SqlServerStatus } from './sql-server.ts';

export const companyRequests = {
  /** `ok`: there is a server to work with. */
  getLocalSqlServerStatus: withoutArgument<SqlServerStatus>(),
  /** With the stored settings when none are given. Settings that can't be right fail the request itself. */
  initializeLocalSqlServer: withArgument<
    (Partial<SqlServerSettings> & { password?: string }) | void,
    SqlServerStatus
  >(),

  /** The company being signed in to, else the open one. */
  getActiveDatabase: withoutArgument<CompanyFile | null>(),
  hasActiveDatabase: withoutArgument<boolean>(),
  /** A company file is being chosen. */
  getDatabaseSelectionState: withoutArgument<boolean>(),
};
