/**
 * How numbers are read. What doesn't read as a number is 0.
 *
 * | reads                                          |                     | "1,234.5" | "47,5" | "12 kg" |
 * |------------------------------------------------|---------------------|-----------|--------|---------|
 * | amounts and quantities that people type        | `cleanNumber`       |    1234.5 |    475 |      12 |
 * | rates, and cells where a comma may be a point  | `parseRate`         |    1234.5 |   47.5 |      12 |
 * | columns, and numbers that services made        | `storedNumber`      |         0 |      0 |       0 |
 * | numbers of records with words behind them      | `parseNumberOrZero` |         1 |     47 |      12 |
 * | ids, positions and versions                    | `wholeNumber`       |         1 |     47 |      12 |
 *
 * How numbers are shown stands in `formats.ts`.
 */

const finite = (number: number): number => (Number.isFinite(number) ? number : 0);

/** Commas stand between thousands and never are decimal marks. */
export const cleanNumber = (value: unknown): number =>
  finite(Number.parseFloat(value == null ? '' : String(value).replaceAll(',', '')));

/** What windows call it. */
export const parseAmount = cleanNumber;

/**
 * The tolerant reading of entry grids and rate fields, where people type a comma for thousands and for decimals:
 * "1,234" is a thousand, "1,5" is one and a half, "0,125" an eighth.
 */
export function parseEntryDecimal(value: unknown): number {
  if (typeof value === 'number') return finite(value);
  const text = String(value ?? '').trim();
  const commas = text.split(',').length - 1;
  if (commas === 0) return parseNumberOrZero(text);
  const isThousands = text.includes('.') || commas > 1 || (/,\d{3}$/.test(text) && !/^[+-]?0*,/.test(text));
  return parseNumberOrZero(isThousands ? text.replaceAll(',', '') : text.replace(',', '.'));
}

/** "12,500" pounds for a dollar are twelve thousand five hundred, "47,5" are forty-seven and a half. */
export const parseRate = parseEntryDecimal;

/** Never for typed text: a thousands separator makes it 0. */
export const storedNumber = (value: unknown): number =>
  finite(typeof value === 'string' && value.trim() === '' ? 0 : Number(value ?? 0));

/** The number at the start of a text. Commas end it. */
export const parseNumberOrZero = (value: unknown): number => finite(Number.parseFloat(String(value ?? '')));

/** The whole number that the value begins with. Ids come as numbers and as texts. */
export const wholeNumber = (value: unknown): number => Number.parseInt(String(value ?? ''), 10) || 0;

export const idOrNull = (value: unknown): number | null => Math.max(wholeNumber(value), 0) || null;
