import type { Bar } from '../types';

/** Name under which a chart unit selects the median line. */
export const medianOverlay = 'Médiane';

export const medianDefaults: Readonly<{ period: number }> = Object.freeze({ period: 20 });

const isPeriod = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 500;

/** A sound period: the value, also as numeric text, else the fallback, else 20. */
export function normalizeMedianPeriod(value: unknown, fallback: unknown = medianDefaults.period): number {
  return [Number(value), fallback].find(isPeriod) ?? medianDefaults.period;
}

/** The median of the last `period` closes at each bar. A missing close starts the window again. */
export function medianSeries(
  bars: readonly (Pick<Bar, 'c'> | null | undefined)[],
  period = medianDefaults.period,
): (number | undefined)[] {
  if (!isPeriod(period)) return bars.map(() => undefined);
  let start = 0;
  let sorted: number[] = [];
  return bars.map((bar, i) => {
    if (!bar || !Number.isFinite(bar.c)) {
      start = i + 1;
      sorted = [];
      return undefined;
    }
    if (i - start >= period) sorted.splice(firstFrom(sorted, bars[i - period]!.c), 1);
    sorted.splice(firstFrom(sorted, bar.c), 0, bar.c);
    if (sorted.length < period) return undefined;
    const middle = period >> 1;
    return period % 2 ? sorted[middle] : sorted[middle - 1] / 2 + sorted[middle] / 2;
  });
}

/** The first position whose value is not below the given one. */
function firstFrom(sorted: readonly number[], value: number): number {
  let low = 0;
  let high = sorted.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (sorted[middle] < value) low = middle + 1;
    else high = middle;
  }
  return low;
}
