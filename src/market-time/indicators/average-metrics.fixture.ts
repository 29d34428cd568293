import type { Bar } from '../types';
import { type AverageMetrics, percent } from './averages';

/** The metrics of a whole average, worked out the plain way; `rolling[i]` belongs to `bars[i + length - 1]`. */
export function averageMetrics(
  bars: readonly Pick<Bar, 'c'>[],
  rolling: readonly number[],
  length: number,
): AverageMetrics | null {
  const [value, earlier] = [rolling.at(-1), rolling.at(-6)];
  if (value === undefined) return null;
  const sides = rolling.map((average, i) => Math.sign(bars[i + length - 1].c - average));
  const direction = sides.at(-1)!;
  const count = direction ? sides.length - 1 - sides.findLastIndex(side => side !== direction) : 0;
  const change = earlier === undefined ? null : percent(value - earlier, earlier);
  return { value, change, direction, count, capped: count === sides.length };
}
