/** Lines with materials and quantities while they are typed, and what their document's pattern says. Cells are texts. */

import type { InvoiceLineDetails } from '../../../contract/invoice-records.ts';
import type { DocumentPattern } from '../../../shared/documents/document-patterns.ts';
import { INVOICE_OPTIONAL_COLUMNS } from '../../../shared/documents/document-vocabulary.ts';
import type { InvoicePatternSnapshot } from '../../../shared/documents/invoice-calculation.ts';
import type { InvoicePropertyId } from '../../../shared/documents/invoice-properties.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { cleanText } from '../../../shared/values.ts';

/** The pattern of the company, or the copy that a stored document was saved with. */
export type InvoicePattern = DocumentPattern | InvoicePatternSnapshot;

export const hasProperty = (pattern: InvoicePattern | null, property: InvoicePropertyId): boolean =>
  (pattern?.invoiceProperties as readonly string[] | undefined)?.includes(property) ?? false;

export const visibleFieldsOf = (
  pattern: InvoicePattern | null,
  otherwise: readonly string[],
): readonly string[] => (pattern?.visibleFields.length ? pattern.visibleFields : otherwise);

export interface MaterialLine {
  id: number;
  item: string;
  unit: string;
  quantity: string;
  materialId: string;
}

/** With the columns that patterns can add. */
export interface StockLine extends MaterialLine, Record<keyof InvoiceLineDetails, string> {}

const DETAILS = [
  ...Object.values(INVOICE_OPTIONAL_COLUMNS).map(({ key }) => key),
  'warehouseId',
  'costCenterId',
  'barcode',
] as const;

const textOf = (value: unknown): string => (value === 0 ? '' : cleanText(value));

export const detailTexts = (line: Partial<InvoiceLineDetails> = {}) =>
  Object.fromEntries(DETAILS.map((key) => [key, textOf(line[key])])) as Record<
    keyof InvoiceLineDetails,
    string
  >;

export const blankMaterialLine = (id: number): MaterialLine => ({
  id,
  item: '',
  unit: '',
  quantity: '',
  materialId: '',
});

export const isMaterialBegun = ({ item, unit, quantity }: MaterialLine): boolean =>
  [item, unit, quantity].some((text) => cleanText(text) !== '');

export const isFilled = ({ item, quantity }: Pick<MaterialLine, 'item' | 'quantity'>): boolean =>
  cleanText(item) !== '' && cleanNumber(quantity) > 0;
