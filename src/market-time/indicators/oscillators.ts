import { priceRows } from '../candles/price-rows';
import type { Bar } from '../types';
import { mean } from './means';

type Closes = readonly Pick<Bar, 'c'>[];
type Ranges = readonly Pick<Bar, 'h' | 'l' | 'c'>[];

const rsiLength = 14;

/** Wilder's relative strength index at each bar, from the bar at `length` on. */
export function rsiSeries(bars: Closes, length = rsiLength): (number | undefined)[] {
  const state = newStrength();
  return bars.map(({ c }) => {
    addClose(state, c, length);
    return strengthIndex(state, length);
  });
}

/** The relative strength index of the last bar; null with `length` bars or fewer. */
export function rsi(bars: Closes, length = rsiLength): number | null {
  const state = newStrength();
  for (const { c } of bars) addClose(state, c, length);
  return strengthIndex(state, length) ?? null;
}

/** The last two values of `rsiSeries`, without the cost of all those before them. */
export function lastTwoRsi(bars: Closes, length: number): [before?: number, now?: number] {
  if (!bars.length) return [];
  const state = newStrength();
  const last = bars.length - 1;
  for (let index = 0; index < last; index++) addClose(state, bars[index].c, length);
  const before = strengthIndex(state, length);
  addClose(state, bars[last].c, length);
  return [before, strengthIndex(state, length)];
}

/** Older closes weigh less than a number can hold, and a replay has days of seconds. */
const strengthMemory = 1000;

const closedStrengths = new WeakMap<Ranges, { count: number; last?: object; state: Strength }>();

/** The strength of a list of closed bars, which are read again only when another has closed. */
function closedStrength(closed: Ranges): Strength {
  const count = closed.length;
  const last = closed[count - 1];
  const known = closedStrengths.get(closed);
  if (known?.count === count && known.last === last) return known.state;
  const state = newStrength();
  if (count > strengthMemory)
    for (const { c } of closed.slice(-strengthMemory)) addClose(state, c, rsiLength);
  else for (const c of priceRows(closed).c) addClose(state, c, rsiLength);
  closedStrengths.set(closed, { count, last, state });
  return state;
}

/** The index of the forming bar. It is asked for at every trade. */
export function formingRsi(closed: Ranges, close: number): number | null {
  const { bars, close: previous, gain, loss } = closedStrength(closed);
  const state: Strength = { bars, close: previous, gain, loss };
  addClose(state, close, rsiLength);
  return strengthIndex(state, rsiLength) ?? null;
}

interface Strength {
  bars: number;
  close: number;
  /** Sums until there are `length` changes, then averages. */
  gain: number;
  loss: number;
}

const newStrength = (): Strength => ({ bars: 0, close: Number.NaN, gain: 0, loss: 0 });

function addClose(state: Strength, close: number, length: number): void {
  // A missing close leaves two changes unknown: they count as none.
  const change = close - state.close || 0;
  const up = Math.max(change, 0);
  const down = Math.max(-change, 0);
  const index = state.bars++;
  state.close = close;
  if (index > length) {
    state.gain = ((length - 1) * state.gain + up) / length;
    state.loss = ((length - 1) * state.loss + down) / length;
    return;
  }
  state.gain += up;
  state.loss += down;
  if (index < length) return;
  state.gain /= length;
  state.loss /= length;
}

function strengthIndex({ bars, gain, loss }: Strength, length: number): number | undefined {
  if (bars <= length) return undefined;
  if (loss === 0) return gain > 0 ? 100 : 50;
  return 100 - 100 / (1 + gain / loss);
}

/** The range of a bar together with its gap from the previous close. */
export function trueRange(bar: Pick<Bar, 'h' | 'l'>, previousClose: number): number {
  return Math.max(bar.h - bar.l, Math.abs(bar.h - previousClose), Math.abs(bar.l - previousClose));
}

/** Wilder's average true range of the last bar; it needs more than `period` bars. */
export function wilderAtr(bars: Ranges, period = 14): number | undefined {
  if (!Number.isInteger(period) || period < 1 || bars.length <= period) return undefined;
  let atr = 0;
  for (let i = 1; i <= period; i++) atr += trueRange(bars[i], bars[i - 1].c);
  atr /= period;
  for (let i = period + 1; i < bars.length; i++) {
    atr += (trueRange(bars[i], bars[i - 1].c) - atr) / period;
  }
  return Number.isFinite(atr) ? atr : undefined;
}

export interface BollingerBands {
  lower: number;
  upper: number;
}

const bandLength = 20;

/** The bands two standard deviations around the mean of the 20 closes that end at `index`. */
export function bollingerBands(bars: Closes, index = bars.length - 1): BollingerBands | null {
  if (index < bandLength - 1 || index >= bars.length) return null;
  const closes = bars.slice(index - bandLength + 1, index + 1).map(bar => bar.c);
  if (!closes.every(Number.isFinite)) return null;
  const middle = mean(closes);
  const variance = closes.reduce((sum, close) => sum + (close - middle) ** 2, 0) / bandLength;
  const width = 2 * Math.sqrt(variance);
  return { lower: middle - width, upper: middle + width };
}

/** Names of the alerts for a close back inside the bands. */
export const bollingerTypes = {
  bull: 'Bollinger · Réintégration Bull',
  bear: 'Bollinger · Réintégration Bear',
} as const;

/** A close back inside the bands, and the band that it came back through. */
export interface BollingerReentry {
  name: (typeof bollingerTypes)[keyof typeof bollingerTypes];
  level: number;
}

/** Whether the closed bar at `index` came back inside the bands that the bar before it had left. */
export function bollingerReentry(bars: Closes, index: number): BollingerReentry | null {
  const before = bollingerBands(bars, index - 1);
  const bands = bollingerBands(bars, index);
  if (!before || !bands || bands.lower === bands.upper) return null;
  const close = bars[index].c;
  const previous = bars[index - 1].c;
  if (close < bands.lower || close > bands.upper) return null;
  if (previous < before.lower) return { name: bollingerTypes.bull, level: bands.lower };
  if (previous > before.upper) return { name: bollingerTypes.bear, level: bands.upper };
  return null;
}
