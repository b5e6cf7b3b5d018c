/**
 * The routes whose screen exists. A menu entry, quick action or hotkey of any other route is disabled, and the host
 * opens no window for it. A new screen adds its routes here.
 */
const screens = new Set([
  'menu-overlay',
  'desktop-shortcuts',
  'quit-confirm',
  'date-picker',

  'provider',
  'open-database',
  'create-files',
  'password',
  'change-password',
  'user-management',
  'active-users',

  'account-card',
  'account-directory',
  'account-picker',
  'party-card',
  'warehouse-card',
  'warehouse-directory',
  'warehouse-picker',
]);

export const hasScreen = (route: string): boolean => screens.has(route);
