/** What a window has read and other windows change. */

import { useEffect, useEffectEvent, useRef } from 'react';
import type { WindowDocumentKind } from '../../shared/documents/document-kinds.ts';
import { useHostEvent } from '../bridge.ts';

/**
 * Reads at once, and again whenever a record of these kinds is saved or deleted. Changes that come during a read share
 * the next one.
 */
export function useFollowedRead(
  kinds: readonly WindowDocumentKind[],
  read: () => Promise<void>,
): () => Promise<void> {
  const running = useRef<{ isOutdated: boolean } | null>(null);
  const readNow = async (): Promise<void> => {
    if (running.current) return void (running.current.isOutdated = true);
    const run = (running.current = { isOutdated: false });
    await read();
    running.current = null;
    if (run.isOutdated) await readNow();
  };
  const readFirst = useEffectEvent(readNow);
  useEffect(() => void readFirst(), []);
  useHostEvent('onAccountingDocumentsChanged', ({ documentType }) => {
    if (kinds.some((kind) => kind === documentType)) void readNow();
  });
  return readNow;
}
