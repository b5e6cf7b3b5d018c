/** How the queued operations are shown and counted. */

import type { OfflineSyncStatus } from '../../../contract/events.ts';
import type { OfflineSyncQueueRow } from '../../../contract/offline.ts';
import { formatDateTimeShort, isoToDisplayDate } from '../../../shared/dates.ts';
import { formatAmount } from '../../../shared/formats.ts';
import type { IconName } from '../../controls/icon.tsx';
import { apart } from '../../controls/reading-direction.ts';
import type { Column } from '../../controls/table.tsx';
import { describeFailure } from '../../failures.ts';

type Status = OfflineSyncQueueRow['status'];

export const OFFLINE_OPERATION_STATUS_LABELS: Readonly<Record<Status, string>> = {
  pending: 'بانتظار المزامنة',
  syncing: 'جارٍ الإرسال',
  failed: 'تحتاج مراجعة',
  conflict: 'عُدّل من مستخدم آخر',
};

const signs: Readonly<Record<Status, { tone: 'plain' | 'warning' | 'danger'; icon: IconName }>> = {
  pending: { tone: 'plain', icon: 'clock' },
  syncing: { tone: 'plain', icon: 'refresh' },
  failed: { tone: 'danger', icon: 'error' },
  conflict: { tone: 'warning', icon: 'user' },
};

/** Later releases may know further ones. */
const signOf = ({ status }: OfflineSyncQueueRow) => signs[status] ?? signs.pending;

/** Why the operation has not reached the server. */
export const reasonOf = (row: OfflineSyncQueueRow | undefined): string =>
  row?.lastError ? describeFailure(row.lastError, OFFLINE_OPERATION_STATUS_LABELS[row.status]) : '';

/** What is no date is shown as it is. */
export function formatQueueDate(value: string, withTime = false): string {
  const text = value.trim();
  const day = isoToDisplayDate(text);
  if (text === '' || day !== text) return day || '—';
  const moment = formatDateTimeShort(text);
  if (moment === '—') return text;
  return withTime ? moment : moment.slice(0, moment.indexOf(','));
}

export interface QueueCounts {
  all: number;
  pending: number;
  failed: number;
  syncing: number;
}

const needsReview = ({ status }: OfflineSyncQueueRow): boolean =>
  status === 'failed' || status === 'conflict';

/** The host's own counts, as far as it has any. */
export function countOperations(
  rows: readonly OfflineSyncQueueRow[],
  status: Pick<OfflineSyncStatus, 'pendingCount' | 'failedCount'> | null,
): QueueCounts {
  const failed = rows.filter(needsReview).length;
  return {
    all: rows.length,
    pending: status?.pendingCount || rows.length - failed,
    failed: status?.failedCount || failed,
    syncing: rows.filter((row) => row.status === 'syncing').length,
  };
}

export const queueColumns: readonly Column<OfflineSyncQueueRow>[] = [
  {
    ...{ id: 'status', label: 'الحالة', width: 164 },
    value: ({ status }) => OFFLINE_OPERATION_STATUS_LABELS[status] ?? status,
    badge: (row) => signOf(row).tone,
    icon: (row) => signOf(row).icon,
    hint: reasonOf,
  },
  { id: 'action', label: 'العملية', width: 64, value: ({ actionLabel }) => actionLabel },
  { id: 'document', label: 'نوع المستند', width: 128, value: ({ documentLabel }) => documentLabel },
  {
    ...{ id: 'reference', label: 'المرجع', kind: 'code', width: 156, isStrong: true },
    value: ({ reference }) => reference || '—',
  },
  {
    ...{ id: 'name', label: 'الاسم / البيان' },
    value: ({ name }) => name || '—',
    note: ({ amount, currencyName }) =>
      amount ? apart(`${formatAmount(amount, currencyName)} ${currencyName}`) : '',
  },
  {
    ...{ id: 'date', label: 'تاريخ المستند', kind: 'code', width: 100 },
    value: ({ documentDate }) => formatQueueDate(documentDate),
  },
  {
    ...{ id: 'saved', label: 'وقت الحفظ', kind: 'code', width: 138 },
    value: ({ createdAt }) => formatQueueDate(createdAt, true),
  },
];
