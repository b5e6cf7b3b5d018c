/** Every route that has a window of its own, as one table. The files of `forms/` hold its rows. */
import type { WindowRoute } from '../../contract/screens.ts';
import type { WindowForm } from './form.ts';
import { accountingReportForms } from './forms/accounting-reports.ts';
import { companyForms } from './forms/company.ts';
import { documentForms } from './forms/documents.ts';
import { cardForms, currencyForms, directoryForms, pickerForms } from './forms/master-data.ts';
import { stockReportForms } from './forms/stock-reports.ts';
import { toolForms } from './forms/tools.ts';

/** The two popups are made by files of their own. */
export type TableRoute = Exclude<WindowRoute, 'menu-overlay' | 'date-picker'>;

export const windowForms = {
  ...companyForms,
  ...documentForms,
  ...cardForms,
  ...pickerForms,
  ...directoryForms,
  ...currencyForms,
  ...accountingReportForms,
  ...stockReportForms,
  ...toolForms,
} satisfies Record<TableRoute, WindowForm>;
