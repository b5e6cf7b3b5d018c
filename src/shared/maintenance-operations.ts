/** What can be done to an open company file as a whole, in the order of the window's list. */

interface MaintenanceOperationForm {
  id: string;
  label: string;
  description: string;
  /** The window warns of it. */
  dangerous?: true;
}

const operations = [
  {
    id: 'reindex-files',
    label: 'إعادة فهرسة الملفات',
    description:
      'تعيد هذه العملية إنشاء فهارس الملفات. تحتوي الملفات على البيانات والفهارس، ولا تحمل الفهارس معلومات إضافية غير موجودة في الملفات الأصلية، لكنها تسرّع عمليات البحث والوصول إلى المعلومات بشكل كبير.',
  },
  {
    id: 'audit-file-structure',
    label: 'تدقيق بنية الملفات',
    description:
      'تفحص هذه العملية بنية ملفات قاعدة البيانات للتأكد من سلامة تعريفاتها وتوافقها مع البنية المتوقعة.',
  },
  {
    id: 'update-default-views',
    label: 'تحديث بنية الجداول الافتراضية',
    description: 'تقوم هذه الصيانة بتحديث بنية الجداول الافتراضية (Views) عند وجود مشكلة فيها.',
  },
  {
    id: 'update-database',
    label: 'تحديث قاعدة البيانات',
    description:
      'تمكّنك هذه العملية من تحديث ملفات قاعدة بيانات البرنامج، أو استعادة الملفات الافتراضية عند حذف أحدها بالخطأ.',
    dangerous: true,
  },
  {
    id: 'rebuild-relations',
    label: 'إعادة بناء العلاقات بين الجداول',
    description: 'تسمح لك هذه العملية بإعادة بناء العلاقات بين جداول قاعدة البيانات.',
    dangerous: true,
  },
  {
    id: 'add-expiry-date',
    label: 'إدراج تاريخ انتهاء الصلاحية في فواتير الإخراج',
    description: 'من خلال هذه العملية ستتمكن من إدراج تاريخ انتهاء الصلاحية في فواتير الإخراج.',
    dangerous: true,
  },
  {
    id: 'compact-database',
    label: 'تقليص حجم قاعدة البيانات',
    description:
      'تمكّنك هذه العملية من ضغط حجم قاعدة البيانات وإزالة الفراغات، وبالتالي ستأخذ ملفات البرنامج حيزاً أقل على القرص الصلب.',
    dangerous: true,
  },
  {
    id: 'clear-temporary-tables',
    label: 'تفريغ الجداول التي تحوي نتائج مؤقتة',
    description:
      'يمكنك في هذه الصيانة تفريغ بعض الجداول التي تحتوي على نتائج مؤقتة لتقليص حجم قاعدة البيانات، كما يمكنك تفريغ أجزاء لم تعد مفيدة من بعض الجداول بحسب الخيارات المتاحة.',
    dangerous: true,
  },
  {
    id: 'audit-account-balances',
    label: 'تدقيق أرصدة الحسابات',
    description:
      'تمكّنك هذه العملية من تدقيق أرصدة الحسابات عند وجود أخطاء أثناء العمليات اليومية. يعيد البرنامج قراءة سندات القيد وحساب الجانبين المدين والدائن، ثم يعيد احتساب رصيد كل حساب.',
    dangerous: true,
  },
  {
    id: 'audit-parity-rates',
    label: 'تدقيق أسعار التعادل بالمقارنة مع النشرة',
    description: 'تمكّنك هذه العملية من تطبيق أسعار الصرف المحددة في نشرة صرف العملات على الفواتير والسندات.',
    dangerous: true,
  },
  {
    id: 'rebuild-currency-bulletin',
    label: 'إعادة بناء نشرة أسعار العملات',
    description:
      'قد تُدخل بعض الفواتير أو السندات بأسعار صرف تختلف عن نشرة أسعار الصرف. تتيح هذه الصيانة إعادة بناء النشرة بما يوافق الأسعار المختلفة المدخلة والتغيرات اليومية لأسعار الصرف.',
    dangerous: true,
  },
  {
    id: 'change-confidentiality',
    label: 'تعديل درجة السرية',
    description: 'تسمح لك هذه العملية بتعديل درجة السرية بحسب الشروط المحددة.',
    dangerous: true,
  },
  {
    id: 'audit-files',
    label: 'تدقيق الملفات',
    description:
      'يُستخدم هذا الأمر للتأكد من تكامل الملفات وعدم وجود أخطاء، مثل وجود قيد غير متوازن أو فاتورة بلا سند القيد الخاص بها.',
    dangerous: true,
  },
  {
    id: 'generate-postings',
    label: 'توليد سندات القيد وترحيل الفواتير',
    description:
      'تسمح هذه العملية بتوليد القيود للفواتير غير المرحلة عندما يختار مدير النظام عدم توليد القيود تلقائياً في خصائص الفواتير.',
    dangerous: true,
  },
  {
    id: 'remove-automatic-postings',
    label: 'حذف سندات القيد الآلية وإلغاء ترحيل الفواتير',
    description:
      'تسمح لك هذه العملية بحذف كافة سندات القيد المتولدة عن الفواتير، سواء التي تولدت آلياً أو التي تم توليدها يدوياً، كما تسمح بإلغاء ترحيل الفواتير إلى المستودعات.',
    dangerous: true,
  },
  {
    id: 'post-journal-vouchers',
    label: 'ترحيل سندات القيد',
    description: 'تقوم هذه العملية بترحيل السندات غير المرحلة الناتجة عن أنماط الفواتير وعن أنماط السندات.',
    dangerous: true,
  },
  {
    id: 'regenerate-journal-vouchers',
    label: 'إعادة توليد سندات القيد',
    description:
      'تحذف هذه الصيانة سندات القيد المولدة آلياً عن الفواتير، ثم تعيد توليدها حسب حسابات المواد الجديدة المحددة في أنماط الفواتير وبطاقات المجموعات وبطاقات المواد.',
    dangerous: true,
  },
  {
    id: 'renumber-journal-vouchers',
    label: 'إعادة ترقيم سندات القيد',
    description:
      'تعيد هذه العملية ترتيب سندات القيد غير المرتبة زمنياً بأرقام متسلسلة حسب تسلسلها الزمني، كما تسمح بإعادة ترقيم السندات المتكررة والتخلص من الفراغات في أرقام القيود.',
    dangerous: true,
  },
  {
    id: 'renumber-invoices',
    label: 'إعادة ترقيم الفواتير',
    description:
      'تمكّنك هذه العملية من إعادة ترقيم نمط معين من الفواتير بتسلسل منتظم، مع التخلص من الفراغات بين أرقام الفواتير الناتجة عن حذف بعض الفواتير.',
    dangerous: true,
  },
  {
    id: 'reprice-invoices',
    label: 'إعادة تسعير الفواتير وتوليد قيودها',
    description:
      'تعيد هذه العملية ترتيب أسعار الشراء والمبيع زمنياً، وتحدّث آخر سعر شراء وآخر سعر مبيع للزبون وكلفة المادة، ثم تعيد حساب ربح الفواتير وتوليد قيودها وفق الأسعار الصحيحة.',
    dangerous: true,
  },
  {
    id: 'rebuild-aging',
    label: 'إعادة بناء أعمار الذمم',
    description: 'من خلال هذه العملية ستتمكن من إعادة بناء أعمار الذمم والمواد لبضاعة أول المدة.',
    dangerous: true,
  },
  {
    id: 'create-clean-file',
    label: 'إنشاء ملف جديد ونقل البيانات',
    description:
      'تنشئ هذه العملية ملفاً جديداً فارغاً وتنقل البيانات من الملف الحالي إلى الملف الجديد. تُستخدم عند وجود مشكلة في قاعدة البيانات الحالية.',
    dangerous: true,
  },
  {
    id: 'regenerate-cost-postings',
    label: 'إعادة توليد قيود الكلفة',
    description:
      'تقوم هذه الصيانة بإعادة توليد قيود الكلفة لسندات القيد المولدة من الفواتير المفعّل بها خيار «الجرد المستمر».',
    dangerous: true,
  },
  {
    id: 'fixed-weighted-average',
    label: 'حساب الوسطي المرجح الثابت',
    description:
      'حدّد الفترات المحاسبية ومجموعة المواد التي ترغب بحساب السعر الوسطي المرجح الثابت لها، ثم ابدأ حساب السعر الوسطي المرجح الثابت.',
    dangerous: true,
  },
  {
    id: 'audit-item-balances-prices',
    label: 'تدقيق أرصدة المواد والأسعار',
    description:
      'تدقق هذه العملية جميع الفواتير التي تحركت بها المواد، وتتحقق من عدم وجود كميات سالبة أو أخطاء في الوحدات، وتحاول إصلاحها مع إظهار ما تم إصلاحه وما بقي دون إصلاح.',
    dangerous: true,
  },
  {
    id: 'merge-cash-invoices',
    label: 'تجميع الفواتير النقدية',
    description:
      'تمكّنك هذه العملية من دمج الفواتير النقدية لمحل أو مستودع أو بائع أو موزع محدد، أو الفواتير ذات حساب النقدية والمواد نفسه، أو التابعة لنوع مركز كلفة واحد، أو كافة الفواتير النقدية.',
    dangerous: true,
  },
  {
    id: 'inspect-physical-file-structure',
    label: 'فحص البنية الفيزيائية للملف',
    description:
      'تفحص هذه العملية بنية البرنامج لاكتشاف أخطاء بنية الملفات، لا الأخطاء الناتجة عن العمليات والتقارير، وذلك من خلال فحص جداول قاعدة البيانات.',
    dangerous: true,
  },
  {
    id: 'audit-previous-year-item-prices',
    label: 'تدقيق أسعار المواد من السنة السابقة',
    description:
      'تعيد هذه الصيانة حساب أسعار المواد من ملف السنة السابقة وتدويرها، ثم تدقق الأسعار بحسب الحركات الموجودة في الملف الحالي.',
    dangerous: true,
  },
] as const satisfies readonly MaintenanceOperationForm[];

export type FileMaintenanceOperationId = (typeof operations)[number]['id'];

export interface FileMaintenanceOperation extends MaintenanceOperationForm {
  id: FileMaintenanceOperationId;
}

export const FILE_MAINTENANCE_OPERATIONS: readonly FileMaintenanceOperation[] = operations;

export const FILE_MAINTENANCE_OPERATION_IDS: readonly FileMaintenanceOperationId[] = Object.freeze(
  operations.map(({ id }) => id),
);

export const isFileMaintenanceOperationId = (value: unknown): value is FileMaintenanceOperationId =>
  FILE_MAINTENANCE_OPERATION_IDS.some((id) => id === value);
