/** Every route that has a window of its own, as one table. The files of `forms/` hold its rows. */
import { defineWindow, type WindowForm } from './form.ts';

export const windowForms = {
  provider: defineWindow({ title: 'المزود', size: [620, 520], minimum: [560, 460], list: 'related' }),
  'open-database': defineWindow({
    title: 'فتح ملف',
    size: [520, 390],
    minimum: [500, 370],
    list: 'related',
    preparedAgain: true,
  }),
  'account-picker': defineWindow({
    title: 'اختيار حساب',
    size: [680, 430],
    minimum: [600, 360],
    list: 'workspace',
  }),
  'quit-confirm': defineWindow({
    title: 'إنهاء البرنامج',
    size: [304, 166],
    minimum: [304, 166],
    backdrop: '#ffffff',
    resizable: false,
    list: 'related',
  }),
} satisfies Record<string, WindowForm>;

export type WindowRoute = keyof typeof windowForms;
