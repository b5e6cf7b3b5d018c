/** What is produced: each product bears its share of the cost. */

import type { MaterialCard } from '../../../contract/records.ts';
import { formatRateText } from '../../../shared/formats.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { shareCosts } from '../../../shared/stock/cost-shares.ts';
import type { EntryColumn } from '../entry-grid/entry-grid.tsx';
import { toBaseUnits } from '../../../shared/stock/units.ts';
import { formatted } from './line-columns.ts';
import { findMaterialOfLine } from './line-materials.ts';
import { blankMaterialLine, isFilled, type MaterialLine } from './stock-line.ts';

const SHARE_DECIMALS = 4;

export interface ProductLine extends MaterialLine {
  /** Percent of the cost. */
  share: string;
}

export const blankProduct = (id: number): ProductLine => ({ ...blankMaterialLine(id), share: '' });

export const shareText = (share: unknown): string =>
  cleanNumber(share) ? formatRateText(share, SHARE_DECIMALS) : '';

/** The only product bears all, whatever was typed. Null: the shares don't add up. */
const sharesOf = (
  products: readonly ProductLine[],
  quantityOf: (product: ProductLine) => number,
): number[] | null =>
  products.length === 1
    ? [100]
    : shareCosts(
        products.map((product) => ({
          quantity: quantityOf(product),
          share: Math.max(cleanNumber(product.share), 0),
        })),
      );

export const doSharesAddUp = (products: readonly ProductLine[]): boolean =>
  sharesOf(products, () => 1) !== null;

/** With the shares as they will be stored. */
export function withShares(
  lines: readonly ProductLine[],
  materials: readonly MaterialCard[],
): readonly ProductLine[] {
  const products = lines.filter(isFilled);
  const shares = sharesOf(products, (product) =>
    toBaseUnits(cleanNumber(product.quantity), product.unit, findMaterialOfLine(materials, product)),
  );
  return lines.map((line) => {
    const share = shares?.[products.indexOf(line)];
    return share === undefined ? line : { ...line, share: shareText(share) };
  });
}

export const shareColumn: EntryColumn<ProductLine> = {
  id: 'share',
  label: 'التكلفة %',
  name: () => 'نسبة توزيع التكلفة',
  kind: 'num',
  width: 74,
  text: ({ share }) => share,
  type: (_, share) => ({ share }),
  leave: formatted('share', SHARE_DECIMALS),
  isStop: true,
};
