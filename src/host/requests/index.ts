/** Every request of the windows and its one handler. */
import type { DesktopWindow } from '../../../platform/desktop/types.ts';
import { bridgeMembers, requests, type BridgeRequests, type RequestName } from '../../contract/bridge.ts';
import { isOfClosedCompany } from '../windows/company-guard.ts';
import { windowHandlers } from './application.ts';
import { backupHandlers } from './backups.ts';
import { balanceRolloverHandlers } from './balance-rollover.ts';
import { companyHandlers } from './company.ts';
import { documentPatternHandlers } from './document-patterns.ts';
import { engineReportHandlers } from './engine-reports.ts';
import { answerAs } from './faults.ts';
import { fileMaintenanceHandlers } from './file-maintenance.ts';
import type { Handlers } from './handlers.ts';
import { invoiceHandlers } from './invoices.ts';
import { journalHandlers } from './journal.ts';
import { ledgerHandlers } from './ledger.ts';
import { manufacturingHandlers } from './manufacturing.ts';
import { masterDataHandlers } from './master-data.ts';
import { offlineHandlers } from './offline.ts';
import { orderInboxHandlers } from './order-inbox.ts';
import { popupHandlers } from './popups.ts';
import { stockDocumentHandlers } from './stock-documents.ts';
import { stockReportHandlers } from './stock-reports.ts';
import { openingHandlers } from './window-openings.ts';

const handlers: Handlers<BridgeRequests> = {
  ...windowHandlers,
  ...popupHandlers,
  ...companyHandlers,
  ...backupHandlers,
  ...balanceRolloverHandlers,
  ...invoiceHandlers,
  ...journalHandlers,
  ...engineReportHandlers,
  ...fileMaintenanceHandlers,
  ...ledgerHandlers,
  ...manufacturingHandlers,
  ...masterDataHandlers,
  ...documentPatternHandlers,
  ...offlineHandlers,
  ...orderInboxHandlers,
  ...stockDocumentHandlers,
  ...stockReportHandlers,
  ...openingHandlers,
};

/** What pages see. A request that nobody can answer yet is missing there, and pages go on without it. */
export const bridge = {
  ...bridgeMembers,
  requests: bridgeMembers.requests.filter(([name]) => Object.hasOwn(handlers, name)),
};

const ofWindowsThemselves = { ...windowHandlers, ...popupHandlers };

/** An error that a handler throws reaches the page as the failure of its request. */
export function answerRequest(from: DesktopWindow | null, name: string, argument: unknown): unknown {
  if (!Object.hasOwn(handlers, name)) throw new Error(`Unknown request: ${name}`);
  if (isOfClosedCompany(from) && !Object.hasOwn(ofWindowsThemselves, name)) {
    throw new Error('فُتحت هذه النافذة في ملف شركة آخر. أغلقها وافتحها من جديد.');
  }
  const handler = handlers[name as keyof typeof handlers] as (...given: unknown[]) => unknown;
  return answerAs(name, () =>
    requests[name as RequestName].args === 0 ? handler(from) : handler(argument, from),
  );
}
