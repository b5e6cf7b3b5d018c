/** How a typed text becomes a material, and what follows from it for its line. */

import type { MaterialPickerSelection } from '../../../contract/application.ts';
import type { MaterialCard } from '../../../contract/records.ts';
import {
  INVOICE_OPTIONAL_COLUMNS,
  type OptionalColumnId,
} from '../../../shared/documents/document-vocabulary.ts';
import { isoToDisplayDate, readTypedDate } from '../../../shared/dates.ts';
import { getReturnedShare } from '../../../shared/documents/returned-lines.ts';
import { formatAmountFixed2, formatRateText } from '../../../shared/formats.ts';
import { findLookupMatches, findMeantMatch, normalizeKey } from '../../../shared/lookup.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { defaultUnitName } from '../../../shared/stock/materials.ts';
import { cleanText } from '../../../shared/values.ts';
import type { EntryColumn } from '../../kits/entry-grid/entry-grid.tsx';
import type { RowChange } from '../../kits/entry-grid/entry-rows.ts';
import { hasProperty, type GridLine, type InvoicePattern } from './invoice-form.ts';

const searchedIn: readonly ((material: MaterialCard) => unknown)[] = [
  ({ materialName }) => materialName,
  ({ materialNumber }) => materialNumber,
  ({ barcodes }) => barcodes.join(' '),
  ({ groupName }) => groupName,
  ({ unitName }) => unitName,
  ({ unit2Name }) => unit2Name,
  ({ unit3Name }) => unit3Name,
];

/** A full number or barcode means its material, even where others contain it. */
export function findMeantMaterial(materials: readonly MaterialCard[], text: string): MaterialCard | null {
  const wanted = normalizeKey(text);
  const exact = materials.find(
    ({ materialNumber, barcodes }) =>
      normalizeKey(materialNumber) === wanted || barcodes.some((barcode) => normalizeKey(barcode) === wanted),
  );
  if (exact) return exact;
  const matches = findLookupMatches(materials, text, searchedIn);
  return findMeantMatch(matches, text, searchedIn)?.record ?? null;
}

export const findMaterialOfLine = (
  materials: readonly MaterialCard[],
  { item, materialId }: Pick<GridLine, 'item' | 'materialId'>,
): MaterialCard | undefined =>
  materials.find(({ id }) => materialId !== '' && String(id) === materialId) ??
  materials.find(({ materialName }) => normalizeKey(materialName) === normalizeKey(item));

/** The line with its material. Read with a barcode scanner, a material that is there already counts one more. */
export function withMaterial(
  line: GridLine,
  material: MaterialPickerSelection | MaterialCard,
  pattern: InvoicePattern | null,
): RowChange<GridLine> {
  const item = cleanText(material.materialName) || line.item;
  const fields = {
    item,
    materialId: String(material.id),
    unit: defaultUnitName(material) || line.unit,
    secondUnit: material.unit2Name || line.secondUnit,
    thirdUnit: material.unit3Name || line.thirdUnit,
    category: material.groupName || line.category,
  };
  if (!hasProperty(pattern, 'barcodeInvoice')) return fields;
  return (lines) => {
    const other = lines.find(
      ({ id, item: held, quantity }) =>
        id !== line.id && normalizeKey(held) === normalizeKey(item) && cleanNumber(quantity) > 0,
    );
    return lines.map((row) => {
      if (row.id === other?.id) return { ...row, quantity: formatRateText(cleanNumber(row.quantity) + 1) };
      if (row.id !== line.id) return row;
      return other ? { ...row, item: '', unit: '' } : { ...row, ...fields };
    });
  };
}

/** What a part of a returned line brings back beside it. */
function withShare({ whole }: GridLine, quantity: string): Partial<GridLine> {
  if (!whole) return {};
  const { giftQuantity, discountValue, additionValue } = getReturnedShare(whole, cleanNumber(quantity));
  const text = (amount: number) => (amount ? String(amount) : '');
  return {
    giftQuantity: text(giftQuantity),
    discountValue: text(discountValue),
    additionValue: text(additionValue),
  };
}

/** The same quantity in the material's other units. */
export function withQuantity(line: GridLine, quantity: string, material: MaterialCard | undefined) {
  if (!material) return { quantity, ...withShare(line, quantity) };
  const { unit2Name, unit3Name, unit2Factor, unit3Factor } = material;
  const factorOf = (factor: string) => Math.max(cleanNumber(factor), 1);
  const isUnit = (name: string) => name !== '' && normalizeKey(name) === normalizeKey(line.unit);
  const factor = isUnit(unit2Name) ? factorOf(unit2Factor) : isUnit(unit3Name) ? factorOf(unit3Factor) : 1;
  const inFirstUnit = cleanNumber(quantity) * factor;
  return {
    quantity,
    ...withShare(line, quantity),
    ...(unit2Name && {
      secondUnit: unit2Name,
      secondQuantity: formatRateText(inFirstUnit / factorOf(unit2Factor)),
    }),
    ...(unit3Name && {
      thirdUnit: unit3Name,
      thirdQuantity: formatRateText(inFirstUnit / factorOf(unit3Factor)),
    }),
  };
}

