/** Rows that every company file starts with. What a firm has changed since stays as it is. */
import { sqlLiteral, tableName } from '../engine/statements.ts';

type Value = string | number;

/** Each row only when its code, the first column, is missing. */
function rowsOf(table: string, columns: readonly string[], rows: readonly (readonly Value[])[]): string {
  const written = (value: Value | undefined): string =>
    typeof value === 'number' ? String(value) : sqlLiteral(value);
  return rows
    .map(
      (row) => `IF NOT EXISTS (SELECT 1 FROM ${tableName(table)} WHERE ${columns[0]} = ${written(row[0])})
  INSERT INTO ${tableName(table)} (${columns.join(', ')}) VALUES (${row.map(written).join(', ')});`,
    )
    .join('\n');
}

export const systemRoles = rowsOf(
  'roles',
  ['role_code', 'role_name', 'is_system'],
  [
    ['ADMIN', 'مدير النظام', 1],
    ['ACCOUNTANT', 'محاسب', 1],
    ['SALES', 'مبيعات', 1],
    ['INVENTORY', 'مخزون', 1],
    ['AUDITOR', 'مدقق', 1],
  ],
);

export const firstUnits = rowsOf(
  'units',
  ['unit_code', 'unit_name', 'latin_name', 'decimal_places'],
  [
    ['EA', 'قطعة', 'Each', 3],
    ['KG', 'كيلوغرام', 'Kilogram', 3],
  ],
);

export const firstTaxCode = rowsOf(
  'tax_codes',
  ['tax_code', 'tax_name', 'tax_type'],
  [['ZERO', 'ضريبة صفرية', 'vat']],
);

export const paymentMethodRows = rowsOf(
  'payment_methods',
  ['method_code', 'method_name', 'requires_reference'],
  [
    ['CASH', 'نقدي', 0],
    ['BANK', 'تحويل بنكي', 1],
    ['CHEQUE', 'شيك', 1],
  ],
);

export const mainBranch = rowsOf('branches', ['branch_code', 'branch_name'], [['MAIN', 'الفرع الرئيسي']]);

/** The calendar year by the server's clock, with its twelve months as periods. */
export const currentFiscalYear = `DECLARE @year INT = YEAR(GETDATE());
IF NOT EXISTS (SELECT 1 FROM dbo.fiscal_years WHERE year_code = CAST(@year AS NVARCHAR(20)))
  INSERT INTO dbo.fiscal_years (year_code, date_from, date_to, status, is_current)
  VALUES (CAST(@year AS NVARCHAR(20)), DATEFROMPARTS(@year, 1, 1), DATEFROMPARTS(@year, 12, 31), N'open', 1);
INSERT INTO dbo.fiscal_periods (fiscal_year_id, period_number, period_name, date_from, date_to)
SELECT y.id, n.number, N'الفترة ' + CAST(n.number AS NVARCHAR(10)),
  DATEFROMPARTS(@year, n.number, 1), EOMONTH(DATEFROMPARTS(@year, n.number, 1))
FROM dbo.fiscal_years AS y
  CROSS JOIN (VALUES (1), (2), (3), (4), (5), (6), (7), (8), (9), (10), (11), (12)) AS n (number)
WHERE y.year_code = CAST(@year AS NVARCHAR(20))
  AND NOT EXISTS (SELECT 1 FROM dbo.fiscal_periods AS p WHERE p.fiscal_year_id = y.id AND p.period_number = n.number);`;

export const documentTypeRows = rowsOf(
  'document_types',
  ['type_code', 'type_name', 'module_name', 'posting_mode'],
  [
    ['JOURNAL', 'قيد يومية', 'accounting', 'manual'],
    ['RECEIPT', 'سند قبض', 'treasury', 'automatic'],
    ['PAYMENT', 'سند دفع', 'treasury', 'automatic'],
    ['SALES_INVOICE', 'فاتورة مبيعات', 'sales', 'automatic'],
    ['PURCHASE_INVOICE', 'فاتورة مشتريات', 'purchases', 'automatic'],
    ['SALES_RETURN', 'مرتجع مبيعات', 'sales', 'automatic'],
    ['PURCHASE_RETURN', 'مرتجع مشتريات', 'purchases', 'automatic'],
    ['STOCK_TRANSFER', 'مناقلة مخزون', 'inventory', 'automatic'],
    ['INVENTORY_COUNT', 'جرد مخزون', 'inventory', 'automatic'],
    ['MANUFACTURING', 'عملية تصنيع', 'manufacturing', 'automatic'],
  ],
);

export const permissionRows = rowsOf(
  'permissions',
  ['permission_code', 'permission_name', 'module_name'],
  [
    ['accounting.view', 'عرض الحسابات', 'accounting'],
    ['accounting.post', 'ترحيل القيود', 'accounting'],
    ['sales.manage', 'إدارة المبيعات', 'sales'],
    ['purchases.manage', 'إدارة المشتريات', 'purchases'],
    ['inventory.manage', 'إدارة المخزون', 'inventory'],
    ['treasury.manage', 'إدارة الصندوق والبنوك', 'treasury'],
    ['manufacturing.manage', 'إدارة التصنيع', 'manufacturing'],
    ['assets.manage', 'إدارة الأصول', 'assets'],
    ['reports.view', 'عرض التقارير', 'reports'],
    ['admin.manage', 'إدارة النظام', 'admin'],
  ],
);

export const administratorRights = `INSERT INTO dbo.role_permissions (role_id, permission_id)
SELECT r.id, p.id FROM dbo.roles AS r CROSS JOIN dbo.permissions AS p
WHERE r.role_code = N'ADMIN'
  AND NOT EXISTS (SELECT 1 FROM dbo.role_permissions AS g WHERE g.role_id = r.id AND g.permission_id = p.id);
INSERT INTO dbo.user_roles (user_id, role_id)
SELECT u.id, r.id FROM dbo.app_users AS u CROSS JOIN dbo.roles AS r
WHERE u.is_admin = 1 AND r.role_code = N'ADMIN'
  AND NOT EXISTS (SELECT 1 FROM dbo.user_roles AS g WHERE g.user_id = u.id AND g.role_id = r.id);`;
