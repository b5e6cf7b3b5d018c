/** Which journal entries are changed in their own window, and which in that of the document that has made them. */
import type { DeletedEntryTarget } from '../../contract/journal-records.ts';
import { cleanText, isRecord } from '../../shared/values.ts';

/** Those typed here, and those that came from an earlier program. */
export const EDITABLE_MANUAL_JOURNAL_SOURCE_TYPES: readonly string[] = [
  '',
  'alvorta_journal',
  'alvorta_payment',
];

export const isJournalEntrySourceReadOnly = (sourceType: unknown, sourceId: unknown): boolean =>
  cleanText(sourceId) !== '' || !EDITABLE_MANUAL_JOURNAL_SOURCE_TYPES.includes(cleanText(sourceType));

/** The same rule for rows of `journal_entries`. */
export const isEditableRow = `source_id IS NULL
  AND COALESCE(source_type, N'') IN (${EDITABLE_MANUAL_JOURNAL_SOURCE_TYPES.map((type) => `N'${type}'`).join(', ')})`;

/** Begins the ids of entries that can only be read: "auto:sales_invoice:7". */
const AUTOMATIC = 'auto:';

export const automaticEntryId = (sourceType: string, sourceId: number | string): string =>
  `${AUTOMATIC}${sourceType}:${sourceId}`;

export const isAutomaticEntryId = (id: unknown): boolean => cleanText(id).startsWith(AUTOMATIC);

export function parseAutomaticEntryId(id: unknown): { sourceType: string; sourceId: number } | null {
  const [, sourceType, sourceId] = /^auto:([^:]*):(\d+)$/.exec(cleanText(id)) ?? [];
  return sourceType === undefined ? null : { sourceType, sourceId: Number(sourceId) };
}

/** A bare text may be an id or the number that people see: "2026-15" is no id. */
export function normalizeJournalEntryDeleteTarget(target: DeletedEntryTarget): {
  rawId: string;
  id: number;
  entryNumber: string;
} {
  const { id, entryNumber } = isRecord(target) ? target : { id: target, entryNumber: '' };
  const rawId = cleanText(id);
  return { rawId, id: /^\d+$/.test(rawId) ? Number(rawId) : 0, entryNumber: cleanText(entryNumber) };
}
