/** What typed texts in an invoice's lines mean, and what a material cost the last time. */

import type { MaterialCard } from '../../../contract/records.ts';
import { defaultUnitName } from '../../../shared/stock/materials.ts';
import { ask } from '../../bridge.ts';
import type { OpenDocument } from '../../kits/document/use-document.ts';
import {
  findLineMaterial,
  stockPlace,
  withMaterial,
  type FoundMaterial,
} from '../../kits/stock-lines/line-materials.ts';
import { hasProperty } from '../../kits/stock-lines/stock-line.ts';
import type { GridLine, InvoiceState } from './invoice-form.ts';
import type { lineColumns } from './invoice-lines.ts';
import type { VariantTraits } from './invoice-variants.ts';

export function useLineMaterials(
  { set, latest, forShown }: OpenDocument<InvoiceState>,
  { kind, isCustomerSide }: VariantTraits,
  materials: readonly MaterialCard[],
): Parameters<typeof lineColumns>[1]['findMaterial'] {
  /** Where the pattern remembers prices and none is typed yet, the material's last one. */
  const suggestPrice = async (line: GridLine, materialId: number, unitName: string) => {
    const { form } = latest();
    const remembers = isCustomerSide ? 'affectsCustomerPrice' : 'affectsLastPurchasePrice';
    if (!hasProperty(form.pattern, remembers) || line.price.trim() !== '') return;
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
    const price = answer?.ok ? (answer.suggestion?.price ?? 0) : 0;
    if (!(price > 0) || latest().form.currencyName !== form.currencyName) return;
    set(({ lines }) => ({
      lines: lines.map((row) =>
        row.id === line.id && row.price.trim() === '' && row.materialId === String(materialId)
          ? { ...row, price: String(price) }
          : row,
      ),
    }));
  };
  const takeMaterial = (line: GridLine, material: FoundMaterial) => {
    queueMicrotask(() => void suggestPrice(line, material.id, defaultUnitName(material)));
    const countsAgain = hasProperty(latest().form.pattern, 'barcodeInvoice');
    return withMaterial(line, material, countsAgain, (_, quantity) => ({ quantity }));
  };
  return (line, text) => {
    const { id, form } = latest();
    const place = stockPlace(kind, id, line.warehouse.trim() || form.warehouseName);
    return findLineMaterial(materials, text, place, (found) => takeMaterial(line, found));
  };
}
