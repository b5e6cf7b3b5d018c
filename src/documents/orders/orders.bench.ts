/** What the operations centre waits for when 2,000 orders with photos stand in it. */
import { setTimeout as wait } from 'node:timers/promises';
import { openTestCompany } from '../../../tests/company.ts';
import { withActiveCompanyClient } from '../../data/clients.ts';
import { measureAsync } from '../../shared/testing/measure.ts';
import { listOrders } from './list-orders.ts';
import { setReviewedOrderStatus } from './review-orders.ts';

const ORDERS = 2000;
const lines = Array.from({ length: 8 }, (_, index) => ({
  ...{ itemGuid: `item-${index}`, itemName: `مادة رقم ${index}`, unit: 'قطعة' },
  ...{ quantity: index + 1, unitPrice: 12.5, discount: 0, allowance: 0 },
}));
const order = { customerName: 'سامر التاجر', currency: 'USD', requestedDate: '2026-10-10', notes: '', lines };

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ complete: true });
  const photoDataUrl = `data:image/jpeg;base64,${'/9j/'.repeat(25_000)}`;
  await company.query(
    `INSERT INTO sales_order_inbox (source_name, external_order_id, customer_name, currency_code, order_payload)
     SELECT N'auto-0123456789ab', id, N'سامر', N'USD', $2 FROM OPENJSON($1) WITH (id NVARCHAR(20) '$')`,
    [
      JSON.stringify(Array.from({ length: ORDERS }, (_, index) => String(index))),
      JSON.stringify({ ...order, photoDataUrl }),
    ],
  );
  const list = () =>
    withActiveCompanyClient((client) => listOrders(client, 'sales', { withoutPhotos: true }));
  const started = performance.now();
  const read = async () => (await list()).every(({ isBrief }) => !isBrief);
  const isComplete = await read();
  row('2,000 new orders with photos listed', `${(performance.now() - started).toFixed(1)} ms`, '700 ms');
  while (!isComplete && !(await read())) await wait(100);
  row('… and all of them read', `${((performance.now() - started) / 1000).toFixed(1)} s`, '5 s');
  row('… listed again', await measureAsync(list), '300 ms');
  const decideAndList = async () => {
    await setReviewedOrderStatus('sales', { id: 7, status: 'approved' });
    await list();
  };
  row('… after a decision', await measureAsync(decideAndList), '400 ms');
  await company.close();
}
