/** What typed texts in an invoice's lines mean, and what a material cost the last time. */

import { useEffect, useEffectEvent } from 'react';
import type { MaterialCard } from '../../../contract/records.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { defaultUnitName } from '../../../shared/stock/materials.ts';
import { ask } from '../../bridge.ts';
import { noteLookup } from '../../controls/lookups-under-way.ts';
import type { OpenDocument } from '../../kits/document/use-document.ts';
import {
  describeCounted,
  findLineMaterial,
  stockPlace,
  withMaterial,
  type FoundMaterial,
} from '../../kits/stock-lines/line-materials.ts';
import { hasProperty } from '../../kits/stock-lines/stock-line.ts';
import { isPriceOpen, type GridLine, type InvoiceState } from './invoice-form.ts';
import { withQuantity, type lineColumns } from './invoice-lines.ts';
import type { VariantTraits } from './invoice-variants.ts';

export interface LineMaterials {
  findMaterial: Parameters<typeof lineColumns>[1]['findMaterial'];
  /** The price of a line whose unit has changed. */
  priceAgain: (line: GridLine, unitName: string) => void;
}

export function useLineMaterials(
  { form, set, setStatus, latest, forShown }: OpenDocument<InvoiceState>,
  { kind, isCustomerSide }: VariantTraits,
  materials: readonly MaterialCard[],
): LineMaterials {
  /** Where the pattern remembers prices and nobody has typed one, the material's last one for that unit. */
  const suggestPrice = async (line: GridLine, materialId: string, unitName: string) => {
    const { form } = latest();
    const remembers = isCustomerSide ? 'affectsCustomerPrice' : 'affectsLastPurchasePrice';
    if (!hasProperty(form.pattern, remembers) || !isPriceOpen(line)) return;
    const answer = await forShown(
      ask('getInvoiceSuggestedPrice', {
        materialId,
        unitName,
        partyName: form.supplier,
        documentType: isCustomerSide ? 'sales' : 'purchase',
        currencyName: form.currencyName,
        invoiceDate: form.invoiceDate,
      }),
    );
    if (!answer || latest().form.currencyName !== form.currencyName) return;
    const price = answer.ok ? (answer.suggestion?.price ?? 0) : 0;
    const isMeant = (row: GridLine) =>
      row.id === line.id &&
      row.materialId === materialId &&
      normalizeKey(row.unit) === normalizeKey(unitName || row.unit) &&
      isPriceOpen(row);
    // Where the price was typed meanwhile nothing changes, not even what the window says.
    if (!latest().form.lines.some(isMeant)) return;
    set(({ lines }) => ({
      lines: lines.map((row) =>
        isMeant(row)
          ? { ...row, price: price > 0 ? String(price) : '', suggestedPrice: price > 0 ? price : undefined }
          : row,
      ),
    }));
  };
  const priceAgain: LineMaterials['priceAgain'] = (line, unitName) => {
    if (line.materialId !== '')
      queueMicrotask(() => noteLookup(suggestPrice(line, line.materialId, unitName)));
  };
  const followCurrency = useEffectEvent(() => {
    for (const line of latest().form.lines) {
      if (line.suggestedPrice !== undefined) priceAgain(line, line.unit);
    }
  });
  useEffect(() => followCurrency(), [form.currencyName]);

  const takeMaterial = (line: GridLine, material: FoundMaterial) => {
    queueMicrotask(() => noteLookup(suggestPrice(line, String(material.id), defaultUnitName(material))));
    const countsAgain = hasProperty(latest().form.pattern, 'barcodeInvoice');
    const counted = countsAgain && describeCounted(latest().form.lines, line, material);
    if (counted) setStatus({ state: 'saved', message: counted });
    return withMaterial(line, material, materials, countsAgain, withQuantity);
  };
  return {
    priceAgain,
    findMaterial: (line, text) => {
      const { id, form } = latest();
      const place = stockPlace(kind, id, line.warehouse.trim() || form.warehouseName);
      return findLineMaterial(materials, text, place, (found) => takeMaterial(line, found));
    },
  };
}
