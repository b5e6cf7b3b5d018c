/** Every route that has a window of its own, as one table. The files of `forms/` hold its rows. */
import { defineWindow, type WindowForm } from './form.ts';

export const windowForms = {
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
