/** The four kinds of invoices share their tables' form and their steps. Here stands what differs. */
import type { OrderInboxKind } from '../../contract/order-inbox.ts';
import {
  purchaseInvoiceLines,
  purchaseInvoices,
  returnPurchaseInvoiceLines,
  returnPurchaseInvoices,
  returnSalesInvoiceLines,
  returnSalesInvoices,
  salesInvoiceLines,
  salesInvoices,
} from '../../schema/invoices.ts';
import type { Table } from '../../schema/engine/form.ts';
import { documentKinds, type DocumentKind } from '../../shared/documents/document-kinds.ts';

export type InvoiceKindName = Extract<DocumentKind, `${string}invoice`>;

export interface InvoiceKind {
  kind: InvoiceKindName;
  table: Table;
  lines: Table;
  posting: (typeof documentKinds)[InvoiceKindName]['posting'];
  party: {
    role: 'customer' | 'supplier';
    column: 'supplier_name' | 'customer_name';
    label: string;
    withoutAccount: string;
  };
  /** Orders become invoices, never returns. */
  orders?: OrderInboxKind;
  /** Of returns: what is returned. */
  source?: InvoiceKind;
  messages: { vanished: string; nothingToDelete: string; notFound: string };
}

const supplier = {
  role: 'supplier',
  column: 'supplier_name',
  label: 'supplier account',
  withoutAccount: 'طرف نقدي',
} as const;
const customer = {
  role: 'customer',
  column: 'customer_name',
  label: 'customer account',
  withoutAccount: 'عميل نقدي',
} as const;

const messages = (name: string) => ({
  vanished: `The ${name} was deleted or changed by another user`,
  nothingToDelete: 'No saved invoice to delete',
  notFound: 'Invoice was not found',
});

const kindOf = <Kind extends InvoiceKindName>(kind: Kind) => ({ kind, posting: documentKinds[kind].posting });

const purchaseInvoice: InvoiceKind = {
  ...kindOf('purchase-invoice'),
  table: purchaseInvoices,
  lines: purchaseInvoiceLines,
  party: supplier,
  orders: 'purchase',
  messages: {
    ...messages('purchase invoice'),
    nothingToDelete: 'لا توجد فاتورة محفوظة لحذفها',
    notFound: 'الفاتورة غير موجودة أو تم حذفها مسبقاً',
  },
};

const salesInvoice: InvoiceKind = {
  ...kindOf('sales-invoice'),
  table: salesInvoices,
  lines: salesInvoiceLines,
  party: customer,
  orders: 'sales',
  messages: messages('sales invoice'),
};

export const invoiceKinds: Readonly<Record<InvoiceKindName, InvoiceKind>> = {
  'purchase-invoice': purchaseInvoice,
  'sales-invoice': salesInvoice,
  'return-purchase-invoice': {
    ...kindOf('return-purchase-invoice'),
    table: returnPurchaseInvoices,
    lines: returnPurchaseInvoiceLines,
    party: supplier,
    source: purchaseInvoice,
    messages: messages('purchase return'),
  },
  'return-sales-invoice': {
    ...kindOf('return-sales-invoice'),
    table: returnSalesInvoices,
    lines: returnSalesInvoiceLines,
    party: customer,
    source: salesInvoice,
    messages: messages('sales return'),
  },
};

/** The kind that takes back what this one has bought or sold. */
export const returnsOf = ({ kind }: InvoiceKind): (InvoiceKind & { source: InvoiceKind }) | undefined =>
  Object.values(invoiceKinds).find(
    (other): other is InvoiceKind & { source: InvoiceKind } => other.source?.kind === kind,
  );
