/** Accounts, cost centres, materials, warehouses and currencies: cards, pickers and directories. */
import { cleanText } from '../../../shared/values.ts';
import { getOpenWindow } from '../children.ts';
import { defineWindow, type WindowForm } from '../form.ts';
import { sendOpenRequest } from '../messages.ts';
import { picks, searches, readFields, sendRecordRequest } from './parts.ts';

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
      ),
    title: 'بطاقة حساب',
    size: [760, 450],
    minimum: [680, 420],
    list: 'workspace',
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
    list: 'workspace',
    cascades: true,
    again: 'reload',
  }),
  'warehouse-card': {
    title: 'بطاقة مستودع',
    size: [760, 360],
    minimum: [680, 330],
    list: 'workspace',
    cascades: true,
  },
  'material-card': defineWindow({
    request: (argument) =>
      readFields(argument, 'materialId or id', 'materialNumber', 'materialName', 'groupName'),
    title: 'بطاقة مادة',
    size: [580, 430],
    minimum: [540, 390],
    list: 'workspace',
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
    list: 'workspace',
    cascades: true,
    again: (window, request) => sendRecordRequest(window, 'onMaterialGroupCardRequested', request),
  }),
} satisfies Record<string, WindowForm>;

export const pickerForms = {
  'account-picker': defineWindow({
    ...picks('account-picker', 'partyType'),
    title: 'اختيار حساب',
    size: [680, 430],
    minimum: [600, 360],
    list: 'workspace',
  }),
  'cost-center-picker': defineWindow({
    ...picks('cost-center-picker'),
    title: 'اختيار مركز الكلفة',
    size: [680, 430],
    minimum: [600, 360],
    list: 'workspace',
  }),
  'currency-picker': defineWindow({
    ...picks('currency-picker', 'rowKey'),
    title: 'اختيار عملة',
    size: [360, 280],
    minimum: [330, 240],
    maximum: [420, 360],
    list: 'workspace',
  }),
  'material-picker': defineWindow({
    ...picks('material-picker', 'warehouseName'),
    title: 'اختيار مادة',
    size: [540, 420],
    minimum: [480, 360],
    list: 'workspace',
  }),
  'material-group-picker': defineWindow({
    ...picks('material-group-picker'),
    title: 'اختيار مجموعة',
    size: [470, 380],
    minimum: [430, 330],
    list: 'workspace',
  }),
  'warehouse-picker': defineWindow({
    ...picks('warehouse-picker'),
    title: 'اختيار مستودع',
    size: [600, 320],
    minimum: [540, 300],
    list: 'workspace',
  }),
} satisfies Record<string, WindowForm>;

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
    list: 'workspace',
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
    list: 'workspace',
  }),
  'warehouse-directory': defineWindow({
    ...searches('warehouse-directory'),
    title: 'دليل المستودعات',
    size: [820, 520],
    minimum: [720, 440],
    list: 'workspace',
  }),
  'warehouse-stock': defineWindow({
    request: (argument) => readFields(argument, 'warehouseId or id', 'warehouseNumber', 'warehouseName'),
    title: ({ warehouseName }) => `مخزون ${warehouseName || 'المستودع'}`,
    size: [880, 560],
    minimum: [760, 460],
    maximized: true,
    list: 'workspace',
    again: 'reload',
  }),
} satisfies Record<string, WindowForm>;

export const currencyForms = {
  'currency-rates': {
    title: 'أسعار صرف العملات',
    size: [700, 360],
    minimum: [640, 320],
    list: 'workspace',
    cascades: true,
    closed: () => getOpenWindow('currency-editor')?.close(),
  },
  'currency-bulletin': {
    title: 'نشرة أسعار العملات',
    size: [660, 370],
    minimum: [620, 350],
    list: 'workspace',
    cascades: true,
  },
  'currency-editor': {
    title: 'إضافة عملة',
    size: [520, 470],
    minimum: [500, 440],
    list: 'workspace',
    cascades: true,
    owner: () => getOpenWindow('currency-rates'),
  },
} satisfies Record<string, WindowForm>;
