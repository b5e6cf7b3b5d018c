/** Document patterns: the kinds of documents that a firm defines for itself. */

import { cleanText } from './values.ts';

interface PatternLike {
  id: string;
  documentType: string;
  isSystem: boolean;
  isActive: boolean;
}

/**
 * With an id the active pattern of that id and type, and never another in its place: the window tells people that
 * their pattern is gone. Without one the pattern that comes with the program.
 */
export function findDocumentPattern<Pattern extends PatternLike>(
  settings: { patterns: readonly Pattern[] } | null | undefined,
  documentType: string,
  patternId: unknown = '',
): Pattern | null {
  const id = cleanText(patternId);
  const isWanted = (pattern: Pattern) =>
    id === '' ? pattern.isSystem : pattern.id === id && pattern.isActive;
  return (
    settings?.patterns.find((pattern) => pattern.documentType === documentType && isWanted(pattern)) ?? null
  );
}
