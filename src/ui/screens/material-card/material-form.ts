/** What the material card shows of a material, and where a request of another window leads. */

import type { MaterialCardPrefill } from '../../../contract/events.ts';
import type { MaterialCard } from '../../../contract/records.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { describeRepeatedUnit, findRepeatedUnit } from '../../../shared/stock/units.ts';
import { cleanText } from '../../../shared/values.ts';
import { readTyped } from '../../controls/typed-texts.ts';
import {
  distinct,
  numeric,
  positionOf,
  required,
  type Check,
  type Place,
} from '../../kits/record-card/records.ts';

/** What a new card takes over from the one before: most materials come in rows of a kind. */
export const blankUnits = {
  groupName: '',
  unitName: '',
  unit2Name: '',
  unit2Factor: '',
  unit3Name: '',
  unit3Factor: '',
  defaultUnit: '1',
};

export const blankMaterial = { materialNumber: '', materialName: '', ...blankUnits };

export type MaterialForm = typeof blankMaterial;
export type Carried = typeof blankUnits;

export const carriedOf = (material: Carried): Carried => ({
  groupName: cleanText(material.groupName),
  unitName: cleanText(material.unitName),
  unit2Name: cleanText(material.unit2Name),
  unit2Factor: cleanText(material.unit2Factor),
  unit3Name: cleanText(material.unit3Name),
  unit3Factor: cleanText(material.unit3Factor),
  defaultUnit: cleanText(material.defaultUnit) || '1',
});

const names = { number: 'materialNumber', name: 'materialName' } as const;
const unitFields = ['unitName', 'unit2Name', 'unit3Name'] as const;

const unitTwice: Check<MaterialCard, MaterialForm> = (form, _others, before) => {
  if (before && unitFields.every((field) => form[field] === before[field])) return undefined;
  const repeated = findRepeatedUnit(unitFields.map((field) => cleanText(form[field])).filter(Boolean));
  const field = unitFields.findLast((one) => cleanText(form[one]) === repeated);
  return field && { field, message: describeRepeatedUnit(form[field].trim()) };
};

/** A carton without a factor would count as one piece. */
const counted =
  (
    name: 'unit2Name' | 'unit3Name',
    factor: 'unit2Factor' | 'unit3Factor',
  ): Check<MaterialCard, MaterialForm> =>
  (form) =>
    cleanText(form[name]) !== '' && !(cleanNumber(form[factor]) > 0)
      ? { field: factor, message: `اكتب كم ${form.unitName.trim() || 'وحدة'} في «${form[name].trim()}»` }
      : undefined;

/** "1 ظرف = 2 علبة": which way a factor counts. */
export function describeFactor(form: MaterialForm, name: string, factor: string): string {
  const [unit, base] = [cleanText(name), cleanText(form.unitName)];
  const digits = readTyped('amount', cleanText(factor)) ?? '';
  return unit && base && cleanNumber(digits) > 0 ? `1 ${unit} = ${digits} ${base}` : '';
}

const numberInUse = () => 'رقم المادة مستخدم بالفعل';
const nameInUse = () => 'اسم المادة مستخدم بالفعل';

export const materialChecks = [
  required<MaterialForm>('materialNumber', 'رقم المادة مطلوب'),
  distinct<MaterialCard, 'materialNumber' | 'materialName'>(names, 'number', numberInUse),
  required<MaterialForm>('materialName', 'اسم المادة مطلوب'),
  required<MaterialForm>('groupName', 'المجموعة مطلوبة'),
  distinct<MaterialCard, 'materialNumber' | 'materialName'>(names, 'name', nameInUse),
  numeric<MaterialForm>('unit2Factor'),
  numeric<MaterialForm>('unit3Factor'),
  unitTwice,
  counted('unit2Name', 'unit2Factor'),
  counted('unit3Name', 'unit3Factor'),
];

/** The material that is asked for, else a new one with what the request says of it. */
export function placeOfRequest(
  { materialId, materialNumber, materialName, groupName }: MaterialCardPrefill,
  materials: readonly MaterialCard[],
  carried: Carried,
): Place<MaterialForm> | undefined {
  const position = positionOf(materials, { id: materialId, materialNumber, materialName });
  if (position !== undefined) return position;
  const isNamed = [materialNumber, materialName].some((text) => cleanText(text) !== '');
  if (!cleanText(materialId) && isNamed) return { ...carried, materialNumber, materialName, groupName };
  return cleanText(groupName) === '' ? undefined : { ...carried, groupName: cleanText(groupName) };
}

/** Every unit that some material has, in the order in which they first appear. */
export const savedUnitNames = (materials: readonly MaterialCard[]): string[] => {
  const names = materials.flatMap(({ unitName, unit2Name, unit3Name }) => [unitName, unit2Name, unit3Name]);
  return [...new Set(names.map(cleanText))].filter((name) => name !== '');
};
