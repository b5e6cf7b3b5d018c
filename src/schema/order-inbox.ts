/** Orders that wait for the accountant's review, typed in here or sent by the phone app. */
import { identity, longText, now, table, text, timestamp, type Column } from './engine/form.ts';

const pending = { status: text(20).default('pending'), order_payload: longText().required() };
const times = {
  created_at: timestamp().default(now),
  updated_at: timestamp().default(now),
  reviewed_at: timestamp(),
} satisfies Record<string, Column>;

export const salesOrderInbox = table(
  'sales_order_inbox',
  {
    id: identity(),
    external_order_id: text(160),
    source_name: text(160).default('local'),
    customer_name: text(200).required(),
    currency_code: text(30).required(),
    ...pending,
    ...times,
  },
  {
    indexes: {
      ix_sales_order_inbox_status: ['status', 'updated_at'],
      ux_sales_order_inbox_external: {
        columns: ['source_name', 'external_order_id'],
        unique: true,
        where: 'external_order_id IS NOT NULL',
      },
    },
  },
);

export const purchaseOrderInbox = table(
  'purchase_order_inbox',
  {
    id: identity(),
    source_name: text(160).default('local'),
    supplier_name: text(200).required(),
    currency_code: text(30).required(),
    ...pending,
    ...times,
    external_order_id: text(160),
  },
  {
    indexes: {
      ix_purchase_order_inbox_status: ['status', 'updated_at'],
      ux_purchase_order_inbox_external: {
        columns: ['source_name', 'external_order_id'],
        unique: true,
        where: 'external_order_id IS NOT NULL',
      },
    },
  },
);
