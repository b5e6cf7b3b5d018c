/** The company file that is open, for whoever is signed in to it. */
import type { CompanyFile } from '../../contract/records.ts';
import { withCompanyClient } from '../../data/clients.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { getActiveDatabaseName, requireActiveDatabaseName, session } from '../../data/session.ts';

/** Whose session was ended elsewhere may neither take the books with him nor change them. */
export function requireOpenCompany(missing = 'لا يوجد ملف شركة مفتوح'): CompanyFile {
  if (!session.activeDatabase) throw new Error(missing);
  return { ...session.activeDatabase, database: requireActiveDatabaseName() };
}

/** The user may have opened another one while he was asked. */
export function requireSameCompany({ database }: CompanyFile): void {
  if (getActiveDatabaseName() !== database) throw new Error('تغيّر ملف الشركة المفتوح. أعد المحاولة.');
}

export const readOpenCompany = <Result>(
  work: (client: SqlServerClient) => Promise<Result>,
): Promise<Result> => withCompanyClient(requireActiveDatabaseName(), work);
