/** The page's way to the host. Every member may be missing, and a page goes on without it. */

import { useEffect, useEffectEvent } from 'react';
import { flushSync } from 'react-dom';
import type { Bridge, BridgeEvents, BridgeRequests, EventName, RequestName } from '../contract/bridge.ts';
import type { AnswerOf, ArgumentOf, PayloadOf } from '../contract/forms.ts';

declare global {
  var morvaneWindow: Bridge | undefined;
}

/** `bridge().listWarehouseCards?.()`: no answer when the page runs without the member. */
export const bridge = (): Bridge => globalThis.morvaneWindow ?? {};

type Answer<Name extends RequestName> = AnswerOf<BridgeRequests[Name]>;
type NoAnswer = { ok: false; error?: string };
type ResultName = { [Name in RequestName]: Answer<Name> extends { ok: boolean } ? Name : never }[RequestName];

/**
 * Asks for a result. A missing member counts as a failure without a text, a request that fails as one with its
 * message, so a page tests `ok` alone: `if (!answer.ok) setStatus(describeFailure(answer.error, 'تعذر حفظ العملة'))`.
 */
export async function ask<Name extends ResultName>(
  name: Name,
  ...argument: ArgumentOf<BridgeRequests[Name]> extends void ? [] : [ArgumentOf<BridgeRequests[Name]>]
): Promise<NoAnswer extends Answer<Name> ? Answer<Name> : Answer<Name> | NoAnswer> {
  const member = bridge()[name] as ((...argument: unknown[]) => Promise<Answer<Name>>) | undefined;
  const answer = await member?.(...argument).catch((error: unknown): NoAnswer => ({
    ok: false,
    error: error instanceof Error ? error.message : String(error),
  }));
  return (answer ?? { ok: false }) as NoAnswer extends Answer<Name> ? Answer<Name> : Answer<Name> | NoAnswer;
}

/**
 * Listens for as long as the component is shown; the listener always sees the latest state. What it changes is drawn at
 * once: the user's next key must not meet the state from before.
 */
export function useHostEvent<Name extends EventName>(
  name: Name,
  listener: (payload: PayloadOf<BridgeEvents[Name]>) => void,
): void {
  const heard = useEffectEvent(listener);
  useEffect(() => {
    const subscribe = bridge()[name] as ((listener: typeof heard) => () => void) | undefined;
    return subscribe?.((payload) => flushSync(() => heard(payload)));
  }, [name]);
}
