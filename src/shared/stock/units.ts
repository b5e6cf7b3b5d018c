/** Unit names, which people write in many ways, and how much of a material one of each is. */

import { foldText, normalizeKeyText } from '../lookup.ts';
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

export const unitNames = (material: object): string[] =>
  ['unit', 'unit2', 'unit3'].map((place) => cleanText(readField(material, `${place}_name`))).filter(Boolean);

/** One that stands on the card twice counts by either factor. */
export const findRepeatedUnit = (names: readonly string[]): string | undefined =>
  names.find((name, place) =>
    names.slice(0, place).some((other) => normalizeUnitName(other) === normalizeUnitName(name)),
  );

export const describeRepeatedUnit = (name: string): string =>
  `الوحدة "${name}" مكررة في بطاقة المادة: اكتب كل وحدة مرة واحدة`;

/** The unit that a line means: as it is written where costs know it so, else as the card writes it. */
export function findUnit(material: object, typed: unknown): string | undefined {
  const text = cleanText(typed);
  const names = unitNames(material);
  if (names.length === 0) return text === '' ? text : undefined;
  if (names.some((name) => normalizeUnitName(name) === normalizeUnitName(text))) return text;
  return names.find((name) => foldText(name) === foldText(text));
}

/** The only unit whose name begins so; else what was typed. */
export function completeUnit(material: object | undefined, typed: string): string {
  const text = foldText(typed);
  if (!material || text === '' || findUnit(material, typed) !== undefined) return typed;
  const begun = unitNames(material).filter((name) => foldText(name).startsWith(text));
  return begun.length === 1 ? begun[0]! : typed;
}

/** By card and by what lines call their unit: reports ask for 20,000 cards, some sums of each. */
const knownFactors = new WeakMap<object, Map<unknown, number>>();

function factorOf(unit: unknown, material: object): number {
  let factors = knownFactors.get(material);
  if (!factors) knownFactors.set(material, (factors = new Map()));
  let factor = factors.get(unit);
  if (factor === undefined) {
    factor = readUnitFactors(material).get(normalizeKeyText(findUnit(material, unit) ?? unit)) ?? 1;
    factors.set(unit, factor);
  }
  return factor;
}

/** As costing counts it: a unit that the material doesn't know is its base unit. */
export const toBaseUnits = (quantity: number, unit: unknown, material: object | undefined): number =>
  material ? quantity * factorOf(unit, material) : quantity;

/** The new name of each unit that has the same place and the same factor as before, and whose old name is gone. */
export function findRenamedUnits(before: object, after: object): Map<string, string> {
  const read = (material: object) =>
    ['unit', 'unit2', 'unit3'].map((place) => ({
      name: cleanText(readField(material, `${place}_name`)),
      factor: place === 'unit' ? 1 : cleanNumber(readField(material, `${place}_factor`)),
    }));
  const now = read(after);
  const names = unitNames(after).map(normalizeUnitName);
  const renamed = new Map<string, string>();
  read(before).forEach(({ name, factor }, place) => {
    const next = now[place]!;
    // Lines of a material without units have none. Its first one is theirs.
    const isCounted = name !== '' || (place === 0 && unitNames(before).length === 0);
    if (!isCounted || !next.name || next.factor !== factor) return;
    if (!names.includes(normalizeUnitName(name))) renamed.set(normalizeUnitName(name), next.name);
  });
  return renamed;
}
