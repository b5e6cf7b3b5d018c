/** Unit names, which people write in many ways, and how much of a material one of each is. */

import { normalizeKeyText } from '../lookup.ts';
import { cleanNumber } from '../numbers.ts';
import { cleanText, readField } from '../values.ts';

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

/** Base units for one of each unit, by its key text. The material is a card, or its row in the table. */
export function readUnitFactors(material: object): Map<string, number> {
  const unit = (place: string, factor: number) =>
    [normalizeKeyText(readField(material, `${place}_name`)), factor] as const;
  const typedFactor = (place: string) => {
    const factor = cleanNumber(readField(material, `${place}_factor`));
    return factor > 0 ? factor : 1;
  };
  const units = [
    unit('unit', 1),
    unit('unit2', typedFactor('unit2')),
    unit('unit3', typedFactor('unit3')),
  ].filter(([name]) => name !== '');
  const factors = new Map(units);
  // Lines keep the unit's name of their day: a kilogram is one under each of its names.
  const known = KILOGRAM_UNIT_SYNONYMS.find((name) => factors.has(name));
  const kilogram = known && factors.get(known);
  if (kilogram) {
    for (const name of KILOGRAM_UNIT_SYNONYMS) if (!factors.has(name)) factors.set(name, kilogram);
  }
  return factors;
}

/** As costing counts it: a unit that the material doesn't know is its base unit. */
export const toBaseUnits = (quantity: number, unit: unknown, material: object | undefined): number =>
  quantity * ((material && readUnitFactors(material).get(normalizeKeyText(unit))) ?? 1);
