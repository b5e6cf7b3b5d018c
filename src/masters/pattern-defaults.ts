/** Document patterns propose cards for new documents. Without one of them no document of the pattern could be saved. */
import type { SqlServerClient } from '../data/server/client.ts';
import { readStoredPatterns } from '../settings/stored-patterns.ts';
import {
  patternName,
  systemDocumentPatterns,
  type DocumentPattern,
} from '../shared/documents/document-patterns.ts';
import { wholeNumber } from '../shared/numbers.ts';

/** `card` begins the refusal: "المستودع". `label`: the program's own patterns name accounts by it, until they are stored. */
export async function assertNoPatternProposes(
  client: SqlServerClient,
  card: string,
  id: number,
  proposed: (pattern: DocumentPattern) => readonly string[],
  label = '',
): Promise<void> {
  const { patterns } = await readStoredPatterns(client);
  const own = systemDocumentPatterns().filter(({ id }) => !patterns.some((stored) => stored.id === id));
  const pattern =
    patterns.find((one) => proposed(one).some((cardId) => wholeNumber(cardId) === id)) ??
    own.find(({ accounts }) => label !== '' && Object.values(accounts).includes(label));
  if (!pattern) return;
  throw new Error(`${card} مستخدم في نمط المستندات "${patternName(pattern)}"، لذلك لا يمكن حذفه.`);
}
