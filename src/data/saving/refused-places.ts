/** Refusals say where, not only what: beside the sentence stands the cell that it is about. */
import type { RefusedPlace } from '../../contract/forms.ts';

/** The field of a line that came from a window. Others have no place. */
export const placeIn = (
  { lineNo, list }: { lineNo?: number; list?: string },
  field: string,
): RefusedPlace | undefined =>
  lineNo === undefined ? undefined : { ...(list && { list }), line: lineNo, field };

export function refusalAt(place: RefusedPlace | undefined, refusal: Error | string): Error {
  const error = typeof refusal === 'string' ? new Error(refusal) : refusal;
  return place ? Object.assign(error, { place }) : error;
}

/** All that `work` refuses is about that place. */
export function refusingAt<Result>(place: RefusedPlace | undefined, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    throw refusalAt(place, error as Error);
  }
}

export const placeOfRefusal = (error: unknown): RefusedPlace | undefined =>
  error instanceof Error && 'place' in error ? (error.place as RefusedPlace) : undefined;
