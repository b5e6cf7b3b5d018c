/** `localStorage` of the pages: one list for all windows, kept by the host. */

import type { Place } from './sides.ts';

export function createStorage(place: Place): Storage {
  const list = place.storage;
  const storage: Storage = {
    get length() {
      return list.size;
    },
    key: (index) => [...list.keys()][index] ?? null,
    getItem: (key) => list.get(String(key)) ?? null,
    setItem: (key, value) => place.store(String(key), String(value)),
    removeItem: (key) => place.store(String(key), null),
    clear: () => place.store(null, null),
  };
  return storage;
}
