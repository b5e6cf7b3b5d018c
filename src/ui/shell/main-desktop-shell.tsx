/** The main window: title bar with the menus, the open company's workspace, and the windows put away. */

import { useEffect, useState } from 'react';
import type { UpdateStatus } from '../../contract/application.ts';
import { bridge, useHostEvent } from '../bridge.ts';
import { Empty } from '../controls/status.tsx';
import { WindowControls } from '../controls/window.tsx';
import { CompanyWorkspace } from './company-workspace.tsx';
import { useActiveCompany, useCustomPatterns, useSessionHeartbeat } from './company.ts';
import { MenuBar, useMenuBar } from './menu-bar.tsx';
import { MinimizedWindowDock, useMinimizedWindows } from './minimized-window-dock.tsx';
import { UpdateBadge } from './update-badge.tsx';

function useUpdateStatus(): UpdateStatus | null {
  const [status, setStatus] = useState<UpdateStatus | null>(null);
  useEffect(() => {
    void bridge().getUpdateStatus?.().then(setStatus);
    void bridge().checkForUpdates?.().then(setStatus);
  }, []);
  useHostEvent('onUpdateStatus', setStatus);
  return status;
}

const Brand = ({ isHidden }: { isHidden: boolean }) => (
  <span className="brand" aria-hidden={isHidden}>
    <svg className="brand__mark" viewBox="0 0 18 22" aria-hidden="true">
      <path
        fill="var(--bar-accent)"
        d="M9 0a9 9 0 0 1 9 9c0 5.6-5.2 9.7-9 13C5.2 18.7 0 14.6 0 9a9 9 0 0 1 9-9z"
      />
      <path
        fill="none"
        stroke="var(--bar)"
        strokeWidth="2"
        strokeLinecap="round"
        strokeLinejoin="round"
        d="M4.8 12V6.5L9 10.3l4.2-3.8V12"
      />
    </svg>
    MORVANE
  </span>
);

export function MainDesktopShell() {
  const { isPresent, isSelecting, company, isUsable, database } = useActiveCompany();
  const menus = useMenuBar(isUsable, useCustomPatterns(isPresent === true, database));
  const updateStatus = useUpdateStatus();
  const minimizedWindows = useMinimizedWindows();
  useSessionHeartbeat(isUsable, database);
  return (
    <div className="window window--main" onClick={menus.close}>
      <header className="titlebar titlebar--main" data-window-drag>
        <WindowControls />
        <MenuBar menus={menus} />
        <div className="titlebar__end">
          <UpdateBadge status={updateStatus} />
          <Brand isHidden={!isUsable} />
        </div>
      </header>
      {isUsable ? (
        <CompanyWorkspace key={database} company={company} />
      ) : (
        <main className="workspace workspace--empty" aria-label="مساحة العمل">
          {isPresent === false && !isSelecting && (
            <Empty icon="folder">لا يوجد ملف شركة مفتوح. افتح ملفاً أو أنشئ ملفاً جديداً من قائمة «ملف».</Empty>
          )}
        </main>
      )}
      <MinimizedWindowDock windows={minimizedWindows} />
    </div>
  );
}
