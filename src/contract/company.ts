/** Company files, SQL Server, sign-in and administration. */

import { withoutArgument } from './forms.ts';
import type { CompanyFile } from './records.ts';

export const companyRequests = {
  /** The company being signed in to, else the open one. */
  getActiveDatabase: withoutArgument<CompanyFile | null>(),
};
