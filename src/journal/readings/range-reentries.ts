import { firstBarFrom, isWholeBar } from '../../market-time/candles/bars';
import { emaStep } from '../../market-time/indicators/averages';
import type { Bar } from '../../market-time/types';
import { reachOf } from '../measures';
import type { SwingBreakReading } from './swing-breaks';

/** Furthest that a bound may be overshot, in points. */
const rangeReentryMaxPoints = 8;
/** Bars after the breach in which the price must close back inside. */
const rangeReentryBars = 2;

const rangeBars = 12;
/** How many bars old the return may be. */
const activeBars = 2;
const averageLength = 200;
const averageReach = 420;
const epsilon = 1e-8;

/** A false breakout: a bar that pierced a range a little, and the close that came back well inside. */
export interface RangeReentry {
  /** 1 when the upper bound was pierced, -1 the lower one. */
  side: 1 | -1;
  /** Direction of the bounce back. */
  direction: number;
  /** The piercing bar, the returning one and the one with the extreme. */
  first: Bar;
  bar: Bar;
  extremeBar: Bar;
  toIndex: number;
  top: number;
  bottom: number;
  level: number;
  extreme: number;
  extension: number;
  /** How far inside the range the close is. */
  depth: number;
  reaction: number;
  meanRange: number;
  /** Bars from the breach to the return. */
  lag: number;
  sma?: number;
  ema?: number;
  alignment: 'aligned' | 'opposed' | 'mixed' | 'unavailable';
  /** The returning bar still forms. */
  provisional: boolean;
}

/** The title of the setup that a return into the range makes. */
export function bounceBackLabel(direction: number): string {
  return direction < 0 ? 'Short the bounce back' : 'Buy the bounce back';
}

type Reentry = Omit<RangeReentry, 'alignment' | 'provisional' | 'sma' | 'ema'>;

/** The return into the range after a breach at a place in the list; nothing when the breakout was none or held. */
function rangeReentryAt(
  bars: readonly Bar[],
  index: number,
  side: 1 | -1,
  tickSize: number,
  lastIndex: number,
  intervalMs: number,
): Reentry | undefined {
  const first = bars[index];
  if (index < rangeBars || !first) return undefined;
  const field = side > 0 ? 'h' : 'l';
  let top = -Infinity;
  let bottom = Infinity;
  let ranges = 0;
  for (let at = index - rangeBars; at < index; at++) {
    const { h, l } = bars[at];
    top = Math.max(top, h);
    bottom = Math.min(bottom, l);
    ranges += h - l;
  }
  const level = side > 0 ? top : bottom;
  const breach = (first[field] - level) * side;
  const width = top - bottom;
  const cap = Math.min(rangeReentryMaxPoints, 0.25 * width);
  if (breach < reachOf(tickSize) || breach > cap + epsilon) return undefined;
  if (width < 4 * tickSize || first.o < bottom || first.o > top) return undefined;

  const meanRange = ranges / rangeBars;
  const leastDepth = Math.max(2 * tickSize, 0.1 * width, 0.5 * meanRange);
  let extremeBar = first;
  const last = Math.min(index + rangeReentryBars, lastIndex);
  for (let at = index; at <= last; at++) {
    const bar = bars[at];
    const before = bars[at - 1];
    if (at > index && bar.time - (before.endTime ?? before.time + intervalMs) > 1) return undefined;
    if ((bar[field] - extremeBar[field]) * side > 0) extremeBar = bar;
    const extreme = extremeBar[field];
    const extension = (extreme - level) * side;
    if (extension > cap + epsilon) return undefined;
    const depth = (level - bar.c) * side;
    const reaction = (extreme - bar.c) * side;
    const leastReaction = Math.max(4 * tickSize, 1.25 * meanRange, 1.5 * extension);
    if (depth + epsilon < leastDepth || depth > width + epsilon || reaction + epsilon < leastReaction)
      continue;
    return {
      side,
      direction: -side,
      first,
      bar,
      extremeBar,
      toIndex: at,
      top,
      bottom,
      level,
      extreme,
      extension,
      depth,
      reaction,
      meanRange,
      lag: at - index,
    };
  }
  return undefined;
}

interface LongAverages {
  sma?: number;
  ema?: number;
}

const knownAverages = new WeakMap<Bar, { history: readonly Bar[]; index: number; averages: LongAverages }>();

