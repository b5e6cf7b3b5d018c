/** Production models, production orders and manufacturing operations. */
import type { DocumentListOptions } from '../../contract/document-lists.ts';
import type { manufacturingRequests } from '../../contract/manufacturing.ts';
import type { ManufacturingVarianceFilters } from '../../contract/variance-records.ts';
import { withActiveCompanyClient } from '../../data/clients.ts';
import { notifyManufacturingBomsChanged } from '../../data/notices.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { readManufacturingMovements } from '../../documents/manufacturing/movements.ts';
import { readManufacturingOperationsFromDatabase } from '../../documents/manufacturing/operations.ts';
import { listManufacturingBoms } from '../../documents/manufacturing/production-models.ts';
import { listManufacturingOrders } from '../../documents/manufacturing/production-orders.ts';
import { getManufacturingVarianceReport } from '../../documents/manufacturing/variance-report.ts';
import { wholeNumber } from '../../shared/numbers.ts';
import { answer, deleteDocument, report, saveDocument, type Handlers } from './handlers.ts';

const saveModel = saveDocument('manufacturing-bom', 'تعذر حفظ نموذج التصنيع');
const deleteModel = deleteDocument('manufacturing-bom', 'تعذر حذف نموذج التصنيع');

const unreadOperations = 'تعذر قراءة عمليات التصنيع';

const readOperations = answer(
  (list: DocumentListOptions | void) =>
    readManufacturingOperationsFromDatabase(requireActiveDatabaseName(), list ?? undefined),
  unreadOperations,
  { count: 0, operations: [] },
);

const readMovements = report(
  async (period: { fromDate: string; toDate: string }) => {
    const movements = await readManufacturingMovements(requireActiveDatabaseName(), period);
    return { count: movements.length, operations: [], movements };
  },
  unreadOperations,
  { count: 0, operations: [] },
);

export const manufacturingHandlers: Handlers<typeof manufacturingRequests> = {
  listManufacturingBoms: answer(
    async () => ({ boms: await withActiveCompanyClient(listManufacturingBoms), loading: false as const }),
    'تعذر قراءة نماذج التصنيع',
    { boms: [] },
  ),
  saveManufacturingBom: async (form) => {
    const reply = await saveModel(form);
    if (reply.ok) {
      const action = wholeNumber(form.id) > 0 ? 'update' : 'create';
      notifyManufacturingBomsChanged({ action, bomId: reply.bom.id });
    }
    return reply;
  },
  deleteManufacturingBom: async (model) => {
    const reply = await deleteModel(model);
    const bomId = typeof model === 'object' ? model.id : model;
    if (reply.ok) notifyManufacturingBomsChanged({ action: 'delete', bomId });
    return reply;
  },

  saveManufacturingOperation: saveDocument('manufacturing-operation', 'تعذر حفظ عملية التصنيع'),
  deleteManufacturingOperation: deleteDocument('manufacturing-operation', 'تعذر حذف عملية التصنيع'),
  getManufacturingOperations: (options) =>
    options?.movements ? readMovements(options.movements) : readOperations(options),

  listManufacturingOrders: answer(
    async () => ({ orders: await withActiveCompanyClient(listManufacturingOrders), loading: false as const }),
    'تعذر قراءة خطط الإنتاج',
    { orders: [] },
  ),
  saveManufacturingOrder: saveDocument('manufacturing-order', 'تعذر حفظ خطة الإنتاج'),

  getManufacturingVarianceReport: report(
    async (filters: ManufacturingVarianceFilters | void) => {
      const report = await withActiveCompanyClient((client) =>
        getManufacturingVarianceReport(client, filters ?? {}),
      );
      return { ...report, local: false as const, source: 'sqlserver' as const };
    },
    'تعذر قراءة انحرافات التصنيع',
    { rows: [] },
  ),
};
