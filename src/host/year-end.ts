/** Tells who works on in a file whose year has ended, and asks before he changes it. */
import { offerNext } from '../company/active-company.ts';
import { readCompaniesFromDatabase } from '../company/catalog.ts';
import { readFileYear } from '../company/rollover/file-year.ts';
import { withCompanyClient } from '../data/clients.ts';
import { getActiveDatabaseName } from '../data/session.ts';
import { confirm, showMessage } from './questions.ts';
import { state } from './state.ts';

const STAYS_HERE = 'ما يُحفظ هنا بعد الآن لا يصل إلى ملف السنة الجديدة.';

const toldOf = new Set<string>();

/** For the desktop that ends the year itself: it may hear of the change before its own work is over. */
export async function endYearHere<Result>(databaseName: string, end: () => Promise<Result>): Promise<Result> {
  toldOf.add(databaseName);
  try {
    return await end();
  } catch (error) {
    toldOf.delete(databaseName);
    throw error;
  }
}

const lookedAt = new Set<string>();

/** Also who comes back to the file later: his desktop may have been off when the year was ended. */
export async function tellYearEnd(databaseName: string, changedTables: readonly string[]): Promise<void> {
  const isOpened = !lookedAt.has(databaseName);
  lookedAt.add(databaseName);
  if (!(isOpened || changedTables.includes('app_settings')) || toldOf.has(databaseName)) return;
  const year = await withCompanyClient(databaseName, readFileYear);
  if (!year?.nextFile || toldOf.has(databaseName) || getActiveDatabaseName() !== databaseName) return;
  toldOf.add(databaseName);
  const next = (await readCompaniesFromDatabase()).find(({ name }) => name === year.nextFile);
  if (next) offerNext(next);
  await showMessage({
    kind: 'warning',
    title: 'أُغلقت السنة المالية',
    message: `أُغلقت سنة ${year.yearCode}. تابع العمل في الملف «${year.nextFile}».`,
    detail: STAYS_HERE,
    buttons: ['موافق'],
    // The window in which he has signed in is about to close.
    owner: isOpened ? state.mainWindow : null,
  });
}

/** Files whose ended year this desktop changes on purpose, until the program ends. */
const changedOnPurpose = new Set<string>();

export async function confirmEndedYear(databaseName: string): Promise<void> {
  if (changedOnPurpose.has(databaseName)) return;
  const year = await withCompanyClient(databaseName, readFileYear);
  if (!year?.isEnded) return;
  const isMeant = await confirm(null, {
    title: 'السنة مغلقة',
    message: `أُغلقت سنة ${year.yearCode}. هل تريد تعديلها مع ذلك؟`,
    detail: `${STAYS_HERE}${year.nextFile && ` يتابَع العمل في الملف «${year.nextFile}».`}`,
    button: 'تعديل السنة المغلقة',
  });
  if (!isMeant) throw new Error(`لم يُغيَّر شيء في سنة ${year.yearCode} المغلقة.`);
  changedOnPurpose.add(databaseName);
}
