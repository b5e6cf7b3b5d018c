/**
 * Under what a stored invoice or opening stock is corrected. What it comes to, and what it does in books, stock, costs and
 * profits, doesn't follow what the firm's patterns say by now.
 */

import type { InvoicePolicyHeader } from '../../../contract/invoice-records.ts';
import { profitProperties } from '../../../shared/documents/document-patterns.ts';
import {
  INVOICE_PATTERN_PROPERTY_GROUPS,
  type InvoicePropertyId,
} from '../../../shared/documents/invoice-properties.ts';
import type { InvoicePattern } from './stock-line.ts';

type GroupId = (typeof INVOICE_PATTERN_PROPERTY_GROUPS)[number]['id'];

export const propertiesOf = (...groups: GroupId[]): InvoicePropertyId[] =>
  INVOICE_PATTERN_PROPERTY_GROUPS.filter(({ id }) => groups.includes(id)).flatMap(({ properties }) =>
    properties.map(({ id }) => id),
  );

const MODES = {
  journal: { none: 'noJournalEntry', automatic: 'autoJournalEntry', manual: '' },
  inventory: { none: 'noWarehouseTransfer', automatic: 'autoWarehouseTransfer', manual: '' },
} as const;

/** Beside the copy of its pattern a document says this itself. */
const SAID_ITSELF: readonly InvoicePropertyId[] = [
  ...(['noJournalEntry', 'autoJournalEntry', 'noWarehouseTransfer', 'autoWarehouseTransfer'] as const),
  ...(['showPriceOffer', 'affectsAverageCost', 'affectsProfit'] as const),
];

interface StoredDocument extends Pick<
  InvoicePolicyHeader,
  | 'patternSnapshot'
  | 'taxRate'
  | 'documentStatus'
  | 'journalMode'
  | 'inventoryMode'
  | 'affectsAverageCost'
  | 'affectsProfit'
> {
  partyAccountId?: number | '';
}

/** For the rest its copy holds, also one without a name. */
export function propertiesAsStored(document: StoredDocument): string[] {
  const { patternSnapshot, journalMode, inventoryMode, affectsAverageCost, affectsProfit } = document;
  const copied = patternSnapshot.invoiceProperties;
  const posting =
    document.documentStatus === 'quotation'
      ? ['showPriceOffer']
      : [MODES.journal[journalMode], MODES.inventory[inventoryMode]].filter(Boolean);
  // Before there were patterns, what was given off and added counted in profits, and not in costs.
  const ofProfit = copied.includes('affectsProfit') ? ['affectsProfit'] : profitProperties;
  return [
    ...copied.filter((property) => !SAID_ITSELF.includes(property)),
    ...posting,
    ...(affectsAverageCost ? ['affectsAverageCost'] : []),
    ...(affectsProfit ? ofProfit : []),
  ];
}

const DECISIVE: readonly string[] = [
  ...propertiesOf('taxes', 'discounts', 'profit', 'journal', 'warehouseTransfer'),
  ...['showPriceOffer', 'affectsAverageCost', 'discountsAffectCost', 'additionsAffectCost'],
];

/** `lent` is the pattern that a document without a copy names, or the ordinary one. It says what that is shown with. */
export function patternAsStored(
  document: StoredDocument,
  lent: InvoicePattern | null,
): InvoicePattern | null {
  const { patternSnapshot, partyAccountId } = document;
  const taxRate = document.taxRate || patternSnapshot.taxRate;
  if (patternSnapshot.id) return { ...patternSnapshot, taxRate, usual: lent?.usual };
  if (!lent) return null;
  const { accounts, accountIds, invoiceProperties } = patternSnapshot;
  // Who is named stays in the books.
  const decided = partyAccountId ? [...DECISIVE, 'hideCustomerAccount'] : DECISIVE;
  const others = lent.invoiceProperties.filter((property) => !decided.includes(property));
  return {
    ...lent,
    ...{ taxRate, accounts, accountIds },
    invoiceProperties: [...(invoiceProperties.length > 0 ? [] : others), ...propertiesAsStored(document)],
  } as InvoicePattern;
}
