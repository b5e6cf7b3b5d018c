/** Which part of the cost each product of a model bears, in percent. */

const WHOLE = 100;
/** Thirds don't add up to 100, and sums of decimals carry dust behind their last place. */
const TOLERANCE = 0.01 + 1e-9;

export const WRONG_SHARES = 'مجموع نسب توزيع تكلفة المنتجات الناتجة يجب أن يساوي 100%';

export interface SharingProduct {
  /** In base units: a ton and 50 kilograms are no 51. */
  quantity: number;
  share: number;
}

/** Without shares the products divide the cost by their quantities. Null: the shares don't add up. */
export function shareCosts(products: readonly SharingProduct[]): number[] | null {
  const sumOf = (field: keyof SharingProduct) => products.reduce((sum, product) => sum + product[field], 0);
  const total = sumOf('share');
  if (total <= 0) return products.map(({ quantity }) => (quantity / sumOf('quantity')) * WHOLE);
  if (products.length > 1 && Math.abs(total - WHOLE) > TOLERANCE) return null;
  return products.map(({ share }) => share);
}