/** The long averages before a breach; they stay what they were while it is looked at. */
function averagesBefore(breach: Bar, history: readonly Bar[]): LongAverages {
  const index = firstBarFrom(history, breach.time);
  const known = knownAverages.get(breach);
  if (known?.history === history && known.index === index) return known.averages;
  const averages = rangeReentryAverages(history, index);
  knownAverages.set(breach, { history, index, averages });
  return averages;
}

/** The simple and the exponential average of the 200 closes before a place; nothing when one of them is unsound. */
function rangeReentryAverages(history: readonly Bar[], index: number): LongAverages {
  if (index < averageLength) return {};
  const start = Math.max(0, index - averageReach);
  const { contractCode } = history[index - 1];
  let seed = 0;
  let ema = 0;
  let sum = 0;
  for (let at = start; at < index; at++) {
    const bar = history[at];
    if (!Number.isFinite(bar.c) || !isWholeBar(bar) || bar.contractCode !== contractCode) return {};
    const place = at - start;
    if (place < averageLength) {
      seed += bar.c;
      ema = seed / averageLength;
    } else ema = emaStep(ema, bar.c, averageLength);
    if (at >= index - averageLength) sum += bar.c;
  }
  return { sma: sum / averageLength, ema };
}

/** Whether the returning close lies on the bounce's side of both averages. */
function rangeReentryAlignment(
  { bar, direction }: Pick<RangeReentry, 'bar' | 'direction'>,
  { sma, ema }: LongAverages,
  tickSize: number,
): RangeReentry['alignment'] {
  if (sma === undefined || ema === undefined) return 'unavailable';
  const tick = reachOf(tickSize);
  const distances = [sma, ema].map(value => (bar.c - value) * direction);
  if (distances.every(distance => distance >= tick)) return 'aligned';
  return distances.every(distance => distance <= -tick) ? 'opposed' : 'mixed';
}

interface ReentryContext {
  /** All closed bars of the unit, for the averages. */
  history: readonly Bar[];
  tickSize: number;
  intervalMs: number;
  now: number;
}

/** The returns that still stand, the upper side first. `lastEnd` is the end of the last bar. */
export function activeReentries(
  bars: readonly Bar[],
  lastEnd: number,
  hasForming: boolean,
  { history, tickSize, intervalMs, now }: ReentryContext,
): RangeReentry[] {
  const lastIndex = bars.length - 1;
  const tick = reachOf(tickSize);
  const found: RangeReentry[] = [];
  for (const side of [1, -1] as const) {
    const field = side > 0 ? 'h' : 'l';
    let latest: Reentry | undefined;
    for (
      let index = Math.max(rangeBars, lastIndex - activeBars - rangeReentryBars);
      index <= lastIndex;
      index++
    ) {
      const event = rangeReentryAt(bars, index, side, tickSize, lastIndex, intervalMs);
      if (!event || event.toIndex < lastIndex - activeBars) continue;
      const { bar, toIndex } = event;
      const end = toIndex === lastIndex ? lastEnd : (bar.endTime ?? bar.time + intervalMs);
      if (now - end < (activeBars + 1) * intervalMs && toIndex > (latest?.toIndex ?? -1)) latest = event;
    }
    if (!latest) continue;
    const { extreme, level, toIndex, first } = latest;
    const isUndone = bars.some(
      (bar, at) => at > toIndex && ((bar[field] - extreme) * side >= tick || (bar.c - level) * side >= tick),
    );
    if (isUndone) continue;
    const averages = averagesBefore(first, history);
    found.push({
      ...latest,
      ...averages,
      alignment: rangeReentryAlignment(latest, averages, tickSize),
      provisional: hasForming && toIndex === lastIndex,
    });
  }
  return found;
}

/** Whether a break of a swing is the breach of a false breakout. */
export function sameReentryBreach(
  signal: Pick<SwingBreakReading, 'side' | 'bar'>,
  { side, first, extremeBar }: Pick<RangeReentry, 'side' | 'first' | 'extremeBar'>,
): boolean {
  const { time } = signal.bar;
  return signal.side === side && (time === first.time || time === extremeBar.time);
}

/** The structure vote drawn towards the newest closed return that goes with the long averages. */
export function rangeReentryStructureVote(
  base: number | undefined,
  reentries: readonly RangeReentry[],
): number | undefined {
  const [first, second] = reentries
    .filter(({ alignment, provisional }) => alignment === 'aligned' && !provisional)
    .sort((a, b) => b.bar.time - a.bar.time);
  if (!first) return base;
  if (second && second.bar.time === first.bar.time && second.direction !== first.direction) return base;
  return 0.65 * (base ?? 0) + 0.35 * first.direction;
}
