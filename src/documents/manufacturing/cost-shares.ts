/** Which part of the cost each product of a model bears, in percent. */

const WHOLE = 100;
/** Thirds don't add up to 100. */
const TOLERANCE = 0.01;

export interface SharingProduct {
  quantity: number;
  share: number;
}

/** Without shares the products divide the cost by their quantities. */
export function shareCosts(products: readonly SharingProduct[]): number[] {
  const sumOf = (field: keyof SharingProduct) => products.reduce((sum, product) => sum + product[field], 0);
  const total = sumOf('share');
  if (total <= 0) return products.map(({ quantity }) => (quantity / sumOf('quantity')) * WHOLE);
  if (products.length > 1 && !isWhole(total)) {
    throw new Error('مجموع نسب توزيع تكلفة المنتجات الناتجة يجب أن يساوي 100%');
  }
  return products.map(({ share }) => share);
}

/** Sums of decimals carry dust behind their last place. */
export const isWhole = (total: number): boolean => Math.abs(total - WHOLE) < TOLERANCE + 1e-9;
