/** The production models and orders that an operation can be filled from. */

import { useRef, useState } from 'react';
import type { ManufacturingBom } from '../../../contract/manufacturing-records.ts';
import type { ManufacturingOrder } from '../../../contract/production-records.ts';
import type { MaterialCard } from '../../../contract/records.ts';
import { formatAmountFixed2 } from '../../../shared/formats.ts';
import { ask } from '../../bridge.ts';
import { askUser } from '../../controls/questions.tsx';
import type { OpenDocument } from '../../kits/document/use-document.ts';
import { useFollowedRead } from '../../kits/followed-read.ts';
import { withoutWorkedOutShares } from '../../kits/stock-lines/product-lines.ts';
import { isMaterialBegun } from '../../kits/stock-lines/stock-line.ts';
import { windowIsShown } from '../../page-start.ts';
import { materialGrids, type OperationState } from './operation-form.ts';
import { applyManufacturingBom, applyProductionOrder } from './operation-plan.ts';

export interface Plans {
  models: readonly ManufacturingBom[];
  orders: readonly ManufacturingOrder[];
  /** An empty id leaves the lines as they are. */
  chooseModel: (id: string) => void;
  chooseOrder: (id: string) => void;
}

/** A model only notes its wages: what they really were is typed in the operation. */
const describeCosts = (model: ManufacturingBom | undefined): string =>
  model?.extraCosts.length
    ? `تكاليف يذكرها النموذج ولا تُنقل إلى العملية: ${model.extraCosts
        .map(({ account, description, amount }) => `${description || account} ${formatAmountFixed2(amount)}`)
        .join('، ')}`
    : '';

export function usePlans(
  { set, setStatus, latest, forShown }: OpenDocument<OperationState>,
  materials: readonly MaterialCard[],
): Plans {
  const [models, setModels] = useState<readonly ManufacturingBom[]>([]);
  const [orders, setOrders] = useState<readonly ManufacturingOrder[]>([]);
  const known = useRef({ models, orders });
  /** What others have deleted can't be saved; the lines that it has filled in stay. */
  const dropDeleted = (
    field: 'bomId' | 'productionOrderId',
    before: readonly { id: number }[],
    now: readonly { id: number }[],
  ) => {
    const isChosen = ({ id }: { id: number }) => String(id) === latest().form[field];
    if (!before.some(isChosen) || now.some(isChosen)) return;
    const plan = field === 'bomId' ? 'نموذج التصنيع' : 'أمر الإنتاج';
    set({ [field]: '' });
    setStatus({ state: 'error', message: `حذف مستخدم آخر ${plan} الذي اخترته. بقيت مواده في العملية.` });
  };
  // What an order has left changes with each operation.
  useFollowedRead(['manufacturing-bom', 'manufacturing-order', 'manufacturing-operation'], async () => {
    await windowIsShown;
    const [boms, listed] = await Promise.all([ask('listManufacturingBoms'), ask('listManufacturingOrders')]);
    const before = known.current;
    const now = {
      models: boms.ok ? boms.boms : before.models,
      orders: listed.ok ? listed.orders : before.orders,
    };
    known.current = now;
    setModels(now.models);
    setOrders(now.orders);
    dropDeleted('bomId', before.models, now.models);
    dropDeleted('productionOrderId', before.orders, now.orders);
  });

  /** What the last plan has filled in may be replaced unasked, typed lines may not. */
  const planned = useRef<Partial<OperationState>>({});
  const mayReplace = async (plan: Partial<OperationState>) => {
    const { form } = latest();
    const isTyped = materialGrids.some(
      (grid) => plan[grid] && form[grid] !== planned.current[grid] && form[grid].some(isMaterialBegun),
    );
    if (!isTyped) return true;
    return forShown(
      askUser({
        title: 'تنبيه',
        sign: 'warning',
        text: 'ستحل مواد نموذج التصنيع محل المواد المكتوبة في العملية.',
        confirm: 'استبدال المواد',
      }),
    );
  };
  const take = async (filled: Partial<OperationState>, model: ManufacturingBom | undefined) => {
    const { produced } = filled;
    const plan = { ...filled, ...(produced && { produced: withoutWorkedOutShares(produced, materials) }) };
    if (!(await mayReplace(plan))) return;
    planned.current = plan;
    set(plan);
    setStatus({ message: describeCosts(model) });
  };

  const findModel = (id: number | string) => models.find((model) => String(model.id) === String(id));
  const findOrder = (id: string) => orders.find((order) => String(order.id) === id);
  return {
    models,
    orders,
    chooseModel: (id) => {
      const model = findModel(id);
      if (model) void take(applyManufacturingBom(model, findOrder(latest().form.productionOrderId)), model);
      else set({ bomId: '' });
    },
    chooseOrder: (id) => {
      const order = findOrder(id);
      const model = order && findModel(order.bomId);
      if (order) void take(applyProductionOrder(order, model), model);
      else set({ productionOrderId: '' });
    },
  };
}
