/**
 * The eight main menus. Their rows are drawn by a window of their own, which never takes the keyboard: it stays here,
 * and every key that leads to another row shows the menu again with that row marked.
 */

import { useEffect, useEffectEvent, useRef, useState, type KeyboardEvent } from 'react';
import type { DocumentPattern } from '../../shared/documents/document-patterns.ts';
import { bridge, useHostEvent } from '../bridge.ts';
import { readingStep } from '../controls/keys.ts';
import { isTopMenuEnabled, runMenuAction } from './menu-actions.ts';
import { itemAt, rowAfterKey, type MarkedRow } from './menu-keys.ts';
import { FILE_MENU, MAIN_MENU_BAR, menuItems, type MenuItem } from './menus.ts';

const MENU_WIDTH = 176;
/** Longer menus scroll. */
const LARGEST_MENU_HEIGHT = 380;

interface OpenMenu {
  label: string;
  marked: MarkedRow;
}

export type MenuBarState = ReturnType<typeof useMenuBar>;

export function useMenuBar(hasActiveCompany: boolean, patterns: readonly DocumentPattern[]) {
  const bar = useRef<HTMLElement>(null);
  const [current, setCurrent] = useState(FILE_MENU);
  const [open, setOpen] = useState<OpenMenu | null>(null);

  const close = () => {
    if (!open) return;
    setOpen(null);
    void bridge().closeMenuOverlay?.();
  };

  const show = async (label: string, marked: MarkedRow = []) => {
    setCurrent(label);
    setOpen({ label, marked });
    const items = menuItems(label, patterns);
    const submenus = items.map(({ children = [] }) => children.length);
    const { x, y, width, height } = buttonOf(bar.current, label)!.getBoundingClientRect();
    const isShown = await bridge()
      .openMenuOverlay?.({
        menu: label,
        rect: { x, y, width, height },
        width: MENU_WIDTH,
        height: Math.min(LARGEST_MENU_HEIGHT, Math.max(1, items.length) * 34 + 12),
        hasSubmenu: submenus.some(Boolean),
        submenuItemCount: Math.max(0, ...submenus),
        hasActiveCompany,
        customInvoicePatterns: [...patterns],
        markedRow: marked,
      })
      .catch(() => false);
    if (!isShown) setOpen((now) => (now?.label === label ? null : now));
  };

  useHostEvent('onMenuOverlayClosed', () => setOpen(null));

  const leaveDisabledMenus = useEffectEvent(() => {
    if (current !== FILE_MENU) setCurrent(FILE_MENU);
    if (open && open.label !== FILE_MENU) close();
  });
  useEffect(() => {
    if (!hasActiveCompany) leaveDisabledMenus();
  }, [hasActiveCompany]);

  // The key that leads to the menus in every program of the desktop, each time to the first one: fingers learn the way.
  const focusBar = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== 'F10' || event.shiftKey || event.ctrlKey || event.altKey) return;
    event.preventDefault();
    close();
    setCurrent(FILE_MENU);
    buttonOf(bar.current, FILE_MENU)?.focus();
  });
  useEffect(() => {
    const listener = (event: globalThis.KeyboardEvent) => focusBar(event);
    addEventListener('keydown', listener);
    return () => removeEventListener('keydown', listener);
  }, []);

  return { bar, current, open, hasActiveCompany, patterns, setCurrent, show, close };
}

const buttonOf = (bar: HTMLElement | null, label: string) =>
  bar?.querySelector<HTMLButtonElement>(`[data-menu="${label}"]`);

export function MenuBar({ menus }: { menus: MenuBarState }) {
  const { bar, current, open, hasActiveCompany, patterns, setCurrent, show, close } = menus;
  const items = open ? menuItems(open.label, patterns) : [];

  const choose = (item: MenuItem) => {
    runMenuAction(item, { hasActiveCompany });
    close();
  };

  const moveTo = (label: string) => {
    buttonOf(bar.current, label)?.focus();
    if (open) void show(label);
    else setCurrent(label);
  };

  /** False: the key means nothing here. */
  const handleKey = (key: string): boolean => {
    const marked = open?.marked ?? [];
    const isChoice = key === 'Enter' || key === ' ';
    if (!open) {
      if (isChoice || key === 'ArrowDown' || key === 'ArrowUp') {
        const first = key === 'ArrowUp' ? 'End' : 'Home';
        void show(current, rowAfterKey(menuItems(current, patterns), [], first, hasActiveCompany) ?? []);
        return true;
      }
    } else {
      const item = itemAt(items, marked);
      const next = rowAfterKey(
        items,
        marked,
        isChoice && item?.children ? 'ArrowLeft' : key,
        hasActiveCompany,
      );
      if (next) void show(open.label, next);
      else if (key === 'Escape' && marked.length > 1) void show(open.label, marked.slice(0, 1));
      else if (key === 'Escape' || (isChoice && !item)) close();
      else if (isChoice && item) choose(item);
      if (next || isChoice || key === 'Escape') return true;
    }
    const step = readingStep(key);
    if (step === 0) return false;
    const enabled = MAIN_MENU_BAR.filter((menu) => isTopMenuEnabled(menu, hasActiveCompany));
    moveTo(enabled.at((enabled.indexOf(current) + step) % enabled.length)!);
    return true;
  };

  const handleKeyDown = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    if (event.key === 'Tab') close();
    else if (handleKey(event.key)) {
      event.preventDefault();
      event.stopPropagation();
    }
  };

  return (
    <nav className="menubar" aria-label="القائمة الرئيسية" ref={bar} onKeyDown={handleKeyDown}>
      {MAIN_MENU_BAR.map((label) => (
        <button
          key={label}
          type="button"
          className="menubar__item"
          data-menu={label}
          aria-haspopup="menu"
          aria-expanded={open?.label === label}
          tabIndex={label === current ? 0 : -1}
          disabled={!isTopMenuEnabled(label, hasActiveCompany)}
          onClick={(event) => {
            event.stopPropagation(); // a click elsewhere in the shell closes its menu
            if (open?.label === label) close();
            else void show(label);
          }}
        >
          {label}
        </button>
      ))}
      {/* The rows stand in a window without the focus, so the marked one is read out from here. */}
      <span className="unseen" role="status">
        {open && itemAt(items, open.marked)?.label}
      </span>
    </nav>
  );
}
