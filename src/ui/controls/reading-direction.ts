/** Names in Latin letters keep their full stop at their end, and are cut there, in the place of any other name. */

/** A text that begins with a mark of direction keeps that. */
const BEGINS_LATIN = /^[^\p{L}\u200F]*\p{Script=Latin}/u;

export const directionOf = (text: unknown): 'ltr' | undefined =>
  typeof text === 'string' && BEGINS_LATIN.test(text) ? 'ltr' : undefined;
