/** Rows of document grids, and where a document stands among the others. */

import { cleanText } from '../values.ts';

export const blankRows = <Row>(count: number, blank: (id: number) => Row): readonly Row[] =>
  Array.from({ length: count }, (_, index) => blank(index + 1));

/** A grid keeps its number of rows: saved lines first, blank ones after them. */
export function mergeWithBlankRows<Row extends { id: number | string }>(
  saved: readonly Row[],
  blank: readonly Row[],
): Row[] {
  const numbered = saved.map((row, index) => ({ ...row, id: index + 1 }));
  return [...numbered, ...blank.slice(saved.length)];
}

/** What may name a document: its record, or its position as such. */
export type DocumentReference =
  | ({
      documentId?: unknown;
      id?: unknown;
      documentNumber?: unknown;
      voucher?: unknown;
      documentPosition?: unknown;
    } & object)
  | string
  | number
  | null
  | undefined;

function readPosition(value: unknown): number | null {
  const number = Number.parseInt(cleanText(value), 10);
  return Number.isNaN(number) ? null : number;
}

/** The 1-based position of a document in the list that people browse, or null. */
export function resolveDocumentPosition(
  reference: DocumentReference,
  documents: readonly object[],
  numberField: string,
): number | null {
  if (typeof reference !== 'object' || reference === null) return readPosition(reference);
  const read = (record: object, field: string) => cleanText((record as Record<string, unknown>)[field]);
  const id = cleanText(reference.documentId) || cleanText(reference.id);
  const number =
    cleanText(reference.documentNumber) || read(reference, numberField) || cleanText(reference.voucher);
  const index = documents.findIndex(
    (document) =>
      (id !== '' && read(document, 'id') === id) || (number !== '' && read(document, numberField) === number),
  );
  return index >= 0 ? index + 1 : readPosition(reference.documentPosition);
}
