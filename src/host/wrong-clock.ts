/** Documents take their day from the desktop's clock: one whose battery is empty would write them into another year. */
import { withCompanyClient } from '../data/clients.ts';
import { getLocalPlace } from '../local/protected-storage.ts';
import { formatDateTimeShort } from '../shared/dates.ts';
import { showMessage } from './questions.ts';
import { state } from './state.ts';

const A_MINUTE_MS = 60_000;
const TOLERATED_MINUTES = 60;

/** Apart from the words around it, or day and hour would change places. */
const show = (moment: Date): string => `\u2066${formatDateTimeShort(moment.toISOString())}\u2069`;

export async function tellWrongClock(databaseName: string): Promise<void> {
  const here = getLocalPlace().now();
  const { rows } = await withCompanyClient(databaseName, (client) =>
    client.query('SELECT DATEDIFF(MINUTE, $1, SYSUTCDATETIME()) AS behind', [here]),
  );
  const behind = Number(rows[0]?.behind);
  if (Math.abs(behind) <= TOLERATED_MINUTES) return;
  const atServer = new Date(here.getTime() + behind * A_MINUTE_MS);
  await showMessage({
    kind: 'warning',
    title: 'ساعة الجهاز تختلف عن ساعة الخادم',
    message: `ساعة هذا الجهاز: ${show(here)}\nساعة الخادم: ${show(atServer)}`,
    detail: 'صحّح الخاطئة منهما قبل إدخال المستندات، فهي تأخذ تاريخها من ساعة هذا الجهاز.',
    buttons: ['موافق'],
    owner: state.mainWindow,
  });
}
