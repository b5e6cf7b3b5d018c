/** The document patterns that come with the program, and where a company keeps its own. */
import {
  DOCUMENT_TYPES_BY_GROUP,
  type DocumentPatternGroup,
  type DocumentPatternType,
} from './document-vocabulary.ts';
import { cleanText } from '../values.ts';

export const DOCUMENT_PATTERNS_SETTING_KEY = 'document_patterns_v2';
/** Of earlier releases, still read. */
export const LEGACY_DOCUMENT_PATTERNS_SETTING_KEY = 'document_patterns_v1';
/** Settings with a lower one are migrated when they are read. */
export const DOCUMENT_PATTERN_SETTINGS_VERSION = 7;

/** Pattern id to document type, in the order in which they are shown. */
export const DOCUMENT_PATTERN_SYSTEM_TYPES = {
  purchase: 'purchase',
  sales: 'sales',
  'purchase-return': 'purchaseReturn',
  'sales-return': 'salesReturn',
  'ready-product-in': 'readyProductIn',
  'raw-materials-out': 'rawMaterialsOut',
  'beginning-inventory': 'beginningInventory',
  'ending-inventory': 'endingInventory',
  opening: 'opening',
  receipt: 'receipt',
  payment: 'payment',
  journal: 'journal',
} as const satisfies Record<string, DocumentPatternType>;

type SystemPatternId = keyof typeof DOCUMENT_PATTERN_SYSTEM_TYPES;

export const DOCUMENT_PATTERN_TYPES: ReadonlySet<string> = new Set(
  Object.values(DOCUMENT_PATTERN_SYSTEM_TYPES),
);

export const DOCUMENT_PATTERN_GROUP_BY_TYPE = Object.fromEntries(
  Object.entries(DOCUMENT_TYPES_BY_GROUP).flatMap(([group, types]) =>
    types.map(({ value }) => [value, group as DocumentPatternGroup]),
  ),
) as Record<DocumentPatternType, DocumentPatternGroup>;

export const INVOICE_DOCUMENT_PATTERN_IDS: ReadonlySet<string> = new Set([
  'purchase',
  'sales',
  'purchase-return',
  'sales-return',
] satisfies SystemPatternId[]);

/** The patterns that a company has made itself, as menus offer them: active and with a name. */
export function listCustomDocumentPatterns<
  Pattern extends PatternLike & { group: string; nameAr: string; nameEn: string },
>(settings: { patterns: readonly Pattern[] } | null | undefined, group = ''): Pattern[] {
  return (settings?.patterns ?? []).filter(
    (pattern) =>
      !pattern.isSystem &&
      pattern.isActive &&
      (group === '' || pattern.group === group) &&
      (cleanText(pattern.nameAr) || cleanText(pattern.nameEn)),
  );
}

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
