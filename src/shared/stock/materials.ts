/** Materials as lines and pickers name them. */

import { cleanText } from '../values.ts';

export interface MaterialLike {
  materialId?: unknown;
  id?: unknown;
  materialNumber?: unknown;
  materialName?: unknown;
  groupName?: unknown;
  unitName?: unknown;
  unit2Name?: unknown;
  unit3Name?: unknown;
  /** "1", "2" or "3". */
  defaultUnit?: unknown;
}

export const toMaterialIdentity = (material: MaterialLike | null | undefined) => ({
  materialId: cleanText(material?.materialId || material?.id || ''),
  materialNumber: cleanText(material?.materialNumber),
  materialName: cleanText(material?.materialName),
  groupName: cleanText(material?.groupName),
  unitName: cleanText(material?.unitName),
  unit2Name: cleanText(material?.unit2Name),
  unit3Name: cleanText(material?.unit3Name),
});

export const materialKeyOf = (material: MaterialLike): string =>
  cleanText(material.id) || cleanText(material.materialNumber) || cleanText(material.materialName);

/** "M-1042 - زيت زيتون" */
export function materialLabel(material: MaterialLike | null | undefined): string {
  const { materialNumber, materialName } = toMaterialIdentity(material);
  return [materialNumber, materialName].filter((part) => part !== '').join(' - ');
}

export function defaultUnitName(material: MaterialLike): string {
  const { unitName, unit2Name, unit3Name } = toMaterialIdentity(material);
  const choice = cleanText(material.defaultUnit);
  if (choice === '2') return unit2Name || unitName;
  if (choice === '3') return unit3Name || unitName;
  return unitName || unit2Name || unit3Name;
}
