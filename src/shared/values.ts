/** Raw values from windows and tables, turned into the forms that services work with. */

/** The letters of a name, a number or a note, unless its column says another length. */
export const LONGEST_TEXT = 255;

/** Trimmed text; nothing gives the empty text. */
export const cleanText = (value: unknown): string => (value == null ? '' : String(value).trim());

/** As text columns count: in units of which some characters take two. None of these is cut in half. */
export const cutText = (value: unknown, length: number): string =>
  cleanText(value)
    .slice(0, length)
    .replace(/[\uD800-\uDBFF]$/, '');

/** Of a number or code: chats and PDFs put marks around it that nobody sees, and it would mean another card. */
export const cleanCode = (value: unknown): string =>
  cleanText(value)
    .replace(/\p{Cf}/gu, '')
    .trim();

/** Digits and separators as Arabic keyboards write them, made Latin. */
export const toLatinDigits = (text: string): string =>
  text
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .replaceAll('٫', '.')
    .replaceAll('٬', ',');

/** A flag as columns and windows give it. */
export const isSetFlag = (value: unknown): boolean => value === true || cleanText(value) === '1';

/** Amounts carry 4 decimals. */
export const MONEY_DECIMALS = 4;

/** Powers of ten, which take longer to work out than to look up. */
const SCALES = Array.from({ length: 16 }, (_, decimals) => 10 ** decimals);

/**
 * Rounds halves up, and never to minus zero. The epsilon lifts values such as 1.005, which a binary number holds
 * slightly too small.
 */
export function round(value: number, decimals = MONEY_DECIMALS): number {
  const scale = SCALES[decimals] ?? 10 ** decimals;
  return Math.round((value + Number.EPSILON) * scale) / scale + 0;
}

/** An object kept as JSON text in a column. Lists, numbers and broken texts give the fallback. */
export function parseStoredJsonObject<Fallback = Record<string, unknown>>(
  value: unknown,
  fallback: Fallback = {} as Fallback,
): Record<string, unknown> | Fallback {
  if (isRecord(value)) return value;
  if (typeof value !== 'string' || value.trim() === '') return fallback;
  try {
    const parsed: unknown = JSON.parse(value);
    return isRecord(parsed) ? parsed : fallback;
  } catch {
    return fallback;
  }
}

/** A field under its column name, or in camelCase. */
export function readField(row: object, column: string): unknown {
  const fields = row as Record<string, unknown>;
  return fields[column] ?? fields[column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())];
}

/** Pieces of at most so many items. */
export const splitList = <Item>(items: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, part) =>
    items.slice(part * size, (part + 1) * size),
  );

/** The order of plain characters, for dates and keys; names that people read want a collator. */
export const compareTexts = (left: string, right: string): number =>
  left === right ? 0 : left < right ? -1 : 1;

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date);
