/** The form of the window table: what the host knows of a route before one of its windows is open. */
import type { DesktopWindow } from '../../../platform/desktop/types.ts';

/** What a page is given with its address. Pages take an empty text for a missing one. */
export type Texts = Readonly<Partial<Record<string, string>>>;
export type Size = readonly [width: number, height: number];

/** A value, or how it follows from the request. */
type Given<Request, Value> = Value | Read<Request, Value>;
/** Declared as a method, so that forms with requests of their own stand in one table. */
type Read<Request, Value> = { read(request: Request): Value }['read'];

export interface WindowForm<Request extends Texts = Texts> {
  /** Cleans what the caller sent, of which nothing is sure. Without it the route takes no request. */
  request?: (argument: Record<string, unknown>) => Request;
  title: Given<Request, string>;
  size: Given<Request, Size>;
  minimum: Given<Request, Size>;
  maximum?: Size;
  /** '#f7f8fa' without it. */
  backdrop?: string;
  resizable?: false;
  maximized?: Given<Request, boolean>;
  /** All others belong to the company file that is open: they keep it open, and close with it. */
  isOutsideCompanies?: true;
  /** Stands in the cascade of work windows; the others open in the middle. */
  cascades?: true;
  isInvoice?: true;
  /** Which of the route's windows serves the request; null: a new one every time. Without it there is one. */
  instance?: Read<Request, string | null>;
  /** Other than the main window, or, for a picker, than its opener. */
  owner?: () => DesktopWindow | null;
  /** The address of the page, beside the route. Without it the request itself. */
  query?: Read<Request, Texts | Promise<Texts>>;
  /**
   * What the next request does to the open window before it comes forward: its page loads again or is told, or a new
   * window takes its place. Without it the window stays as it is.
   */
  again?: 'reload' | 'replace' | Tell<Request>;
  /** The open window also takes the size that belongs to the next request. */
  resizedAgain?: true;
  /** After its window has closed, one is made in the background for the next request. */
  preparedAgain?: true;
  /** Runs when the user first sees it. */
  shown?: Tell<Request>;
  closed?: () => unknown;
  /** The user has closed it, and the next window doesn't have the keyboard yet. */
  left?: (opener: DesktopWindow | null) => unknown;
  /** Another window has asked for it: the one that asked before still waits. */
  takenOver?: (before: DesktopWindow) => unknown;
}
type Tell<Request> = { tell(window: DesktopWindow, request: Request): unknown }['tell'];

/** One row of the table; its functions know the request's fields. */
export const defineWindow = <Request extends Texts>(form: WindowForm<Request>): WindowForm => form;
