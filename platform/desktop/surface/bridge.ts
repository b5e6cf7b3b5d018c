/** The page's bridge to the host: one real member for each request and event, so that an unknown name finds nothing. */

import { fromParts } from '../parts.ts';
import type { BridgeMembers } from '../protocol.ts';
import { afterThis } from './after-this.ts';
import type { Place } from './sides.ts';

const pause = () => new Promise<void>(afterThis);

type Listener = (...payload: unknown[]) => void;

export function createBridge(members: BridgeMembers, place: Place, subscribed: () => void) {
  const pending = new Map<number, { done(value: unknown): void; fail(error: Error): void }>();
  const listeners = new Map<string, Set<{ call: Listener }>>();
  const kinds = new Map(members.events.map(([name, as]) => [name, as] as const));
  let last = 0;

  const request = (name: string, argument: unknown) =>
    new Promise((done, fail) => {
      const data = JSON.stringify(argument) ?? '';
      pending.set(++last, { done, fail });
      place.request(last, name, data);
    });

  const subscribe = (name: string, call: Listener) => {
    const entry = { call };
    const all = listeners.get(name) ?? new Set();
    listeners.set(name, all.add(entry));
    subscribed();
    return () => void all.delete(entry);
  };

  const bridge: Record<string, unknown> = {};
  for (const [name, args, as] of members.requests) {
    bridge[name] = (argument: unknown) =>
      request(name, args === 0 ? undefined : as === 'boolean' ? Boolean(argument) : argument);
  }
  for (const [name] of members.events) bridge[name] = (listener: Listener) => subscribe(name, listener);

  return {
    bridge: Object.freeze(bridge),
    event(name: string, data: string) {
      const as = kinds.get(name);
      for (const listener of [...(listeners.get(name) ?? [])]) {
        // Each listener gets a copy of its own: one that changes it must not reach the next.
        const payload: unknown = data === '' ? undefined : JSON.parse(data);
        try {
          if (as === 'none') listener.call();
          else listener.call(as === 'boolean' ? Boolean(payload) : payload);
        } catch (error) {
          reportError(error);
        }
      }
    },
    answer(number: number, failed: boolean, data: string) {
      const waiting = pending.get(number);
      pending.delete(number);
      const value = fromParts(data, pause);
      if (!failed) return waiting?.done(value);
      const { message, code } = value as { message: string; code?: string };
      waiting?.fail(Object.assign(new Error(message), code == null ? {} : { code }));
    },
  };
}
