/** The rows of a main menu, and the submenu that stands open beside them. */

import { useLayoutEffect, useRef } from 'react';
import type { DocumentPattern } from '../../shared/documents/document-patterns.ts';
import { Icon } from '../controls/icon.tsx';
import { placeSubmenu, usePopup } from '../controls/popup.ts';
import { isMenuActionEnabled, runMenuAction } from './menu-actions.ts';
import type { MarkedRow } from './menu-keys.ts';
import { menuItems, type MenuItem } from './menus.ts';

interface MainMenuDropdownProps {
  menuLabel: string;
  /** Label of the row whose submenu is open. */
  openSubMenu: string | null;
  setOpenSubMenu: (label: string | null) => void;
  /** After a row has been chosen. */
  onClose: () => void;
  hasActiveCompany?: boolean;
  customInvoicePatterns?: readonly DocumentPattern[];
  /** Where the keyboard is. */
  markedRow?: MarkedRow;
}

export function MainMenuDropdown({
  menuLabel,
  openSubMenu,
  setOpenSubMenu,
  onClose,
  hasActiveCompany = false,
  customInvoicePatterns = [],
  markedRow: [marked, markedInSubmenu] = [],
}: MainMenuDropdownProps) {
  const choose = (item: MenuItem) => {
    runMenuAction(item, { hasActiveCompany });
    onClose();
  };
  const items = menuItems(menuLabel, customInvoicePatterns);
  if (items.length === 0) return null;
  return (
    <ul className="menu" role="menu" aria-label={menuLabel} onClick={(event) => event.stopPropagation()}>
      {items.map((item, index) => {
        const { label, children } = item;
        const isEnabled = isMenuActionEnabled(item, hasActiveCompany);
        const row = { item, isEnabled, isMarked: index === marked && markedInSubmenu === undefined };
        if (!children) return <MenuRow key={`${index} ${label}`} {...row} onChoose={() => choose(item)} />;
        const isOpen = isEnabled && openSubMenu === label;
        return (
          <MenuRow
            key={label}
            {...row}
            isOpen={isOpen}
            onChoose={() => setOpenSubMenu(label)}
            onEnter={() => isEnabled && setOpenSubMenu(label)}
            onLeave={() => setOpenSubMenu(null)}
          >
            {children.map((child, childIndex) => (
              <MenuRow
                key={child.label}
                item={child}
                isEnabled={isMenuActionEnabled(child, hasActiveCompany)}
                isMarked={index === marked && childIndex === markedInSubmenu}
                onChoose={() => choose(child)}
              />
            ))}
          </MenuRow>
        );
      })}
    </ul>
  );
}

interface MenuRowProps {
  item: MenuItem;
  isEnabled: boolean;
  isMarked: boolean;
  onChoose: () => void;
  onEnter?: () => void;
  onLeave?: () => void;
  isOpen?: boolean;
  /** The rows of its submenu. */
  children?: React.ReactNode;
}

function MenuRow({ item, isEnabled, isMarked, isOpen = false, children, ...handlers }: MenuRowProps) {
  const { label, separated, danger } = item;
  const row = useRef<HTMLLIElement>(null);
  const { field, popup } = usePopup<HTMLButtonElement, HTMLDivElement>(isOpen, placeSubmenu);
  useLayoutEffect(() => {
    if (isMarked) row.current?.scrollIntoView({ block: 'nearest' });
  }, [isMarked]);
  return (
    <li
      ref={row}
      role="none"
      className={`menu__item ${separated || danger ? 'menu__item--line' : ''}`}
      onPointerEnter={handlers.onEnter}
      onPointerLeave={handlers.onLeave}
    >
      <button
        ref={field}
        type="button"
        role="menuitem"
        className={`menu__row ${danger ? 'menu__row--danger' : ''}`}
        data-marked={isMarked || undefined}
        disabled={!isEnabled}
        aria-haspopup={children ? 'menu' : undefined}
        aria-expanded={children ? isOpen : undefined}
        title={item.patternId && label} // people name these, so they may be cut
        onClick={handlers.onChoose}
      >
        <span className="cut">{label}</span>
        {children && <Icon name="next" />}
      </button>
      {isOpen && (
        <div className="menu__sub" popover="manual" ref={popup}>
          <ul className="menu" role="menu" aria-label={label}>
            {children}
          </ul>
        </div>
      )}
    </li>
  );
}
