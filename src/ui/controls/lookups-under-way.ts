/** What fields of this page still look up, or have asked a picker for: a save waits for it. */

const underWay = new Set<Promise<unknown>>();

export function noteLookup(lookup: Promise<unknown>): void {
  underWay.add(lookup);
  void lookup.finally(() => underWay.delete(lookup));
}

export async function settleLookups(): Promise<void> {
  while (underWay.size > 0) await Promise.all(underWay);
}
