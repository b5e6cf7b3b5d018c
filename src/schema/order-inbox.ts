/** Orders that wait for the accountant's review, typed in here or sent by the phone app. */
import {
  bigint,
  identity,
  longText,
  moreColumns,
  now,
  someColumns,
  table,
  text,
  timestamp,
  type Table,
} from './engine/form.ts';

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

/**
 * The invoice that was made of an order, as the order's payload has it too. Every save of an invoice looks for its order,
 * and payloads hold photos: they are no place to search in.
 */
const linkOf = (inbox: Table): Table =>
  moreColumns(
    inbox,
    { linked_invoice_id: text(80) },
    {
      indexes: {
        [`ix_${inbox.name}_invoice`]: {
          columns: ['linked_invoice_id'],
          where: 'linked_invoice_id IS NOT NULL',
        },
      },
      // Only for rows from before the column: those of a file without its index, or of a backup that knows no version. Since
      // then a payload that names an invoice comes from outside, and would bring its order into possession of somebody else's.
      clean: [
        `UPDATE dbo.${inbox.name} SET linked_invoice_id = CASE WHEN ISJSON(order_payload) = 1
  THEN NULLIF(LEFT(JSON_VALUE(order_payload, N'$.invoiceId'), 80), N'') END
WHERE linked_invoice_id IS NULL AND order_payload LIKE N'%"invoiceId"%' AND (
  NOT EXISTS (SELECT 1 FROM sys.indexes WHERE name = N'ix_${inbox.name}_invoice')
  OR NOT EXISTS (SELECT 1 FROM dbo.morvane_file_versions)
);`,
      ],
    },
  );

export const salesOrderLinks = linkOf(salesOrderInbox);
export const purchaseOrderLinks = linkOf(purchaseOrderInbox);

/**
 * Orders as lists show them, without the photos that make a payload a thousand times as long. Whoever lists orders brings
 * the rows of changed ones up to date: the connector program, which writes orders too, knows nothing of them.
 */
export const orderInboxSummaries = table(
  'order_inbox_summaries',
  {
    inbox: text(20).required(),
    order_id: bigint().required(),
    ...someColumns(salesOrderInbox, 'external_order_id', 'source_name', 'currency_code', 'status'),
    party: text(200),
    linked_invoice_id: text(80),
    /** The order's own: another time there says that it has changed since. */
    ...someColumns(salesOrderInbox, 'created_at', 'updated_at', 'reviewed_at'),
    /** Of the payload with its photo. */
    whole_length: bigint(),
    /** NULL: nobody can read it. */
    payload: longText(),
  },
  { primaryKey: { columns: ['inbox', 'order_id'] } },
);
