/** Unit names, which people write in many ways. */

import { normalizeKeyText } from '../lookup.ts';
import { cleanText } from '../values.ts';

export const KILOGRAM_UNIT_SYNONYMS = [
  'كغ',
  'كجم',
  'كيلوغرام',
  'كيلو غرام',
  'kg',
  'kgs',
  'kilogram',
  'kilograms',
];

/** The form in which units are compared. */
export function normalizeUnitName(name: unknown): string {
  const unit = normalizeKeyText(name);
  return KILOGRAM_UNIT_SYNONYMS.includes(unit) ? 'kg' : unit;
}

/** The preferred spelling, when both name the same unit. */
export function preferredUnitLabel(label: unknown, preferred: unknown): string {
  const wanted = cleanText(preferred);
  return wanted !== '' && normalizeUnitName(wanted) === normalizeUnitName(label) ? wanted : cleanText(label);
}
