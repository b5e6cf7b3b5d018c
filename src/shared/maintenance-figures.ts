/** The figures in which a maintenance operation tells what it has done. */

import { formatQuantity3 } from './formats.ts';
import { isRecord } from './values.ts';

/** In the order in which they are told. */
const figureLabels = {
  newFile: 'الملف الجديد',
  previousDatabaseName: 'ملف السنة السابقة',
  updatedRowCount: 'السجلات المحدّثة',
  insertedRowCount: 'السجلات المضافة',
  deletedRowCount: 'السجلات المحذوفة',
  updatedMaterialCount: 'المواد التي تغيّرت كلفتها',
  openBalanceCount: 'الفواتير غير المسددة بالكامل',
  groupCount: 'مجموعات الفواتير النقدية',
  postingCount: 'سندات القيد الآلية',
  lineCount: 'أسطر سندات القيد الآلية',
  movementCount: 'حركات المواد',
  balanceCount: 'أرصدة المواد في المستودعات',
  updatedOperations: 'عمليات التصنيع المعدّلة',
  invoiceCount: 'الفواتير',
  settlementCount: 'التسديدات',
  beforeSizeMb: 'الحجم قبل العملية (ميغابايت)',
  afterSizeMb: 'الحجم بعد العملية (ميغابايت)',
  rebuiltTableCount: 'الجداول التي أعيدت فهرستها',
  copiedTableCount: 'الجداول المنسوخة',
  changedTableCount: 'الجداول المشمولة',
  clearedTableCount: 'الجداول المشمولة',
  foundTableCount: 'الجداول التي جرى تدقيقها',
  viewCount: 'الجداول الافتراضية',
  managedViewCount: 'الجداول الافتراضية',
  indexCount: 'الفهارس',
  relationCount: 'العلاقات بين الجداول',
  issueCount: 'الملاحظات',
  safetyBackup: 'نسخة الأمان قبل العملية',
};

type Figures = Partial<Record<keyof typeof figureLabels, unknown>>;

/** Also those of its parts: the first one counts, and before them the result itself. A rebuild that only follows tells nothing. */
function figuresOf({ rebuild: _rebuild, ...result }: Record<string, unknown>): Figures {
  const parts = Object.values(result).filter(isRecord).reverse();
  return Object.assign({}, ...parts.map(figuresOf), result) as Figures;
}

export function hasChangedNothing(result: object): boolean {
  const figures = figuresOf({ ...result });
  const { updatedRowCount, insertedRowCount, deletedRowCount, updatedMaterialCount } = figures;
  const counts = [updatedRowCount, insertedRowCount, deletedRowCount, updatedMaterialCount];
  const known = counts.filter((count) => count !== undefined);
  if (known.length) return known.every((count) => count === 0);
  return figures.beforeSizeMb !== undefined && figures.beforeSizeMb === figures.afterSizeMb;
}

/** "الجداول المنسوخة: 150" */
export function describeFigures(result: object): string[] {
  const figures = figuresOf({ ...result });
  return Object.entries(figureLabels).flatMap(([name, label]) => {
    const figure = figures[name as keyof Figures];
    if (figure === undefined) return [];
    return `${label}: ${typeof figure === 'number' ? formatQuantity3(figure) : String(figure) || 'لا يوجد'}`;
  });
}
