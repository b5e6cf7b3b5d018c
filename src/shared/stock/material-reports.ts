/** The six reports on materials, as the host titles their windows and the pages fill them. */

export const MATERIAL_REPORTS = {
  'report-material-totals': {
    title: 'حركة إجمالي المواد',
    subtitle: 'إجمالي الداخل والخارج والرصيد لكل مادة خلال الفترة',
  },
  'report-warehouse-totals': {
    title: 'حركة إجمالي المستودعات',
    subtitle: 'ملخص حركة المواد وقيمة الرصيد الحالي لكل مستودع',
  },
  'report-material-groups': {
    title: 'حركة المواد والمجموعات',
    subtitle: 'تجميع حركة وقيمة المواد بحسب مجموعاتها',
  },
  'report-materials-inventory': {
    title: 'جرد المواد',
    subtitle: 'كميات المواد وتكلفتها وقيمتها حتى التاريخ المحدد',
  },
  'report-invoice-profit': {
    title: 'أرباح الفواتير',
    subtitle: 'الإيراد والتكلفة وصافي الربح بعد المردودات وبالعملة الأساسية',
  },
  'report-material-profit': {
    title: 'أرباح المواد',
    subtitle: 'إجمالي المبيعات والتكلفة والربح بعد المردودات وبالعملة الأساسية',
  },
} as const;

export type MaterialReportType = keyof typeof MATERIAL_REPORTS;

/** Whatever is unknown means the first report. */
export const materialReportType = (value: string): MaterialReportType =>
  Object.hasOwn(MATERIAL_REPORTS, value) ? (value as MaterialReportType) : 'report-material-totals';
