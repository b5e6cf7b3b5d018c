/** Names in Latin letters keep their full stop at their end, and are cut there, in the place of any other name. */

const BEGINS_LATIN = /^\P{L}*\p{Script=Latin}/u;

export const directionOf = (text: unknown): 'ltr' | undefined =>
  typeof text === 'string' && BEGINS_LATIN.test(text) ? 'ltr' : undefined;
