/** ROUND, FLOOR and CEILING. ROUND goes half away from zero, by the digits that people see. */
import {
  divideRounded,
  fits,
  floatToDecimal,
  overflow,
  powerOfTen,
  store,
  type StoredDecimal,
} from './decimals.ts';

/** `way`: round, cut, floor or ceiling. The scale stays as it is; digits beyond `places` become 0. */
export function roundDecimal(
  value: bigint,
  precision: number,
  scale: number,
  places: number,
  way: string,
): StoredDecimal {
  if (places >= scale) return store(value);
  const step = powerOfTen(scale - places);
  const result = roundToStep(value, step, way) * step;
  if (!fits(result, precision)) throw overflow('expression', 'numeric');
  return store(result);
}

function roundToStep(value: bigint, step: bigint, way: string): bigint {
  if (way === 'round') return divideRounded(value, step);
  const cut = value / step;
  if (way === 'floor') return value < 0n && cut * step !== value ? cut - 1n : cut;
  if (way === 'ceiling') return value > 0n && cut * step !== value ? cut + 1n : cut;
  return cut;
}

export function roundFloat(value: number, places: number, way: string): number {
  if (way === 'floor') return Math.floor(value);
  if (way === 'ceiling') return Math.ceil(value);
  if (places > 30) return value;
  if (places < -308) return 0;
  const digits = Math.max(places, 0) + 20;
  const exact = floatToDecimal(value, digits);
  const step = powerOfTen(digits - places);
  return Number(`${roundToStep(exact, step, way)}e${-places}`);
}
