/** LIKE: % any letters, _ one letter, [a-f] [^a-f] one of a set; ESCAPE takes the next sign as it is. */
import { SqlError } from '../types.ts';
import { fold } from './texts.ts';

type Part = 'any' | 'one' | { letter: string } | { set: [from: string, to: string][]; negated: boolean };
type Match = (text: string) => boolean;

function readPattern(pattern: string, escape: string | null): Part[] {
  const parts: Part[] = [];
  for (let at = 0; at < pattern.length; at += 1) {
    const sign = pattern[at]!;
    if (sign === escape && at + 1 < pattern.length) {
      at += 1;
      parts.push({ letter: fold(pattern[at]!) });
    } else if (sign === '%') {
      // A run of % becomes one part, since compile takes off just one at each end before it looks
      // for plain letters.
      if (parts.at(-1) !== 'any') parts.push('any');
    } else if (sign === '_') parts.push('one');
    else if (sign === '[' && pattern.indexOf(']', at + 2) > 0) {
      // The search starts two signs on, so a ] right after the [ belongs to the set: []a] holds ]
      // and a. Without a closing ] the [ is a plain letter.
      const end = pattern.indexOf(']', at + 2);
      parts.push(readSet(pattern.slice(at + 1, end)));
      at = end;
    } else parts.push({ letter: fold(sign) });
  }
  return parts;
}

/**
 * Turns the inside of the brackets into ranges, a single sign being a range from itself to itself:
 * a-f0 gives a to f and 0 to 0. A dash at either end stands for itself, and so does a lone ^.
 */
function readSet(text: string): Part {
  const negated = text.startsWith('^') && text.length > 1;
  const signs = fold(negated ? text.slice(1) : text);
  const dash = fold('-');
  const set: [string, string][] = [];
  for (let at = 0; at < signs.length; at += 1) {
    if (signs[at + 1] === dash && at + 2 < signs.length) {
      set.push([signs[at]!, signs[at + 2]!]);
      at += 2;
    } else set.push([signs[at]!, signs[at]!]);
  }
  return { set, negated };
}

function matchesLetter(part: Exclude<Part, 'any'>, letter: string): boolean {
  if (part === 'one') return true;
  if ('letter' in part) return part.letter === letter;
  return part.set.some(([from, to]) => letter >= from && letter <= to) !== part.negated;
}

/** Goes back to the last % when a letter doesn't fit: never more steps than letters × parts. */
function matchParts(parts: Part[], text: string): boolean {
  let part = 0;
  let at = 0;
  let lastAny = -1;
  let resume = 0;
  while (at < text.length) {
    const wanted = parts[part];
    if (wanted === 'any') {
      lastAny = part;
      part += 1;
      resume = at;
    } else if (wanted !== undefined && matchesLetter(wanted, text[at]!)) {
      part += 1;
      at += 1;
    } else if (lastAny >= 0) {
      // Lets the last % take one more letter and tries the parts after it again. For %ab on aab, b
      // fails at the second a, so the search resumes there and fits.
      part = lastAny + 1;
      resume += 1;
      at = resume;
    } else return false;
  }
  // With the text used up, a closing % may still stand for nothing.
  while (parts[part] === 'any') part += 1;
  return part === parts.length;
}

/** Most patterns are plain letters between two %: those need a search only. */
function compile(pattern: string, escape: string | null): Match {
  const parts = readPattern(pattern, escape);
  const inner = parts.slice(parts[0] === 'any' ? 1 : 0, parts.at(-1) === 'any' ? -1 : undefined);
  const plain = inner.every((part) => typeof part === 'object' && 'letter' in part);
  // An empty pattern has no parts and goes this way, matching only text that folds to nothing; %
  // alone has no letters left and fits every text below.
  if (!plain || parts.length === 0) return (text) => matchParts(parts, fold(text));

  const letters = inner.map((part) => (part as { letter: string }).letter).join('');
  const open = parts[0] === 'any';
  const openEnd = parts.at(-1) === 'any';
  if (open && openEnd) return (text) => fold(text).includes(letters);
  if (open) return (text) => fold(text).endsWith(letters);
  if (openEnd) return (text) => fold(text).startsWith(letters);
  return (text) => fold(text) === letters;
}

const compiled = new Map<string, Match>();

export function isLike(text: string, pattern: string, escape: string | null): boolean {
  if (escape !== null && escape.length !== 1) {
    throw new SqlError(506, `The invalid escape character "${escape}" was specified in a LIKE predicate.`);
  }
  // The escape is part of the key, since the same pattern can mean something else under another
  // one.
  const key = `${escape ?? ''}\u0000${pattern}`;
  let match = compiled.get(key);
  if (match === undefined) {
    if (compiled.size > 500) compiled.clear();
    compiled.set(key, (match = compile(pattern, escape)));
  }
  return match(text);
}
