/** The child windows: every screen but the main shell stands in one. Here is what the host knows of each. */
import type { DesktopWindow } from '../../../platform/desktop/types.ts';
import type { WindowRoute } from '../../contract/screens.ts';
import { state } from '../state.ts';

export interface ChildWindow {
  readonly window: DesktopWindow;
  readonly route: WindowRoute;
  /** Tells windows of one route apart: the report type, for example. Null: nobody asks for this window again. */
  readonly instance: string | null;
  /** Database of the company file in which it was opened. Null: it belongs to none. */
  readonly company: string | null;
  readonly cascades: boolean;
  /** Closing it asks when changes are not saved. */
  readonly isInvoice: boolean;
  /** For a picker: who waits for the choice. */
  opener: DesktopWindow | null;
  /** For a card that was opened in a picker, to add what the picker lacked. */
  picker: DesktopWindow | null;
  /** Somebody asked to see it. A window prepared in the background waits for that. */
  wanted: boolean;
  /** Its page has drawn its content and listens. */
  ready: boolean;
  /** The close has begun: whoever asks for the route from now on gets a new window. */
  closing: boolean;
  unsaved: boolean;
  /** The latest request for a record that came while the page was loading. */
  waitingMessage: (() => void) | null;
  /** Whoever waits for it learns that the user has closed it. */
  left: (() => void) | null;
  readonly readyListeners: Set<() => void>;
}

const children = new Map<DesktopWindow, ChildWindow>();

export function addChildWindow(child: ChildWindow): void {
  children.set(child.window, child);
}

export function removeChildWindow(child: ChildWindow): void {
  children.delete(child.window);
}

export const findChildWindow = (window: DesktopWindow | null): ChildWindow | null =>
  (window && children.get(window)) ?? null;

/** Those that are not closing, in the order in which they were made. */
export const getChildWindows = (): ChildWindow[] => [...children.values()].filter((child) => !child.closing);

/** The open window of a route, if any: `getOpenWindow('currency-rates')`. */
export const getOpenWindow = (route: WindowRoute, instance = ''): DesktopWindow | null =>
  getChildWindows().find((child) => child.route === route && child.instance === instance)?.window ?? null;

/** All open windows of these routes. */
export const getOpenWindows = (...routes: WindowRoute[]): DesktopWindow[] =>
  getChildWindows()
    .filter((child) => routes.includes(child.route))
    .map((child) => child.window);

/** Also those that are prepared in the background. */
export const getCompanyWindows = (): ChildWindow[] =>
  getChildWindows().filter(({ company }) => company !== null);

/** They keep the company file open, docked ones too. */
export const getWorkWindows = (): ChildWindow[] => getCompanyWindows().filter(({ wanted }) => wanted);

export const isOnScreen = (window: DesktopWindow): boolean =>
  window.visible && !window.minimized && !children.get(window)?.closing;

/** A picker stands above the window that opened it, everything else above the main window. */
export const getSourceWindowParent = (opener: DesktopWindow | null): DesktopWindow | null =>
  opener && !opener.destroyed ? opener : state.mainWindow;
