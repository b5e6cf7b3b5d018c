/** What a report on materials is to show: its period, and for some a party, or a group and a material. */

import { useState } from 'react';
import {
  MATERIAL_REPORTS,
  materialReportType,
  type MaterialReportType,
} from '../../../shared/stock/material-reports.ts';
import { bridge } from '../../bridge.ts';
import { CriterionField, useCriterion } from '../../kits/report/criterion.tsx';
import { groupCriterion, materialCriterion, partyCriterion } from '../../kits/report/records.ts';
import { PeriodFields, SelectorWindow } from '../../kits/report/selector-window.tsx';
import type { ScreenProps } from '../../routes.ts';
import { chosenPeriod, readReportPeriodParams } from '../../window-params.ts';

const materials = materialCriterion();

const asksForParty = (type: MaterialReportType) => type === 'report-invoice-profit';
const asksForMaterial = (type: MaterialReportType) =>
  type === 'report-materials-inventory' || type === 'report-material-profit';

export default function MaterialReportSelectorWindow({
  reportType,
  onClose,
}: ScreenProps & { reportType: string }) {
  const type = materialReportType(reportType);
  const { title } = MATERIAL_REPORTS[type];
  const party = useCriterion(partyCriterion);
  const group = useCriterion(groupCriterion);
  const material = useCriterion(materials);
  const [period, setPeriod] = useState(readReportPeriodParams);

  /** A field that isn't shown is empty, which means all. */
  const show = async () => {
    const customer = await party.resolve();
    const ofGroup = customer && (await group.resolve());
    const ofMaterial = ofGroup && (await material.resolve());
    if (!ofMaterial) return false;
    await bridge().openMaterialReportWindow?.({
      ...{ reportType: type, ...chosenPeriod(period) },
      customerId: customer.item?.id ?? '',
      customerNumber: customer.item?.accountNumber ?? '',
      customerName: customer.item?.accountName ?? '',
      materialId: ofMaterial.item?.id ?? '',
      materialNumber: ofMaterial.item?.materialNumber ?? '',
      materialName: ofMaterial.item?.materialName ?? '',
      groupId: ofGroup.item?.id ?? '',
      groupNumber: ofGroup.item?.groupNumber ?? '',
      groupName: ofGroup.item?.groupName ?? '',
    });
    return true;
  };
  return (
    <SelectorWindow
      title={title}
      label={`خيارات ${title}`}
      canShow={period.fromDate !== '' && period.toDate !== ''}
      startsAtButton={!asksForParty(type) && !asksForMaterial(type)}
      period={period}
      onShow={show}
      onClose={onClose}
    >
      {asksForParty(type) && (
        <CriterionField
          criterion={party}
          label="حساب الزبون/المورد"
          placeholder="الكل أو ابحث عن حساب"
          pickLabel="اختيار حساب زبون/مورد"
          entersNext
          autoFocus
        />
      )}
      {asksForMaterial(type) && (
        <>
          <CriterionField
            criterion={group}
            label="المجموعة"
            placeholder="الكل أو ابحث عن مجموعة"
            pickLabel="اختيار مجموعة"
            entersNext
            autoFocus
          />
          <CriterionField
            criterion={material}
            label="المادة"
            placeholder="الكل أو ابحث عن مادة"
            pickLabel="اختيار مادة"
            entersNext
          />
        </>
      )}
      <PeriodFields period={period} onChange={setPeriod} />
    </SelectorWindow>
  );
}
