/** Which year a company file holds, once that isn't the one that is running. */
import type { CompanyFile, FileYear } from '../../contract/records.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { readCompanySetting, writeCompanySetting } from '../../settings/company-settings.ts';
import { todayIsoDate } from '../../shared/dates.ts';
import { cleanText } from '../../shared/values.ts';
import { getCurrentFiscalYear } from './state.ts';

const NEXT_FILE = 'nextYearFile';

/** Desktops that have the old file open learn by it where the work goes on. */
export const noteNextFile = (client: SqlServerClient, { name, database }: CompanyFile) =>
  writeCompanySetting(client, NEXT_FILE, { name, database });

/** Null: the running one. */
export async function readFileYear(client: SqlServerClient): Promise<FileYear | null> {
  const { yearCode, dateFrom, status } = await getCurrentFiscalYear(client);
  const isEnded = status === 'closed';
  if (!isEnded && dateFrom <= todayIsoDate()) return null;
  const next = isEnded ? await readCompanySetting(client, NEXT_FILE) : null;
  return { yearCode, isEnded, nextFile: cleanText(next?.name) };
}
