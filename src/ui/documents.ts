/** What every document window asks the host for, and how it says that a document was saved. */

import {
  isSystemPatternId,
  type DocumentPattern,
  type DocumentPatternType,
} from '../shared/documents/document-patterns.ts';
import {
  currencyOptionsWithBase,
  normalizeCurrencyCode,
  type CurrencyOptions,
} from '../shared/currencies/currencies.ts';
import { learnDecimals } from '../shared/currencies/decimals.ts';
import { findWindowPattern, type LoadedPattern } from '../shared/documents/pattern-settings.ts';
import { ask, bridge } from './bridge.ts';
import { noteLookup } from './controls/lookups-under-way.ts';
import { useChangedRecords } from './kits/followed-read.ts';

/** The company's currencies for a select, the base currency first. Never empty. */
export async function loadCurrencyOptions(fallback = 'USD'): Promise<CurrencyOptions> {
  const [company, answer] = await noteLookup(
    Promise.all([
      bridge()
        .getActiveDatabase?.()
        .catch(() => null),
      ask('listCurrencies'),
    ]),
  );
  if (answer.ok) learnDecimals(answer.currencies);
  const companyCurrency = normalizeCurrencyCode(company?.currencyName, normalizeCurrencyCode(fallback));
  return currencyOptionsWithBase((answer.ok && answer.currencies) || [], companyCurrency);
}

/** The same again whenever somebody adds or renames a currency while the window is shown. */
export const useChangedCurrencies = (take: (options: CurrencyOptions) => void): void =>
  useChangedRecords(['currency'], () => void loadCurrencyOptions().then(take));

/** Null when the pattern is gone or belongs to another type, undefined when the patterns can't be read. */
export async function loadDocumentPattern(
  documentType: DocumentPatternType,
  patternId = '',
): Promise<LoadedPattern | null | undefined> {
  const answer = await noteLookup(ask('getDocumentPatterns'));
  return answer.ok ? findWindowPattern(answer.settings, documentType, patternId) : undefined;
}

/** A firm's own pattern names its windows: what is sold under "عرض سعر" is no sale. What customers get is called as usual. */
export const titleUnder = (pattern: Pick<DocumentPattern, 'id' | 'nameAr'> | null, usual: string): string =>
  (pattern && !isSystemPatternId(pattern.id) && pattern.nameAr.trim()) || usual;

interface MaybeOffline {
  offline?: boolean;
}

export const offlineSaveMessage = (reply: MaybeOffline | null | undefined, text: string): string =>
  reply?.offline ? 'تم الحفظ على هذا الجهاز - بانتظار عودة الاتصال' : text;

export const offlineDeleteMessage = (reply: MaybeOffline | null | undefined, text: string): string =>
  reply?.offline ? 'تم الحذف على هذا الجهاز - بانتظار عودة الاتصال' : text;

/** Goes on when the notice has been read. Without the host's dialog the page shows one of its own. */
export async function notifyDocumentSaved(message: string): Promise<void> {
  const showInHost = bridge().showDocumentSaveSuccess;
  try {
    if (showInHost) return void (await showInHost(message));
  } catch {
    // shown by the page instead
  }
  alert(message);
}
