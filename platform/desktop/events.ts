/** Listeners and their order: what is raised at once, and what waits for the end of the running code. */

export interface Events<Map> {
  on<E extends keyof Map>(event: E, listener: (e: Map[E]) => void): () => void;
  /** Inside the call. A listener that fails neither stops the others nor the caller. */
  raise<E extends keyof Map>(event: E, e: Map[E]): void;
  /** After the running code and before any timer, in the order of the calls; only while `wanted` still holds. */
  raiseLater<E extends keyof Map>(event: E, e: Map[E], wanted?: () => boolean): void;
}

export function createEvents<Map>(): Events<Map> {
  const listeners: { [E in keyof Map]?: Set<{ call: (e: Map[E]) => void }> } = {};
  const events: Events<Map> = {
    on(event, listener) {
      const entry = { call: listener };
      (listeners[event] ??= new Set()).add(entry);
      return () => void listeners[event]?.delete(entry);
    },
    raise(event, e) {
      for (const listener of [...(listeners[event] ?? [])]) {
        try {
          listener.call(e);
        } catch (error) {
          queueMicrotask(() => {
            throw error;
          });
        }
      }
    },
    raiseLater(event, e, wanted) {
      queueMicrotask(() => {
        if (wanted?.() ?? true) events.raise(event, e);
      });
    },
  };
  return events;
}
