/** The body of the main window while a company is open. One workspace belongs to one company file. */

import { useEffect, useState } from 'react';
import type { CompanyFile, FileYear } from '../../contract/records.ts';
import { todayIsoDate } from '../../shared/dates.ts';
import { periodOfYear } from '../../shared/report-period.ts';
import { ask } from '../bridge.ts';
import { useFollowedRead } from '../kits/followed-read.ts';
import { useOnFocus } from '../on-focus.ts';
import { QuickActionsPanel } from './quick-actions-panel.tsx';
import { inheritShortcuts } from './quick-actions.ts';
import { AccountShortcuts } from './workspace/account-shortcuts.tsx';
import { FileInformation, Notes, SupportCenter, WeekCalendar } from './workspace/information.tsx';

const A_MINUTE = 60_000;

/** The program stays open over midnight. */
function useToday(): string {
  const [today, setToday] = useState(() => todayIsoDate());
  useEffect(() => {
    const timer = setInterval(() => setToday(todayIsoDate()), A_MINUTE);
    return () => clearInterval(timer);
  }, []);
  return today;
}

/** Null until it has been read. */
function useFileYear(database: string): FileYear | null {
  const [fileYear, setFileYear] = useState<FileYear | null>(null);
  const readYear = async () => {
    const answer = await ask('getFileYear');
    if (!answer.ok) return;
    const { previousDatabase } = answer.year;
    if (previousDatabase) inheritShortcuts(localStorage, database, previousDatabase);
    setFileYear(answer.year);
  };
  const read = useFollowedRead(['company-setting'], readYear, { isAside: true });
  useOnFocus(() => void read());
  return fileYear;
}

interface CompanyWorkspaceProps {
  company: CompanyFile | null;
  isConnected: boolean;
}

export function CompanyWorkspace({ company, isConnected }: CompanyWorkspaceProps) {
  const today = useToday();
  const database = company?.database.trim() ?? '';
  const fileYear = useFileYear(database);
  const year = fileYear?.yearCode || today.slice(0, 4);
  const period = periodOfYear(
    { firstDay: fileYear?.dateFrom ?? '', lastDay: fileYear?.isEnded ? fileYear.dateTo : '' },
    today,
  );
  // With a new day, what is chosen and pinned is read again.
  return (
    <main className="workspace" aria-label="لوحة الشركة">
      <aside className="rail" aria-label="اختصارات ومعلومات الملف">
        <QuickActionsPanel key={`${today} ${fileYear?.previousDatabase}`} database={database} />
        <FileInformation
          name={company?.name || database}
          database={database}
          currency={company?.currencyName || 'USD'}
          year={year}
        />
      </aside>
      <AccountShortcuts
        key={today}
        database={database}
        currencyName={company?.currencyName || 'USD'}
        period={period}
      />
      <aside className="rail" aria-label="تقويم ومعلومات مهمة">
        <WeekCalendar today={today} />
        <Notes fileYear={fileYear} today={today} isConnected={isConnected} />
        <SupportCenter database={database} />
      </aside>
    </main>
  );
}
