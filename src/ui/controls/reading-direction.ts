/**
 * Names in Latin letters keep their full stop at their end, and are cut there, in the place of any other name. With an
 * Arabic word in it a name is read from the right, unless it would fall apart there: "7-Up 330 مل" would become
 * "Up 330-7 مل", and the full stop of "Al-Amal Trading Co. (الأمل)" would stand before "Al-Amal".
 */

/** A text that begins with a mark of direction keeps that. */
const IS_LATIN =
  /^[^\p{L}\u200F]*\p{Script=Latin}\P{Script=Arabic}*(?:\. ?\([^()]+\))?$|^\p{Nd}+[-/]\p{Script=Latin}/u;

/** The text reads in its own direction within a line that isn't made of elements. */
export const apart = (text: string): string => `${directionOf(text) ? '\u2066' : '\u2067'}${text}\u2069`;

export const directionOf = (text: unknown): 'ltr' | undefined =>
  typeof text === 'string' && IS_LATIN.test(text) ? 'ltr' : undefined;
