/** What typed texts in an invoice's lines mean, and what a material cost the last time. */

import { useEffect, useEffectEvent, useRef } from 'react';
import type { MaterialCard } from '../../../contract/records.ts';
import { resolveInvoicePatternPolicy } from '../../../shared/documents/invoice-calculation.ts';
import { formatAmountFixed2 } from '../../../shared/formats.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { ask } from '../../bridge.ts';
import { noteLookup } from '../../controls/lookups-under-way.ts';
import type { OpenDocument } from '../../kits/document/use-document.ts';
import {
  findLineMaterial,
  stockPlace,
  unitFor,
  withMaterial,
  type FoundMaterial,
} from '../../kits/stock-lines/line-materials.ts';
import { hasProperty } from '../../kits/stock-lines/stock-line.ts';
import { isPriceOpen, type GridLine, type InvoiceState } from './invoice-form.ts';
import type { lineColumns } from './invoice-lines.ts';
import type { VariantTraits } from './invoice-variants.ts';

export interface LineMaterials {
  takeMaterial: (line: GridLine, material: FoundMaterial) => Partial<GridLine>;
  findMaterial: Parameters<typeof lineColumns>[1]['findMaterial'];
  /** The price of a line whose unit has changed. */
  priceAgain: (line: GridLine, unitName: string) => void;
  /** Of all lines in which nobody has typed one: another customer pays other prices. */
  priceAllAgain: () => void;
}

/** "السعر 10,000.00 للكيس": nobody knows for which unit it was meant. */
function describePrice({ price }: Pick<GridLine, 'price'>, unitName: string): string {
  const unit = unitName.trim().replace(/^ال/, '');
  const forUnit = /^\p{Script=Arabic}/u.test(unit) ? `لل${unit.replace(/^ل/, '')}` : `للوحدة ${unit}`;
  return `السعر ${formatAmountFixed2(price)} ${unit ? forUnit : ''}`.trim();
}

export function useLineMaterials(
  { form, set, setStatus, latest, forShown }: OpenDocument<InvoiceState>,
  { kind, isCustomerSide }: VariantTraits,
  materials: readonly MaterialCard[],
): LineMaterials {
  /** Where the pattern remembers prices and nobody has typed one, the material's last one for that unit. */
  const asked = useRef(new Map<number, number>());
  const suggestPrice = async (line: GridLine, materialId: string, unitName: string) => {
    const { form } = latest();
    const remembers = isCustomerSide ? 'affectsCustomerPrice' : 'affectsLastPurchasePrice';
    if (!hasProperty(form.pattern, remembers) || !isPriceOpen(line)) return;
    const own = (asked.current.get(line.id) ?? 0) + 1;
    asked.current.set(line.id, own);
    const answer = await forShown(
      ask('getInvoiceSuggestedPrice', {
        materialId,
        unitName,
        partyAccountId: form.partyAccountId,
        partyName: form.supplier,
        documentType: isCustomerSide ? 'sales' : 'purchase',
        currencyName: form.currencyName,
        invoiceDate: form.invoiceDate,
        taxMode: resolveInvoicePatternPolicy(form.pattern).taxMode,
        taxRate: cleanNumber(form.pattern?.taxRate),
      }),
    );
    // Another customer or currency was chosen meanwhile.
    if (!answer || asked.current.get(line.id) !== own) return;
    if (latest().form.currencyName !== form.currencyName) return;
    const suggestion = answer.ok ? answer.suggestion : null;
    const price = suggestion?.price ?? 0;
    const suggested = {
      price: price > 0 ? String(price) : '',
      isSuggested: price > 0,
      isPurchasePrice: suggestion?.isPurchasePrice,
    };
    const isMeant = (row: GridLine) =>
      row.id === line.id &&
      row.materialId === materialId &&
      normalizeKey(row.unit) === normalizeKey(unitName || row.unit) &&
      isPriceOpen(row);
    // Where the price was typed meanwhile nothing changes, not even what the window says.
    const meant = latest().form.lines.find(isMeant);
    if (!meant) return;
    set(({ lines }) => ({ lines: lines.map((row) => (isMeant(row) ? { ...row, ...suggested } : row)) }));
    if (suggestion?.isPurchasePrice) {
      told.current = { id: line.id, message: `سعر ${meant.item} هو آخر سعر شراء` };
      setStatus({ message: told.current.message });
    }
  };
  /** Of which line the window says so: no longer once another price stands there. */
  const told = useRef<{ id: number; message: string } | null>(null);
  const takeBack = useEffectEvent(() => {
    if (!told.current) return;
    const { id, message } = told.current;
    if (form.lines.some((line) => line.id === id && line.isPurchasePrice && isPriceOpen(line))) return;
    told.current = null;
    if (latest().status.message === message) setStatus({});
  });
  useEffect(() => takeBack(), [form.lines]);
  /** A typed price stays, whatever becomes of its unit or material. */
  const tellPrice = (line: GridLine, unitName: string) => {
    if (!isPriceOpen(line)) setStatus({ message: describePrice(line, unitName) });
  };
  const priceAgain: LineMaterials['priceAgain'] = (line, unitName) => {
    if (line.materialId !== '')
      queueMicrotask(() => noteLookup(suggestPrice(line, line.materialId, unitName)));
    tellPrice(line, unitName);
  };
  const priceAllAgain = () => {
    for (const line of latest().form.lines) {
      if (line.materialId !== '' && isPriceOpen(line)) priceAgain(line, line.unit);
    }
  };
  const followCurrency = useEffectEvent(priceAllAgain);
  useEffect(() => followCurrency(), [form.currencyName]);

  const takeMaterial = (line: GridLine, material: FoundMaterial) => {
    queueMicrotask(() => noteLookup(suggestPrice(line, String(material.id), unitFor(material, line))));
    tellPrice(line, unitFor(material, line));
    return withMaterial(line, material, materials);
  };
  return {
    takeMaterial,
    priceAgain,
    priceAllAgain,
    findMaterial: (line, text, isPicked) => {
      const { id, form } = latest();
      const place = stockPlace(kind, id, line.warehouse.trim() || form.warehouseName);
      return findLineMaterial(materials, text, place, (found) => takeMaterial(line, found), isPicked);
    },
  };
}
