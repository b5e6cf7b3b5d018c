/** LEFT, RIGHT, SUBSTRING, REPLICATE and QUOTENAME, counted in UTF-16 units. */
import { SqlError } from '../types.ts';

function assertLength(count: number, name: string): void {
  if (count >= 0) return;
  throw new SqlError(
    name === 'substring' ? 537 : 536,
    `Invalid length parameter passed to the ${name} function.`,
  );
}

export function leftPart(text: string, count: number): string {
  assertLength(count, 'left');
  return text.slice(0, count);
}

export function rightPart(text: string, count: number): string {
  assertLength(count, 'right');
  return count === 0 ? '' : text.slice(-count);
}

/** Counted from 1. Places before the text count too: from -1 with length 3 is the first letter. */
export function slice(text: string, start: number, count: number): string {
  assertLength(count, 'substring');
  return text.slice(Math.max(0, start - 1), Math.max(0, start - 1 + count));
}

/** The server cuts the result at the longest text of the type. */
export function repeat(text: string, count: number, most: number): string | null {
  if (count < 0) return null;
  if (text === '') return '';
  return text.repeat(Math.min(count, Math.ceil(most / text.length))).slice(0, most);
}

const closing: Record<string, string> = {
  '[': ']',
  ']': ']',
  '"': '"',
  "'": "'",
  '(': ')',
  ')': ')',
  '<': '>',
  '>': '>',
  '{': '}',
  '}': '}',
  '`': '`',
};
const opening: Record<string, string> = { ']': '[', ')': '(', '>': '<', '}': '{' };

export function quoteName(text: string, mark: string): string | null {
  const first = mark.slice(0, 1) || '[';
  const close = closing[first];
  if (close === undefined || text.length > 128) return null;
  return `${opening[first] ?? first}${text.replaceAll(close, close + close)}${close}`;
}

/** Units of UTF-16 in the bytes of a text: four bytes make two, and bytes that go on with a letter none. */
export function unitsOf(bytes: Uint8Array): number {
  let units = 0;
  for (const byte of bytes) if ((byte & 0xc0) !== 0x80) units += byte < 0xf0 ? 1 : 2;
  return units;
}
