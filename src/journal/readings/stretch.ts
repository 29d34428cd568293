import { trueRange } from '../../market-time/indicators/oscillators';
import { stretchHistoryLimit } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import type { JournalSource } from '../types';

/** Earlier scores that a percentile is taken over. */
export const stretchSample = 500;

const averageLength = 20;
const period = 14;
/** Place of the 5th percentile among that many sorted scores. */
const thresholdPlace = Math.ceil(0.05 * stretchSample) - 1;

/** How far below its average a unit has run, against its own past. */
export interface MarketStretch {
  /** Earlier scores known, at most `stretchSample`. */
  samples: number;
  bar?: Bar;
  sma?: number;
  points?: number;
  /** The points in average true ranges. */
  score?: number;
  rsi?: number;
  /** The score and the close from which the unit is oversold. */
  threshold?: number;
  thresholdPrice?: number;
  state?: 'extreme' | 'confirmed' | 'active' | 'exit';
}

/** The last scores in time order and sorted, so that each bar costs one insertion. */
function createScores() {
  const recent = new Float64Array(stretchSample);
  const sorted = new Float64Array(stretchSample + 1);
  let count = 0;
  let slot = 0;

  /** The first place whose score is not below a value. */
  function placeOf(value: number): number {
    let low = 0;
    let high = count;
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (sorted[middle] < value) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  return {
    count: () => count,
    threshold: () => (count === stretchSample ? sorted[thresholdPlace] : undefined),
    add(score: number) {
      if (count === stretchSample) {
        const oldest = placeOf(recent[slot]);
        sorted.copyWithin(oldest, oldest + 1, count);
        count--;
      }
      const place = placeOf(score);
      sorted.copyWithin(place + 1, place, count);
      sorted[place] = score;
      recent[slot] = score;
      slot = (slot + 1) % stretchSample;
      count++;
    },
  };
}

/** Wilder's average of a stream: the first values make a plain mean. */
const smooth = (value: number, next: number, index: number) =>
  index <= period ? value + next / period : value + (next - value) / period;

function walk(bars: readonly Bar[]): MarketStretch {
  const scores = createScores();
  let reading: MarketStretch = { samples: 0 };
  let atr = 0;
  let gain = 0;
  let loss = 0;
  let sum = 0;
  let isOversold = false;
  bars.forEach((bar, index) => {
    const { c } = bar;
    sum += c - (bars[index - averageLength]?.c ?? 0);
    const atrBefore = atr;
    if (index > 0) {
      const previous = bars[index - 1].c;
      atr = smooth(atr, trueRange(bar, previous), index);
      gain = smooth(gain, Math.max(0, c - previous), index);
      loss = smooth(loss, Math.max(0, previous - c), index);
    }
    const sma = sum / averageLength;
    const points = c - sma;
    const score = points / atrBefore;
    if (index < averageLength - 1 || !(atrBefore > 0) || !Number.isFinite(score)) return;

    const threshold = scores.threshold();
    const rsi = loss > 0 ? 100 - 100 / (1 + gain / loss) : gain > 0 ? 100 : 50;
    const isExtreme = threshold !== undefined && points < 0 && score <= threshold;
    let state: MarketStretch['state'];
    if (isExtreme && rsi < 30) {
      state = 'confirmed';
      isOversold = true;
    } else if (isOversold && rsi >= 30 && score > threshold!) {
      state = 'exit';
      isOversold = false;
    } else if (isOversold) state = 'active';
    else if (isExtreme) state = 'extreme';
    reading = {
      samples: scores.count(),
      bar,
      sma,
      points,
      score,
      rsi,
      threshold,
      thresholdPrice: threshold === undefined ? undefined : sma + threshold * atrBefore,
      state,
    };
    scores.add(score);
  });
  return reading;
}

/** The lists in which a unit may keep more bars than it shows. */
export type StretchSource = Pick<JournalSource, 'closed' | 'indicatorHistory' | 'sessionMinutes'> & {
  stretchHistory?: readonly Bar[];
  /** Stands for the series where its lists are made anew. */
  stretchCacheKey?: object;
};

interface KnownStretch {
  count: number;
  last?: Bar;
  newest?: Bar;
  reading: MarketStretch;
}

const known = new WeakMap<object, KnownStretch>();

/** The stretch of a unit at its last closed bar; read again once another bar has closed. */
export function marketStretch(source: StretchSource): MarketStretch {
  const { closed } = source;
  const history = source.stretchHistory ?? source.indicatorHistory ?? source.sessionMinutes ?? closed;
  const identity = source.stretchCacheKey ?? history;
  const count = history.length;
  const last = history[count - 1];
  const newest = closed[closed.length - 1];
  const before = known.get(identity);
  if (before && before.count === count && before.last === last && before.newest === newest)
    return before.reading;

  let bars = history.slice(-stretchHistoryLimit);
  if (last && newest?.time > last.time)
    bars = [...bars, ...closed.filter(bar => bar.time > last.time)].slice(-stretchHistoryLimit);
  const reading = walk(bars);
  known.set(identity, { count, last, newest, reading });
  return reading;
}
