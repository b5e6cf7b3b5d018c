/** What the host tells one window. All other events go through `sendEvent`, which knows who listens. */
import type { DesktopWindow } from '../../../platform/desktop/types.ts';
import type { BridgeEvents, EventName } from '../../contract/bridge.ts';
import type { PayloadOf } from '../../contract/forms.ts';
import { findChildWindow } from './children.ts';

/** False, and never an error, when nobody is there to hear it. */
export const sendWindowMessage = <Name extends EventName>(
  window: DesktopWindow | null,
  event: Name,
  payload: PayloadOf<BridgeEvents[Name]>,
): boolean => window?.send(event, payload) ?? false;

/** Asks an open window for another record. A page that is still loading gets the latest request once it listens. */
export function sendOpenRequest<Name extends EventName>(
  window: DesktopWindow,
  event: Name,
  payload: PayloadOf<BridgeEvents[Name]>,
): void {
  const child = findChildWindow(window);
  const send = () => void sendWindowMessage(window, event, payload);
  if (child && !child.ready) child.waitingMessage = send;
  else send();
}
