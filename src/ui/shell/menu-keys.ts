/** The way of the keyboard through an open menu. */

import { readingStep } from '../controls/keys.ts';
import { isMenuActionEnabled } from './menu-actions.ts';
import type { MenuItem } from './menus.ts';

/** Index of the marked row, then that of the row in its submenu (-1: none there can be chosen). Empty: no row yet. */
export type MarkedRow = readonly number[];

export const itemAt = (items: readonly MenuItem[], [row = -1, subRow]: MarkedRow): MenuItem | undefined =>
  subRow === undefined ? items[row] : items[row]?.children?.[subRow];

/** The row that a key leads to; null when the key leads out of the menu, or nowhere. Disabled rows are passed over. */
export function rowAfterKey(
  items: readonly MenuItem[],
  marked: MarkedRow,
  key: string,
  hasActiveCompany: boolean,
): MarkedRow | null {
  const [row, subRow] = marked;
  const isInSubmenu = row !== undefined && subRow !== undefined;
  const list = (isInSubmenu ? items[row]?.children : items) ?? [];
  const parent = isInSubmenu ? [row] : [];

  const enabledRows = (rows: readonly MenuItem[]) =>
    rows.flatMap((item, index) => (isMenuActionEnabled(item, hasActiveCompany) ? [index] : []));
  const rows = enabledRows(list);
  const here = rows.indexOf((isInSubmenu ? subRow : row) ?? -1);
  const to = (position: number): MarkedRow | null => {
    const next = rows.at(position % rows.length);
    return next === undefined ? null : [...parent, next];
  };

  switch (key) {
    case 'ArrowDown':
      return to(here + 1);
    case 'ArrowUp':
      return to(Math.max(here, 0) - 1);
    case 'Home':
      return to(0);
    case 'End':
      return to(-1);
  }
  if (readingStep(key) > 0 && !isInSubmenu) {
    const children = row !== undefined && items[row]?.children;
    return children ? [row, enabledRows(children)[0] ?? -1] : null;
  }
  return isInSubmenu && readingStep(key) < 0 ? parent : null;
}
