/** Tools of the open company, and the production models. */
import type { WindowRoute } from '../../../contract/screens.ts';
import { cleanText } from '../../../shared/values.ts';
import { defineWindow, type Size, type WindowForm } from '../form.ts';
import { sendOpenRequest } from '../messages.ts';
import { readFields, sendRecordRequest } from './parts.ts';

export const toolForms = {
  'accounting-control': defineWindow({
    request: ({ view }) => ({ view: cleanText(view) || 'settlements' }),
    title: 'مركز المحاسبة المتقدمة',
    size: ({ view }) => controlLayout(view).size,
    minimum: ({ view }) => controlLayout(view).minimum,
    maximized: ({ view }) => controlLayout(view).maximized ?? false,
    backdrop: '#eef3f5',
    cascades: true,
    again: (window, { view }) => sendOpenRequest(window, 'onAccountingControlView', view),
    resizedAgain: true,
  }),
  'balance-rollover': tool('تدوير الأرصدة', [900, 660], [820, 600], '#f5f7f8'),
  'document-patterns': tool('أنماط الفواتير', [1080, 690], [980, 620], '#f5f7f8'),
  'file-maintenance': tool('صيانة الملفات', [920, 650], [780, 560], '#f4f6f3'),
  'desktop-shortcuts': tool('تخصيص سطح المكتب', [900, 500], [760, 440], '#f4f7f8'),

  'manufacturing-bom-card': defineWindow({
    request: (argument) => readFields(argument, 'action', 'bomId or id'),
    title: 'بطاقة نموذج تصنيع',
    size: [920, 520],
    minimum: [800, 460],
    cascades: true,
    again: (window, request) => sendRecordRequest(window, 'onManufacturingBomCardRequested', request),
  }),
  'manufacturing-bom-directory': {
    title: 'دليل نماذج التصنيع',
    size: [900, 580],
    minimum: [780, 500],
    cascades: true,
  },
} satisfies Partial<Record<WindowRoute, WindowForm>>;

function tool(title: string, size: Size, minimum: Size, backdrop: string): WindowForm {
  return { title, size, minimum, backdrop, cascades: true };
}

interface ControlLayout {
  size: Size;
  minimum: Size;
  maximized?: boolean;
}

const manufacturingReport: ControlLayout = { size: [1280, 760], minimum: [1000, 620], maximized: true };

function controlLayout(view: string): ControlLayout {
  switch (view) {
    case 'manufacturing-selector':
      return { size: [720, 390], minimum: [660, 360] };
    case 'manufacturing':
    case 'manufacturing-details':
      return manufacturingReport;
    default:
      return { size: [1120, 720], minimum: [900, 600] };
  }
}
