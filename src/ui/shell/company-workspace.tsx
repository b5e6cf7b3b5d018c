/** The body of the main window while a company is open. One workspace belongs to one company file. */

import type { CompanyFile } from '../../contract/records.ts';
import { todayIsoDate } from '../../shared/dates.ts';
import { Code } from '../controls/number.tsx';
import { QuickActionsPanel } from './quick-actions-panel.tsx';

const FileInformation = ({ name, database, currency }: Record<'name' | 'database' | 'currency', string>) => (
  <section className="panel panel--pad" aria-label="معلومات الملف">
    <h2 className="panel__title">معلومات الملف</h2>
    <dl className="facts">
      <dt>اسم الملف</dt>
      <dd>{name}</dd>
      <dt>قاعدة البيانات</dt>
      <dd>
        <Code>{database}</Code>
      </dd>
      <dt>العملة</dt>
      <dd>
        <Code>{currency}</Code>
      </dd>
      <dt>السنة</dt>
      <dd>
        <Code>{todayIsoDate().slice(0, 4)}</Code>
      </dd>
    </dl>
  </section>
);

export function CompanyWorkspace({ company }: { company: CompanyFile | null }) {
  const database = company?.database.trim() || 'KavDb001';
  return (
    <main className="workspace" aria-label="لوحة الشركة">
      <aside className="rail" aria-label="اختصارات ومعلومات الملف">
        <QuickActionsPanel database={database} />
        <FileInformation
          name={company?.name || database}
          database={database}
          currency={company?.currencyName || 'USD'}
        />
      </aside>
    </main>
  );
}
