/** What the directory shows of production models, and what a search looks through. */

import type { ManufacturingBom } from '../../../contract/manufacturing-records.ts';
import { formatAmountFixed2, formatQuantity4 } from '../../../shared/formats.ts';
import { cardLabel, foldText } from '../../../shared/lookup.ts';
import { productsOf } from '../manufacturing-bom-card/model-form.ts';
import type { TreeItem } from '../../kits/directory/tree.tsx';

export interface ModelNode extends TreeItem {
  key: string;
  model?: ManufacturingBom;
  children: readonly ModelNode[];
}

export const MODELS = 'models';
export const CONTENTS = 'contents';

export const modelLabel = ({ bomNumber, bomName }: ManufacturingBom): string => cardLabel(bomNumber, bomName);

const textOf = (model: ManufacturingBom): string =>
  [
    ...[model.bomNumber, model.bomName, model.outputItemName],
    ...[...model.outputs, ...model.lines].map(({ itemName }) => itemName),
    ...model.extraCosts.flatMap(({ account, description }) => [account, description]),
  ]
    .map(foldText)
    .join('\n');

export const findModels = (models: readonly ManufacturingBom[], search: string) => {
  const wanted = foldText(search);
  return wanted === '' ? models : models.filter((model) => textOf(model).includes(wanted));
};

/** The folder counts all models, however few the search leaves. */
export const modelsFolder = (
  all: readonly ManufacturingBom[],
  shown: readonly ManufacturingBom[],
): ModelNode => ({
  ...{ key: MODELS, icon: 'folder', code: '', label: 'نماذج التصنيع', end: all.length },
  children: shown.map((model) => ({
    key: String(model.id),
    icon: 'factory',
    code: model.bomNumber,
    label: model.bomName,
    model,
    children: [],
  })),
});

const joined = (separator: string, ...parts: string[]): string => parts.filter(Boolean).join(separator);

export function contentsFolder(model: ManufacturingBom): ModelNode {
  const products = productsOf(model);
  const item = (key: string, icon: TreeItem['icon'], label: string): ModelNode => ({
    ...{ key, icon, code: '', label },
    children: [],
  });
  return {
    ...{ key: CONTENTS, icon: 'folder', code: '', label: 'المواد المصنعة', end: products.length },
    children: [
      ...products.map(({ quantity, unitName, itemName }, index) =>
        item(`output-${index}`, 'factory', joined(' ', formatQuantity4(quantity), unitName, itemName)),
      ),
      ...model.lines.map(({ id, plannedQuantity, unitName, itemName, wastePercent }) => {
        const label = joined(' ', formatQuantity4(plannedQuantity), unitName, itemName);
        const waste = wastePercent > 0 ? `هدر ${formatQuantity4(wastePercent)}%` : '';
        return item(`line-${id}`, 'material', joined(' · ', label, waste));
      }),
      ...model.extraCosts.map(({ id, amount, account, description }) =>
        item(`cost-${id}`, 'account', joined(' · ', formatAmountFixed2(amount), account, description)),
      ),
    ],
  };
}
