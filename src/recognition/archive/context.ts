import { runningMean } from '../../market-time/indicators/means';
import type { Bar } from '../../market-time/types';
import type { Direction, HistoricalContext } from './types';

/** Bars that a context needs before it says anything. */
const trendLength = 200;
const rangeLength = 50;
const wilderLength = 14;

/** Range against the usual one: -1 small, 0 usual, 1 large. */
export function volatilityBand(ratio: number): Direction {
  if (ratio < 0.8) return -1;
  return ratio > 1.25 ? 1 : 0;
}

/** Wilder's average of a stream, which begins as the plain mean of the first fourteen values. */
function wilderMean(): (value: number) => number {
  let count = 0;
  let mean = 0;
  return value => {
    mean += (count < wilderLength ? value : value - mean) / wilderLength;
    count++;
    return mean;
  };
}

/** Exponential average of a stream, which begins as the plain mean of the first `length` values. */
function exponentialMean(length: number): (value: number) => number {
  const weight = 2 / (length + 1);
  let count = 0;
  let mean = 0;
  return value => {
    count++;
    if (count <= length) mean += (value - mean) / count;
    else mean += (value - mean) * weight;
    return mean;
  };
}

/** Reads the bars of one unit in rising time and tells the market's state at the last one. */
export interface ContextReader {
  feed(o: number, h: number, l: number, c: number, v: number): void;
  /** Nothing before 200 bars. */
  context(): HistoricalContext | undefined;
}

/** A reader that has seen no bar yet. It runs over every minute of many years, so it makes no records on its way. */
export function createContextReader(): ContextReader {
  const meanClose = runningMean(trendLength);
  const meanHigh = runningMean(trendLength);
  const meanLow = runningMean(trendLength);
  const meanRange = runningMean(rangeLength);
  const meanVolume = runningMean(rangeLength);
  const fast = exponentialMean(20);
  const middle = exponentialMean(50);
  const slow = exponentialMean(trendLength);
  const trueRanges = wilderMean();
  const gains = wilderMean();
  const losses = wilderMean();

  let count = 0;
  let usualRange: number | undefined;
  let usualVolume: number | undefined;
  let ratio: number | undefined;
  let volumeRatio: number | undefined;
  let open = 0;
  let close = 0;
  let atr = 0;
  let gain = 0;
  let loss = 0;
  let closeLevel: number | undefined;
  let highLevel: number | undefined;
  let lowLevel: number | undefined;
  let fastLevel = 0;
  let middleLevel = 0;
  let slowLevel = 0;

  return {
    feed(o, h, l, c, v) {
      const range = h - l;
      ratio = usualRange ? range / usualRange : undefined;
      volumeRatio = usualVolume ? v / usualVolume : undefined;
      usualRange = meanRange(range);
      usualVolume = meanVolume(v);
      atr = trueRanges(count ? Math.max(range, Math.abs(h - close), Math.abs(l - close)) : range);
      if (count) {
        gain = gains(Math.max(c - close, 0));
        loss = losses(Math.max(close - c, 0));
      }
      closeLevel = meanClose(c);
      highLevel = meanHigh(h);
      lowLevel = meanLow(l);
      fastLevel = fast(c);
      middleLevel = middle(c);
      slowLevel = slow(c);
      open = o;
      close = c;
      count++;
    },
    context() {
      if (closeLevel === undefined || ratio === undefined) return undefined;
      const score =
        Math.sign(close - closeLevel) +
        Math.sign(close - highLevel!) +
        Math.sign(close - lowLevel!) +
        Math.sign(fastLevel - middleLevel) +
        Math.sign(middleLevel - slowLevel) +
        Math.sign(close - open);
      return {
        atr,
        direction: score >= 2 ? 1 : score <= -2 ? -1 : 0,
        band: volatilityBand(ratio),
        ratio,
        volumeRatio,
        rsi: gain + loss > 0 ? (100 * gain) / (gain + loss) : 50,
      };
    },
  };
}

/** The market's state at the last of some closed bars, as the archive reads it; it needs 200 of them. */
export function currentHistoricalContext(bars: readonly Bar[]): HistoricalContext | undefined {
  const reader = createContextReader();
  for (const { o, h, l, c, v } of bars) reader.feed(o, h, l, c, v ?? 0);
  return reader.context();
}
