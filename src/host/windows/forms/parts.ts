/** What rows of the window table share: how a caller's fields are read, and how an open window hears of a request. */
import type { DesktopWindow } from '../../../../platform/desktop/types.ts';
import type { BridgeEvents, EventName } from '../../../contract/bridge.ts';
import type { LookupRoute } from '../../../contract/events.ts';
import type { PayloadOf } from '../../../contract/forms.ts';
import { cleanText } from '../../../shared/values.ts';
import { sendOpenRequest } from '../messages.ts';

type Argument = Record<string, unknown>;
type FieldOf<Name extends string> = Name extends `${infer Field} or ${string}` ? Field : Name;
type Fields<Name extends string> = Record<FieldOf<Name>, string>;

/** These fields as texts, empty where missing: 'accountId or id' reads `id` where there is no `accountId`. */
export const readFields = <Name extends string>(argument: Argument, ...names: Name[]): Fields<Name> =>
  Object.fromEntries(
    names.map((name) => {
      const [field = '', other = field] = name.split(' or ');
      return [field, cleanText(argument[field] ?? argument[other])];
    }),
  ) as Fields<Name>;

/** Only those that say something. */
export const withoutEmpty = <Name extends string>(
  texts: Record<Name, string>,
): Partial<Record<Name, string>> =>
  Object.fromEntries(Object.entries(texts).filter(([, text]) => text !== '')) as Partial<
    Record<Name, string>
  >;

export const flag = (value: unknown): string => (value === true || value === '1' ? '1' : '0');

/** Tells an open window which record to show, unless the request names none. */
export function sendRecordRequest<Name extends EventName>(
  window: DesktopWindow,
  event: Name,
  request: PayloadOf<BridgeEvents[Name]> & object,
): void {
  if (Object.values(request).some((text) => text !== '')) sendOpenRequest(window, event, request);
}

export type LookupOption = 'partyType' | 'newPartyType' | 'title' | 'warehouseName' | 'except' | 'rowKey';

/** A window that searches. Open, it searches for what the next caller wants, also for nothing. */
export const searches = <Option extends LookupOption = never>(route: LookupRoute, ...options: Option[]) => ({
  request: (argument: Argument): Fields<'search' | Option> =>
    readFields<'search' | Option>(argument, 'search', ...options),
  again: (window: DesktopWindow, request: Fields<'search' | Option>): void =>
    sendOpenRequest(window, 'onLookupSearchRequested', { window: route, ...request }),
});
