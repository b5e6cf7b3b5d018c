/** The window in which the main menus open. One page is shown again and again; the host puts it in its place. */

import { useState } from 'react';
import { flushSync } from 'react-dom';
import type { MenuOverlayShow } from '../../../contract/events.ts';
import { bridge, useHostEvent } from '../../bridge.ts';
import { MainMenuDropdown } from '../../shell/main-menu-dropdown.tsx';
import { menuItems } from '../../shell/menus.ts';
import { readWindowParam } from '../../window-params.ts';

const close = () => void bridge().closeMenuOverlay?.();

export default function MenuOverlayWindow() {
  const [shown, setShown] = useState<Partial<MenuOverlayShow>>({ menu: readWindowParam('menu') });
  const [openSubMenu, setOpenSubMenu] = useState<string | null>(null);

  useHostEvent('onMenuOverlayShow', (message) => {
    const patterns = Array.isArray(message.customInvoicePatterns) ? message.customInvoicePatterns : [];
    const [row, subRow] = message.markedRow ?? [];
    const parent = row !== undefined && subRow !== undefined && menuItems(message.menu, patterns)[row];
    // The host shows the window as soon as it hears that the rows stand.
    flushSync(() => {
      setShown({ ...message, customInvoicePatterns: patterns });
      setOpenSubMenu(parent ? parent.label : null);
    });
    void bridge().menuOverlayReadyToShow?.(message.requestId);
  });

  return (
    <main
      className="menu-page"
      onClick={close}
      onPointerMove={(event) => event.target === event.currentTarget && setOpenSubMenu(null)}
      onPointerLeave={() => setOpenSubMenu(null)}
    >
      <MainMenuDropdown
        menuLabel={shown.menu ?? ''}
        openSubMenu={openSubMenu}
        setOpenSubMenu={setOpenSubMenu}
        onClose={close}
        hasActiveCompany={shown.hasActiveCompany}
        customInvoicePatterns={shown.customInvoicePatterns}
        markedRow={shown.markedRow}
      />
    </main>
  );
}
