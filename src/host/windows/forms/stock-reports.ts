/** Reports on materials and manufacturing: selectors, and the reports that they open. */
import type { WindowRoute } from '../../../contract/screens.ts';
import { session } from '../../../data/session.ts';
import { normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import { MATERIAL_REPORTS, materialReportType } from '../../../shared/stock/material-reports.ts';
import { materialLabel } from '../../../shared/stock/materials.ts';
import { cleanText } from '../../../shared/values.ts';
import { ensureDatePickerWindow } from '../date-picker.ts';
import { defineWindow, type WindowForm } from '../form.ts';
import { flag, readFields } from './parts.ts';

const isInventory = ({ reportType }: { reportType: string }) => reportType === 'report-materials-inventory';
/** Few rows: it stands as a low window beside the others. */
const isMaterialProfit = ({ reportType }: { reportType: string }) => reportType === 'report-material-profit';

export const stockReportForms = {
  'material-statement-selector': defineWindow({
    request: materialStatement,
    title: 'كشف مادة',
    size: [820, 440],
    minimum: [700, 380],
    again: 'reload',
  }),
  'material-statement': defineWindow({
    request: materialStatement,
    title: (request) => ['كشف مادة', materialLabel(request)].filter(Boolean).join(' - '),
    size: [1180, 760],
    minimum: [960, 620],
    maximized: true,
    instance: () => null,
  }),
  'material-report-selector': defineWindow({
    request: ({ reportType }) => ({ reportType: materialReportType(cleanText(reportType)) }),
    title: ({ reportType }) => MATERIAL_REPORTS[reportType].title,
    size: (request) => (isInventory(request) ? [760, 330] : [720, 270]),
    minimum: (request) => (isInventory(request) ? [700, 310] : [620, 240]),
    instance: ({ reportType }) => reportType,
    again: 'reload',
    // Its date fields open the popup, which shall be there by then.
    shown: (window, request) => void (isInventory(request) && ensureDatePickerWindow(window)),
  }),
  'material-report': defineWindow({
    request: (argument) => ({
      reportType: materialReportType(cleanText(argument.reportType)),
      ...readFields(argument, 'fromDate', 'toDate'),
      ...readFields(
        argument,
        'customerId or accountId',
        'customerNumber or accountNumber',
        'customerName or accountName',
      ),
      ...readFields(
        argument,
        'materialId',
        'materialNumber',
        'materialName',
        'groupId',
        'groupNumber',
        'groupName',
      ),
    }),
    title: ({ reportType }) => MATERIAL_REPORTS[reportType].title,
    size: (request) => (isMaterialProfit(request) ? [1180, 430] : [1180, 760]),
    minimum: (request) => (isMaterialProfit(request) ? [900, 330] : [960, 620]),
    maximized: (request) => !isMaterialProfit(request),
    instance: ({ reportType }) => reportType,
    again: 'reload',
    resizedAgain: true,
  }),

  'manufacturing-movements-selector': defineWindow({
    request: (argument) => readFields(argument, 'fromDate', 'toDate'),
    title: 'حركات التصنيع',
    size: [540, 250],
    minimum: [500, 230],
    cascades: true,
    again: 'reload',
  }),
  'manufacturing-movements': defineWindow({
    request: (argument) => readFields(argument, 'fromDate', 'toDate'),
    title: 'حركات التصنيع',
    size: [1120, 680],
    minimum: [920, 560],
    maximized: true,
    backdrop: '#f4f7fa',
    cascades: true,
    again: 'reload',
  }),
} satisfies Partial<Record<WindowRoute, WindowForm>>;

function materialStatement(argument: Record<string, unknown>) {
  return {
    ...readFields(
      argument,
      'materialId or id',
      'materialNumber',
      'materialName',
      'unitName',
      'warehouseName',
    ),
    ...readFields(argument, 'accountId', 'accountNumber', 'accountName', 'fromDate', 'toDate', 'reportTitle'),
    showWarehouse: flag(argument.showWarehouse),
    showUnit: flag(argument.showUnit),
    currencyName: normalizeCurrencyCode(
      argument.currencyName,
      cleanText(session.activeDatabase?.currencyName) || 'USD',
    ),
  };
}
