import { emaStep } from '../../market-time/indicators/averages';
import { mean } from '../../market-time/indicators/means';
import type { Bar } from '../../market-time/types';

/** The longest period that a rule can ask for. */
export const longestAverage = 600;

/** The moving average of the closes at the last bar: exponential for "EMA", else simple. */
export function average(
  bars: readonly Pick<Bar, 'c'>[],
  length: number | undefined,
  family: string | undefined,
): number | undefined {
  if (!Number.isInteger(length) || length! < 1 || length! > longestAverage || bars.length < length!)
    return undefined;
  if (family !== 'EMA') return mean(bars.slice(-length!).map(bar => bar.c));
  let value = mean(bars.slice(0, length).map(bar => bar.c));
  for (let index = length!; index < bars.length; index++) value = emaStep(value, bars[index].c, length!);
  return value;
}
