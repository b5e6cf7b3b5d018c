/** What pickers, the date picker, report previews and the control centre ask. */
import type { DesktopWindow } from '../../../platform/desktop/types.ts';
import type { popupRequests, PreviewPrintRequest } from '../../contract/application.ts';
import type { LookupPickerType } from '../../contract/events.ts';
import { pickers, type Choice } from '../../contract/pickers.ts';
import { classifyFinalAccountName } from '../../shared/accounts/trial-balance.ts';
import { cleanText } from '../../shared/values.ts';
import { exportPreview, periodName, type PreviewFile } from '../preview-export.ts';
import { findChildWindow, getChildWindows } from '../windows/children.ts';
import {
  createDatePickerWindow,
  hideDatePickerWindow,
  markDatePickerReady,
  selectDatePickerDate,
} from '../windows/date-picker.ts';
import { sendWindowMessage } from '../windows/messages.ts';
import { resizeWindow } from '../windows/open.ts';
import { focusChildWindow } from '../windows/showing.ts';
import { answer, type Caller, type Handlers } from './handlers.ts';

export const popupHandlers: Handlers<typeof popupRequests> = {
  selectAccountCard: selects('account-picker'),
  selectCostCenter: selects('cost-center-picker'),
  selectWarehouseCard: selects('warehouse-picker'),
  selectMaterialGroup: selects('material-group-picker'),
  selectMaterialCard: selects('material-picker'),
  selectCurrency: selects('currency-picker'),

  openDatePickerWindow: (request, from) => createDatePickerWindow(from, request),
  hideDatePickerWindow() {
    hideDatePickerWindow();
    return true;
  },
  selectDatePickerDate,
  markDatePickerReady,

  printLedgerPreview: prints('دفتر الأستاذ', (request) => ({
    title: 'حفظ دفتر الأستاذ',
    name: ['دفتر الأستاذ', cleanText(request.accountLabel), periodName(request)],
  })),
  printTrialBalancePreview: prints('ميزان المراجعة', (request) => ({
    title: 'حفظ ميزان المراجعة',
    name: ['ميزان المراجعة', cleanText(request.accountLabel) || 'كل الحسابات', periodName(request)],
  })),
  printFinalAccountPreview: prints('الحساب الختامي', (request) => {
    const type = classifyFinalAccountName(request.accountType);
    return { title: `حفظ ${type}`, name: [type, periodName(request)] };
  }),
  resizeAccountingControlWindow(view, from) {
    if (!from || findChildWindow(from)?.route !== 'accounting-control') return { ok: false };
    resizeWindow(from, { view });
    return { ok: true };
  },
};

/** A picker serves whoever asked last, once: a second click on its way out chooses nothing more. */
function selects<Picker extends LookupPickerType>(pickerType: Picker) {
  return (choice: Choice<Picker>, from: Caller): true => {
    const picker = findChildWindow(from);
    if (picker?.route !== pickerType) return true;
    const { opener } = picker;
    picker.opener = null;
    sendWindowMessage(opener, pickers[pickerType].chosen, choice);
    // What they were opened for is done, unless somebody still types there.
    for (const card of getChildWindows()) if (card.picker === from && !card.unsaved) card.window.close();
    picker.window.close();
    if (opener) focusChildWindow(opener);
    return true;
  };
}

function prints(report: string, describe: (request: PreviewPrintRequest) => PreviewFile) {
  return answer((request: PreviewPrintRequest | void, from: DesktopWindow | null) => {
    if (!from || from.destroyed) throw new Error(`تعذر الوصول إلى نافذة ${report}`);
    return exportPreview(from, describe(request ?? {}));
  }, 'تعذر إنشاء ملف PDF');
}
