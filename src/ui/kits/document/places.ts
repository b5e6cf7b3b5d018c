/** Where one stands among numbered records: 1 to the count, then the new one. */

import type { DocumentListOptions } from '../../../contract/document-lists.ts';
import type { DocumentOpenRequest } from '../../../contract/events.ts';

/** Which document another window asks for. */
export const toDocumentTarget = (request: DocumentOpenRequest): NonNullable<DocumentListOptions['show']> => ({
  id: request.documentId,
  number: request.documentNumber,
  position: Number(request.documentPosition) || undefined,
});

/** A typed position, within what there is. What is no number means the new record. */
export function readPosition(text: string | number, count: number): number {
  const position = typeof text === 'number' ? text : Number.parseInt(text, 10);
  return Number.isNaN(position) ? count + 1 : Math.min(count + 1, Math.max(1, position));
}

/** The record that took a deleted one's place, or the new one after the last. */
export const placeAfterDeletion = (position: number, count: number): number => Math.min(position, count + 1);
