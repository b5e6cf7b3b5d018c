/** Handlers that open the window of a route with what the caller sent. */
import type { WindowRoute } from '../windows/table.ts';
import { openWindow } from '../windows/open.ts';
import type { Caller } from './handlers.ts';

export const opens =
  (route: WindowRoute) =>
  (argument?: unknown): void =>
    openWindow(route, argument);

/** Its caller waits for an answer. */
export const opensTool = (route: WindowRoute) => (): true => {
  openWindow(route);
  return true;
};

/** The choice goes to the calling window. */
export const opensPicker =
  (route: WindowRoute) =>
  (argument: unknown, opener: Caller): void =>
    openWindow(route, argument, { opener });
