/** What differs between the four kinds of invoice that one window shows. */

import type { DocumentPatternType } from '../../../shared/documents/document-patterns.ts';
import type { DocumentTexts } from '../../kits/document/use-document.ts';

export type InvoiceVariant = 'purchase' | 'sales' | 'returnPurchase' | 'returnSales';

export interface VariantTraits {
  kind: 'purchase-invoice' | 'sales-invoice' | 'return-purchase-invoice' | 'return-sales-invoice';
  /** In the host's notices. */
  notice: 'purchase-invoice' | 'sales-invoice' | 'purchase-return' | 'sales-return';
  title: string;
  party: string;
  patternType: DocumentPatternType;
  /** Sold, or taken back from a customer. */
  isCustomerSide: boolean;
  /** Goods leave the warehouse. */
  takesStock: boolean;
  lists: 'getPurchaseInvoices' | 'getSalesInvoices' | 'getReturnPurchaseInvoices' | 'getReturnSalesInvoices';
  saves: 'savePurchaseInvoice' | 'saveSalesInvoice' | 'saveReturnPurchaseInvoice' | 'saveReturnSalesInvoice';
  deletes:
    | 'deletePurchaseInvoice'
    | 'deleteSalesInvoice'
    | 'deleteReturnPurchaseInvoice'
    | 'deleteReturnSalesInvoice';
  /** Invoices that can be filled from an order: its inbox, and the field of the window's request that names it. */
  orders?: {
    lists: 'listSalesOrderInbox' | 'listPurchaseOrderInbox';
    reviews: 'setSalesOrderInboxStatus' | 'setPurchaseOrderInboxStatus';
    request: 'salesOrderId' | 'purchaseOrderId';
    /** "طلب البيع" */
    order: string;
  };
  /** What a return gives back: the list of its source. */
  source?: 'getPurchaseInvoices' | 'getSalesInvoices';
}

/** Common to all four. */
export const invoiceTexts: DocumentTexts = {
  readFailed: 'تعذر قراءة الفواتير',
  openFailed: 'تعذر فتح الفاتورة',
  saveFailed: 'تعذر حفظ الفاتورة',
  deleteFailed: 'تعذر حذف الفاتورة',
  nothingToDelete: 'لا توجد فاتورة محفوظة لحذفها',
  askToSave: { title: 'تأكيد حفظ الفاتورة', text: 'هل تريد حفظ هذه الفاتورة في الملف المفتوح؟' },
  askToEdit: { title: 'تأكيد تعديل الفاتورة', text: 'هل تريد تطبيق التعديلات على هذه الفاتورة؟' },
  askToDelete: {
    title: 'تأكيد حذف الفاتورة',
    text: 'سيتم حذف هذه الفاتورة وأسطرها من الملف المفتوح.',
  },
  saving: 'جار الحفظ في قاعدة بيانات SQL Server',
  deleting: 'جار الحذف من قاعدة بيانات SQL Server',
};

export const invoiceVariants: Record<InvoiceVariant, VariantTraits> = {
  purchase: {
    kind: 'purchase-invoice',
    notice: 'purchase-invoice',
    title: 'فاتورة شراء',
    party: 'المورد',
    patternType: 'purchase',
    isCustomerSide: false,
    takesStock: false,
    lists: 'getPurchaseInvoices',
    saves: 'savePurchaseInvoice',
    deletes: 'deletePurchaseInvoice',
    orders: {
      lists: 'listPurchaseOrderInbox',
      reviews: 'setPurchaseOrderInboxStatus',
      request: 'purchaseOrderId',
      order: 'طلب الشراء',
    },
  },
  sales: {
    kind: 'sales-invoice',
    notice: 'sales-invoice',
    title: 'فاتورة مبيعات',
    party: 'العميل',
    patternType: 'sales',
    isCustomerSide: true,
    takesStock: true,
    lists: 'getSalesInvoices',
    saves: 'saveSalesInvoice',
    deletes: 'deleteSalesInvoice',
    orders: {
      lists: 'listSalesOrderInbox',
      reviews: 'setSalesOrderInboxStatus',
      request: 'salesOrderId',
      order: 'طلب البيع',
    },
  },
  returnPurchase: {
    kind: 'return-purchase-invoice',
    notice: 'purchase-return',
    title: 'مردود شراء',
    party: 'المورد',
    patternType: 'purchaseReturn',
    isCustomerSide: false,
    takesStock: true,
    lists: 'getReturnPurchaseInvoices',
    saves: 'saveReturnPurchaseInvoice',
    deletes: 'deleteReturnPurchaseInvoice',
    source: 'getPurchaseInvoices',
  },
  returnSales: {
    kind: 'return-sales-invoice',
    notice: 'sales-return',
    title: 'مردود مبيعات',
    party: 'العميل',
    patternType: 'salesReturn',
    isCustomerSide: true,
    takesStock: false,
    lists: 'getReturnSalesInvoices',
    saves: 'saveReturnSalesInvoice',
    deletes: 'deleteReturnSalesInvoice',
    source: 'getSalesInvoices',
  },
};
