/** The document patterns as the company file holds them, some perhaps from an older version. */
import type { SqlServerClient } from '../data/server/client.ts';
import {
  DOCUMENT_PATTERNS_SETTING_KEY,
  LEGACY_DOCUMENT_PATTERNS_SETTING_KEY,
  type DocumentPattern,
} from '../shared/documents/document-patterns.ts';
import { readBoundedPatterns } from '../shared/documents/pattern-settings.ts';
import { readCompanySetting, type SettingValue } from './company-settings.ts';

export interface StoredPatterns {
  current: SettingValue | null;
  legacy: SettingValue | null;
  /** A pattern that stands in both counts as the newer one has it. */
  patterns: DocumentPattern[];
}

export async function readStoredPatterns(client: SqlServerClient): Promise<StoredPatterns> {
  const current = await readCompanySetting(client, DOCUMENT_PATTERNS_SETTING_KEY);
  const legacy = await readCompanySetting(client, LEGACY_DOCUMENT_PATTERNS_SETTING_KEY);
  const saved = [...readBoundedPatterns(legacy), ...readBoundedPatterns(current)];
  const byId = new Map(saved.map((pattern) => [pattern.id, pattern]));
  return { current, legacy, patterns: [...byId.values()] };
}
