/** Orders that wait for the accountant's review, typed in here or sent by the phone app. */
import { identity, longText, now, table, text, timestamp } from './engine/form.ts';

const review = {
  currency_code: text(30).required(),
  status: text(20).default('pending'),
  order_payload: longText().required(),
  created_at: timestamp().default(now),
  updated_at: timestamp().default(now),
  reviewed_at: timestamp(),
};

const indexesOf = (inbox: string) =>
  ({
    [`ix_${inbox}_status`]: ['status', 'updated_at'],
    [`ux_${inbox}_external`]: {
      columns: ['source_name', 'external_order_id'],
      unique: true,
      where: 'external_order_id IS NOT NULL',
    },
  }) as const;

export const salesOrderInbox = table(
  'sales_order_inbox',
  {
    id: identity(),
    external_order_id: text(160),
    source_name: text(160).default('local'),
    customer_name: text(200).required(),
    ...review,
  },
  { indexes: indexesOf('sales_order_inbox') },
);

export const purchaseOrderInbox = table(
  'purchase_order_inbox',
  {
    id: identity(),
    source_name: text(160).default('local'),
    supplier_name: text(200).required(),
    ...review,
    external_order_id: text(160),
  },
  { indexes: indexesOf('purchase_order_inbox') },
);
