/**
 * Nobody undoes what others have saved since he read a record. It goes out with the time of its last change, a save brings that
 * back, and the transaction that writes the record first compares the two.
 */
import type { Stamped } from '../../contract/records.ts';
import { namesOf } from '../../shared/documents/document-kinds.ts';
import { cleanText } from '../../shared/values.ts';
import type { Reader, SqlRow, SqlServerClient } from '../server/client.ts';
import { together } from '../together.ts';
import type { MutationContext, StampedRecord } from './mutation-context.ts';

/** For the SELECT of records that windows show. As a date of JavaScript it would lose its last digits. */
export const stampColumn = (alias = ''): string =>
  `CONVERT(NVARCHAR(40), ${alias && `${alias}.`}updated_at, 127) AS stamp`;

/** Empty where the SELECT didn't ask for it. */
export const stampIn = (row: SqlRow): Stamped => ({ updatedAt: cleanText(row.stamp) });

export class OutdatedRecordError extends Error {
  readonly change: 'changed' | 'deleted';

  constructor(change: 'changed' | 'deleted', wanted: 'save' | 'delete' = 'save') {
    const done = change === 'deleted' ? 'حذف مستخدم آخر هذا السجل' : 'عدّل مستخدم آخر هذا السجل';
    const kept = wanted === 'delete' ? 'لم يُحذف. راجعه قبل حذفه.' : 'لم يُحفظ تعديلك.';
    super(change === 'deleted' && wanted === 'delete' ? `${done}.` : `${done} بعد أن فتحته، لذلك ${kept}`);
    this.change = change;
  }
}

/** Until the end of the transaction no other desktop saves this record. */
export const lockRecord = (client: SqlServerClient, kind: string, id: string): Promise<unknown> =>
  client.query("EXEC sp_getapplock @Resource=$1, @LockMode='Exclusive', @LockOwner='Transaction'", [
    `morvane-document:${kind}:${id}`.slice(0, 255),
  ]);

interface RecordTable {
  table: string;
  idColumn?: string;
}

export async function readStamp(
  client: Reader,
  { table, idColumn = 'id' }: RecordTable,
  id: unknown,
  hint = '',
): Promise<string | undefined> {
  const { rows } = await client.query(
    `SELECT ${stampColumn()} FROM dbo.${table} ${hint} WHERE ${idColumn} = $1`,
    [id],
  );
  return rows[0] && stampIn(rows[0]).updatedAt;
}

/** By its stamp a record tells whether the transaction that has written it came to its end. */
function proveByStamp(
  client: SqlServerClient,
  table: RecordTable,
  id: unknown,
  { isNew, known, updatedAt: written = '' }: StampedRecord,
): void {
  const before = isNew ? '' : known;
  if (written === before) return;
  client.proveCommitBy(async (reader) => {
    // The server may still be at it: with this hint the read waits for the end, however the database is set.
    const stored = (await readStamp(reader, table, id, 'WITH (HOLDLOCK)')) ?? '';
    if (stored === written || (isNew && stored)) return true;
    return stored === before ? false : null;
  });
}

/** `known`: the stamp with which the window has read the record. Without it the save overwrites whatever is stored. */
export async function refuseOutdated(
  client: SqlServerClient,
  record: RecordTable & { kind: string; id: string },
  known: string | undefined,
  wanted: 'save' | 'delete' = 'save',
): Promise<void> {
  const [, stored] = await together([
    lockRecord(client, record.kind, record.id),
    known === undefined ? undefined : readStamp(client, record, record.id),
  ]);
  if (known === undefined) return;
  // An account has nothing beside it until its details are saved: then there is no stamp either.
  if ((stored ?? '') !== known) {
    throw new OutdatedRecordError(stored === undefined ? 'deleted' : 'changed', wanted);
  }
}

/** What the transaction writes, unless an earlier one of the same save has written the record already. */
export interface WrittenRecord {
  /** Who brings back what others have changed since is refused. */
  compare: () => Promise<void>;
  /** Once the service has answered `saved`. */
  readNewStamp: (saved: unknown) => Promise<void>;
}

export function findWrittenRecord(
  client: SqlServerClient,
  { documentType: kind, documentKey, isDeletion, stampedRecord: record }: MutationContext,
): WrittenRecord | null {
  if (!record || record.isWritten) return null;
  record.isWritten = true;
  const names = namesOf(kind);
  return {
    async compare() {
      const stored = { ...names, kind, id: documentKey };
      if (!record.isNew) await refuseOutdated(client, stored, record.known, isDeletion ? 'delete' : 'save');
    },
    async readNewStamp(saved) {
      const { id = documentKey } = isDeletion ? {} : (saved as { id?: unknown });
      if (!isDeletion) record.updatedAt = await readStamp(client, names, id);
      proveByStamp(client, names, id, record);
    },
  };
}
