/** Letters typed on an open or closed list lead to the item that they begin. */

import type { KeyboardEvent } from 'react';
import { foldText } from '../../shared/lookup.ts';

export interface TypedLetters {
  text: string;
  /** In milliseconds. */
  at: number;
}

/** The next item after this one that begins so, going round; -1 when there is none. */
export type FindTyped = (text: string, after: number) => number;

const PAUSE_MS = 750;

export const isCharacter = (event: KeyboardEvent): boolean =>
  event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.altKey && !event.metaKey;

/** Where no text begins so, one of whose words does: every other firm is a "شركة". */
export const findAmong =
  (texts: readonly string[]): FindTyped =>
  (typed, after) => {
    const wanted = foldText(typed);
    const folded = texts.map(foldText);
    const nextThat = (isMeant: (text: string) => boolean) => {
      const next = folded.findIndex((text, index) => index > after && isMeant(text));
      return next >= 0 ? next : folded.findIndex(isMeant);
    };
    const begun = nextThat((text) => text.startsWith(wanted));
    return begun >= 0 ? begun : nextThat((text) => text.includes(` ${wanted}`));
  };

/** Within a typed word a blank is a letter: "ليرة سورية". */
export const isWithinWord = ({ text, at }: TypedLetters, now: number): boolean =>
  text !== '' && now - at <= PAUSE_MS;

/** The same letter again steps through the items that begin with it; letters in quick succession make a word. */
export function typeAhead(
  before: TypedLetters,
  letter: string,
  now: number,
  marked: number,
  find: FindTyped,
): { typed: TypedLetters; index: number } {
  const goesOn = now - before.at <= PAUSE_MS;
  const repeats = goesOn && before.text.toLowerCase() === letter.toLowerCase();
  const word = goesOn && !repeats ? before.text + letter : letter;
  const index = find(word, word.length > 1 ? -1 : marked);
  if (index >= 0 || word.length === 1) return { typed: { text: word, at: now }, index };
  // A word that leads nowhere begins again with its last letter.
  return { typed: { text: letter, at: now }, index: find(letter, marked) };
}
