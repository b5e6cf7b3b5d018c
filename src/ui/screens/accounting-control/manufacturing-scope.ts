/** Which operations the follow-up shows. The selector changes it, and both views keep it for as long as the window is open. */

import { useState } from 'react';
import type { ManufacturingVarianceFilters } from '../../../contract/variance-records.ts';
import { useCriterion } from '../../kits/report/criterion.tsx';
import { materialCriterion } from '../../kits/report/records.ts';
import { readReportPeriodParams } from '../../window-params.ts';

/** Empty texts stand for all materials and all warehouses. */
export interface ManufacturingReportSelection extends ManufacturingVarianceFilters {
  fromDate: string;
  toDate: string;
  materialId: string;
  materialNumber: string;
  materialName: string;
  warehouseName: string;
}

const materials = materialCriterion();

export function useManufacturingScope() {
  const material = useCriterion(materials);
  const [editedSelection, setEditedSelection] = useState(() => ({
    ...readReportPeriodParams(),
    warehouseName: '',
  }));
  const [appliedSelection, setAppliedSelection] = useState<ManufacturingReportSelection>(() => ({
    ...editedSelection,
    ...{ materialId: '', materialNumber: '', materialName: '' },
  }));

  /** Answers whether the material that is meant is known. */
  const apply = async (): Promise<boolean> => {
    const chosen = await material.resolve();
    if (!chosen) return false;
    setAppliedSelection({
      ...editedSelection,
      materialId: String(chosen.item?.id ?? ''),
      materialNumber: chosen.item?.materialNumber ?? '',
      materialName: chosen.item?.materialName ?? '',
    });
    return true;
  };
  return {
    material,
    editedSelection,
    edit: (change: Partial<typeof editedSelection>) =>
      setEditedSelection((known) => ({ ...known, ...change })),
    appliedSelection,
    apply,
  };
}

export type ManufacturingScope = ReturnType<typeof useManufacturingScope>;