/** A typed total sets the price that leads to it. */
export function withLineTotal({ quantity, price }: GridLine, text: string): Partial<GridLine> | undefined {
  if (text.trim() === '') return undefined;
  const count = cleanNumber(quantity);
  const total = Math.max(0, cleanNumber(text));
  const next = {
    quantity: count > 0 ? quantity : '1',
    price: formatRateText(total / (count > 0 ? count : 1), 10),
  };
  return next.quantity === quantity && next.price === price ? undefined : next;
}

const DEFAULT_FIELDS = ['item', 'quantity', 'unit', 'unitPrice', 'total'];

export const visibleFieldsOf = (pattern: InvoicePattern | null): readonly string[] =>
  pattern?.visibleFields.length ? pattern.visibleFields : DEFAULT_FIELDS;

const isOptional = (field: string): field is OptionalColumnId => field in INVOICE_OPTIONAL_COLUMNS;

interface LineWork {
  /** What the typed text means. Opens the picker where that isn't clear. */
  findMaterial: (line: GridLine, text: string) => ReturnType<NonNullable<EntryColumn<GridLine>['leave']>>;
  materialOf: (line: GridLine) => MaterialCard | undefined;
  /** Computed for the whole invoice. */
  netsOf: (line: GridLine) => { itemNet: number; itemTaxNet: number } | undefined;
}

const formatted = (field: keyof GridLine, decimals?: number) => (_: GridLine, text: string) =>
  ({ [field]: formatRateText(text, decimals) }) as Partial<GridLine>;

const lineTotal = ({ quantity, price }: GridLine): string =>
  quantity || price ? formatAmountFixed2(Math.max(0, cleanNumber(quantity) * cleanNumber(price))) : '';

function optionalColumn(field: OptionalColumnId, { netsOf }: LineWork): EntryColumn<GridLine> {
  const {
    key,
    label,
    width,
    ...more
  }: { key: keyof GridLine; label: string; width: number; type?: string; readOnly?: true } =
    INVOICE_OPTIONAL_COLUMNS[field];
  const column = { id: key, label, width };
  if (key === 'itemNet' || key === 'itemTaxNet') {
    const shown = (line: GridLine) => (line.item ? formatAmountFixed2(netsOf(line)?.[key]) : '');
    return { ...column, kind: 'num', text: shown };
  }
  const text = (line: GridLine) => String(line[key]);
  if (more.readOnly) return { ...column, kind: 'num', text };
  const type = (_: GridLine, typed: string) => ({ [key]: typed }) as Partial<GridLine>;
  if (more.type === 'date') {
    return {
      ...column,
      kind: 'code',
      text: (line) => isoToDisplayDate(line[key]),
      leave: (_, typed) => ({ [key]: readTypedDate(typed) }) as Partial<GridLine>,
    };
  }
  return {
    ...column,
    text,
    type,
    ...(more.type === 'number' && { kind: 'num' as const, leave: formatted(key) }),
  };
}

export function lineColumns(pattern: InvoicePattern | null, work: LineWork): EntryColumn<GridLine>[] {
  const visible = visibleFieldsOf(pattern);
  const columns: (EntryColumn<GridLine> & { field?: string })[] = [
    {
      id: 'item',
      label: 'المادة',
      text: ({ item }) => item,
      // Another material comes back from another line.
      type: (_, item) => ({ item, materialId: '', sourceLineId: '', whole: undefined }),
      leave: (line, text) => (text.trim() === '' ? undefined : work.findMaterial(line, text)),
      isStop: true,
      leastWidth: 180,
    },
    { id: 'unit', label: 'الوحدة', width: 76, text: ({ unit }) => unit, type: (_, unit) => ({ unit }) },
    {
      id: 'quantity',
      label: 'الكمية',
      kind: 'num',
      width: 80,
      text: ({ quantity }) => quantity,
      type: (line, quantity) => withQuantity(line, quantity, work.materialOf(line)),
      leave: formatted('quantity'),
      isStop: true,
    },
    {
      id: 'unitPrice',
      label: 'سعر الوحدة',
      kind: 'num',
      width: 100,
      text: ({ price }) => formatRateText(price, 5),
      type: (_, price) => ({ price }),
      leave: formatted('price', 10),
      isStop: true,
    },
  ];
  const total: EntryColumn<GridLine> = {
    id: 'total',
    label: 'الإجمالي',
    kind: 'num',
    width: 112,
    text: lineTotal,
    leave: withLineTotal,
  };
  return [
    ...columns.filter(({ id }) => visible.includes(id)),
    ...visible.filter(isOptional).map((field) => optionalColumn(field, work)),
    ...(visible.includes('total') ? [total] : []),
  ];
}
