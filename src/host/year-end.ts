/** Tells who works on in a file whose year somebody else has ended. */
import { readFileYear } from '../company/rollover/file-year.ts';
import { withCompanyClient } from '../data/clients.ts';
import { getActiveDatabaseName } from '../data/session.ts';
import { showMessage } from './questions.ts';

const toldOf = new Set<string>();

/** For the desktop that ends the year itself. */
export function noteYearEndTold(databaseName: string): void {
  toldOf.add(databaseName);
}

export async function tellYearEnd(databaseName: string, changedTables: readonly string[]): Promise<void> {
  if (!changedTables.includes('app_settings') || toldOf.has(databaseName)) return;
  const year = await withCompanyClient(databaseName, readFileYear);
  if (!year?.nextFile || toldOf.has(databaseName) || getActiveDatabaseName() !== databaseName) return;
  toldOf.add(databaseName);
  await showMessage({
    kind: 'warning',
    title: 'أُغلقت السنة المالية',
    message: `أُغلقت سنة ${year.yearCode} على جهاز آخر. تابع العمل في الملف «${year.nextFile}».`,
    detail: 'ما يُحفظ هنا بعد الآن لا يصل إلى ملف السنة الجديدة.',
    buttons: ['موافق'],
    owner: null,
  });
}
