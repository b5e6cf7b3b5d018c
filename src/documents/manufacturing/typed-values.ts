/** What windows send about production, as its tables hold it. */
import { cleanNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';

const STORED_DECIMALS = 4;
/** What becomes 0 in its column is no quantity. */
export const amountOf = (value: unknown): number => Math.max(round(cleanNumber(value), STORED_DECIMALS), 0);

export const textOrNull = (value: unknown): string | null => cleanText(value) || null;
