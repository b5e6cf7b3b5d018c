/** Accounts, cost centres, materials, warehouses and currencies: cards, pickers and directories. */
import type { LookupPickerType } from '../../../contract/events.ts';
import type { WindowRoute } from '../../../contract/screens.ts';
import { cleanText } from '../../../shared/values.ts';
import { getOpenWindow } from '../children.ts';
import { defineWindow, type Size, type WindowForm } from '../form.ts';
import { sendOpenRequest, sendWindowMessage } from '../messages.ts';
import { readFields, searches, sendRecordRequest, type LookupOption } from './parts.ts';

export const cardForms = {
  'account-card': defineWindow({
    request: (argument) =>
      readFields(
        argument,
        'action',
        'accountId or id',
        'accountNumber',
        'accountName',
        'parentAccountName',
        'finalAccountName',
        'currencyName',
        'notes',
        'partyType',
      ),
    title: 'بطاقة حساب',
    size: [760, 450],
    minimum: [680, 420],
    cascades: true,
    // A card of its own for each account and each new one; whoever just wants the window shares one.
    instance: ({ action, accountId, accountNumber, accountName, parentAccountName }) =>
      accountId || accountNumber || accountName || parentAccountName || action === 'new' ? null : '',
    query: ({ notes: _, ...request }) => request,
    again: (window, request) =>
      request.finalAccountName && sendOpenRequest(window, 'onAccountCardPrefillRequested', request),
  }),
  'party-card': defineWindow({
    request: (argument) =>
      readFields(
        argument,
        'accountId or id',
        'accountNumber',
        'accountName',
        'partyType',
        'currencyName',
        'notes',
      ),
    title: 'بطاقة زبون/مورد',
    size: [760, 500],
    minimum: [680, 440],
    cascades: true,
    again: 'reload',
  }),
  'warehouse-card': {
    title: 'بطاقة مستودع',
    size: [760, 360],
    minimum: [680, 330],
    cascades: true,
  },
  'material-card': defineWindow({
    request: (argument) =>
      readFields(argument, 'materialId or id', 'materialNumber', 'materialName', 'groupName'),
    title: 'بطاقة مادة',
    size: [580, 430],
    minimum: [540, 390],
    cascades: true,
    instance: ({ materialId, materialNumber, materialName }) =>
      materialId || materialNumber || materialName ? null : '',
    again: (window, request) => sendRecordRequest(window, 'onMaterialCardPrefillRequested', request),
  }),
  'material-group': defineWindow({
    request: (argument) =>
      readFields(argument, 'action', 'groupId', 'groupNumber', 'groupName', 'parentGroupName'),
    title: 'بطاقة مجموعة',
    size: [700, 500],
    minimum: [640, 430],
    cascades: true,
    again: (window, request) => sendRecordRequest(window, 'onMaterialGroupCardRequested', request),
  }),
} satisfies Partial<Record<WindowRoute, WindowForm>>;

/** Title, size, smallest size, and what else the search needs. */
export const pickerForms = {
  'account-picker': picker(
    'account-picker',
    'اختيار حساب',
    [680, 430],
    [600, 360],
    'partyType',
    'newPartyType',
  ),
  'cost-center-picker': picker('cost-center-picker', 'اختيار مركز الكلفة', [680, 430], [600, 360]),
  'currency-picker': {
    ...picker('currency-picker', 'اختيار عملة', [360, 280], [330, 240], 'rowKey'),
    maximum: [420, 360],
  },
  'material-picker': picker(
    'material-picker',
    'اختيار مادة',
    [720, 430],
    [480, 360],
    'warehouseName',
    'except',
  ),
  'material-group-picker': picker('material-group-picker', 'اختيار مجموعة', [470, 380], [430, 330]),
  'warehouse-picker': picker('warehouse-picker', 'اختيار مستودع', [600, 320], [540, 300]),
} satisfies Partial<Record<WindowRoute, WindowForm>>;

function picker(
  pickerType: LookupPickerType,
  title: string,
  size: Size,
  minimum: Size,
  ...options: LookupOption[]
): WindowForm {
  return defineWindow({
    ...searches(pickerType, ...options),
    title,
    size,
    minimum,
    takenOver: (before) =>
      sendWindowMessage(before, 'onLookupPickerCanceled', { pickerType, isTakenOver: true }),
    // After a choice nobody waits any more.
    left: (opener) => sendWindowMessage(opener, 'onLookupPickerCanceled', { pickerType }),
  });
}

const accountDirectory = searches('account-directory', 'partyType', 'title');

export const directoryForms = {
  'account-directory': defineWindow({
    ...accountDirectory,
    request(argument) {
      const request = accountDirectory.request(argument);
      const usualTitle = request.partyType === 'party-card' ? 'دليل الزبائن' : 'دليل الحسابات';
      return { ...request, title: request.title || usualTitle };
    },
    title: ({ title }) => title,
    size: [900, 560],
    minimum: [780, 480],
  }),
  'cost-center-directory': { title: 'دليل مراكز الكلفة', size: [960, 650], minimum: [820, 560] },
  'cost-center-report': defineWindow({
    request: ({ reportType, title }) => ({
      reportType: cleanText(reportType) || 'ledger',
      title: cleanText(title) || 'تقارير مراكز الكلفة',
    }),
    title: ({ title }) => title,
    size: [1120, 720],
    minimum: [900, 600],
    again: 'replace',
  }),
  'material-directory': defineWindow({
    ...searches('material-directory'),
    title: 'دليل المواد',
    size: [900, 560],
    minimum: [780, 480],
  }),
  'warehouse-directory': defineWindow({
    ...searches('warehouse-directory'),
    title: 'دليل المستودعات',
    size: [820, 520],
    minimum: [720, 440],
  }),
  'warehouse-stock': defineWindow({
    request: (argument) => readFields(argument, 'warehouseId or id', 'warehouseNumber', 'warehouseName'),
    title: ({ warehouseName }) => `مخزون ${warehouseName || 'المستودع'}`,
    size: [880, 560],
    minimum: [760, 460],
    maximized: true,
    again: 'reload',
  }),
} satisfies Partial<Record<WindowRoute, WindowForm>>;

export const currencyForms = {
  'currency-rates': {
    title: 'أسعار صرف العملات',
    size: [700, 360],
    minimum: [640, 320],
    cascades: true,
    closed: () => getOpenWindow('currency-editor')?.close(),
  },
  'currency-bulletin': {
    title: 'نشرة أسعار العملات',
    size: [660, 370],
    minimum: [620, 350],
    cascades: true,
  },
  'currency-editor': {
    title: 'إضافة عملة',
    size: [520, 470],
    minimum: [500, 440],
    cascades: true,
    owner: () => getOpenWindow('currency-rates'),
  },
} satisfies Partial<Record<WindowRoute, WindowForm>>;
