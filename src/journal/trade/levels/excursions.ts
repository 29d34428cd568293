import { wilsonInterval } from '../../../market-time/indicators/squeeze-risk';
import type { TouchFrequency } from '../types';
import type { PreparedBar } from './prepared-bars';

/** How far past windows went up and down from their start, in the ATR known then; each list in rising order. */
export interface ExcursionSample {
  up: readonly number[];
  down: readonly number[];
}

/** The place of the last bar of the window that a bar begins; nothing when the window has a hole or no such end. */
function windowEnd(bars: readonly PreparedBar[], origin: number, steps: number, deadline: number) {
  const reference = bars[origin];
  let place = origin + steps;
  if (reference.day) while (bars[place + 1]?.end <= deadline) place++;
  const { end, day, segment } = bars[place];
  const isComplete = day ? end <= deadline && day.nextStart >= deadline : end === deadline;
  return isComplete && segment === reference.segment ? place : undefined;
}

/** Measures the past windows that last as long as a trade. They share no bar, and none has a gap. */
export function readExcursions(
  bars: readonly PreparedBar[],
  horizonMs: number,
  frameMs: number,
): ExcursionSample {
  const up: number[] = [];
  const down: number[] = [];
  const lastEnd = bars[bars.length - 1]?.end;
  const steps = bars[0]?.day ? 1 : horizonMs / frameMs;
  for (let origin = 0; origin + steps < bars.length; ) {
    const { c, atr, end, day } = bars[origin];
    const deadline = end + horizonMs;
    if (day && atr && lastEnd < deadline) break;
    const last = atr && windowEnd(bars, origin, steps, deadline);
    if (!atr || !last) {
      origin++;
      continue;
    }
    let high = -Infinity;
    let low = Infinity;
    for (let place = origin + 1; place <= last; place++) {
      high = Math.max(high, bars[place].h);
      low = Math.min(low, bars[place].l);
    }
    up.push(Math.max(0, high - c) / atr);
    down.push(Math.max(0, c - low) / atr);
    origin = last;
  }
  const rising = (a: number, b: number) => a - b;
  return { up: up.sort(rising), down: down.sort(rising) };
}

/** The value that a share of a rising list doesn't pass. */
export const quantile = (values: readonly number[], share: number): number =>
  values[Math.max(0, Math.ceil(share * values.length) - 1)];

/** How often past windows, brought to the present ATR, reached a level so many points away. */
export function touchFrequency(values: readonly number[], distance: number, atr: number): TouchFrequency {
  const wins = values.filter(value => value * atr + 1e-10 >= distance).length;
  const n = values.length;
  const { low, high } = wilsonInterval(wins, n)!;
  return { wins, n, frequency: wins / n, lower: low, upper: high };
}
