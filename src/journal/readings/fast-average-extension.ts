import { firstBarFrom, isWholeBar } from '../../market-time/candles/bars';
import { emaStep } from '../../market-time/indicators/averages';
import { bollingerBands, rsi, trueRange } from '../../market-time/indicators/oscillators';
import { stretchHistoryLimit } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { rsiZone } from '../measures';
import { isKnownBy } from './observed-bar';
import { stretchSample } from './stretch';

/** How far beyond the fast averages closes usually are, in average true ranges. */
export interface FastAverageThreshold {
  /** 95th percentile of the distances. */
  threshold: number;
  mean: number;
  samples: number;
}

/** The usual distances above and below the fast averages. */
export interface FastAverageBaseline {
  long?: FastAverageThreshold;
  short?: FastAverageThreshold;
  /** Name of the archive that it was counted on. */
  source?: string;
}

/** A price beyond the fast averages and the Bollinger band with an extreme RSI. */
export interface FastAverageExtension extends FastAverageThreshold {
  side: 1 | -1;
  rsi: number;
  atr: number;
  /** The farthest of the fast averages, and the Bollinger band, on that side. */
  edge: number;
  band: number;
  source?: string;
  /** Name of the unit, added by the journal. */
  unit?: string;
}

export interface FastAverageOptions {
  price: number;
  asOf: number;
  frameMs: number;
  endFor?(bar: Bar): number;
  /** The baseline of the archive, once it is there. */
  readBaseline?(): FastAverageBaseline | undefined;
}

const [shortLength, longLength] = [9, 10];
const period = 14;
const leastSamples = 100;

interface Distances {
  atr: number;
  /** The lowest and the highest fast average at the last bar. */
  low: number;
  high: number;
  long: number[];
  short: number[];
}

/** Measures each close against the fast averages of the bar before it. */
function fastDistances(bars: readonly Bar[]): Distances {
  const found: Distances = { atr: 0, low: Number.NaN, high: Number.NaN, long: [], short: [] };
  let shortSum = 0;
  let longSum = 0;
  let shortEma = 0;
  let longEma = 0;
  bars.forEach((bar, index) => {
    const { c } = bar;
    if (index > period && found.atr > 0 && Number.isFinite(found.high)) {
      found.long.push(Math.max(0, (c - found.high) / found.atr));
      found.short.push(Math.max(0, (found.low - c) / found.atr));
    }
    if (index > 0) {
      const range = trueRange(bar, bars[index - 1].c);
      found.atr += (index <= period ? range : range - found.atr) / period;
    }
    shortSum += c - (bars[index - shortLength]?.c ?? 0);
    longSum += c - (bars[index - longLength]?.c ?? 0);
    const shortSma = shortSum / shortLength;
    const longSma = longSum / longLength;
    shortEma = index < shortLength ? shortSma : emaStep(shortEma, c, shortLength);
    longEma = index < longLength ? longSma : emaStep(longEma, c, longLength);
    if (index < longLength - 1) return;
    found.low = Math.min(shortSma, longSma, shortEma, longEma);
    found.high = Math.max(shortSma, longSma, shortEma, longEma);
  });
  return found;
}

function calibrate(distances: readonly number[]): FastAverageThreshold | undefined {
  const sorted = Float64Array.from(distances.slice(-stretchSample).filter(Number.isFinite)).sort();
  const samples = sorted.length;
  if (samples < leastSamples) return undefined;
  const mean = sorted.reduce((sum, distance) => sum + distance, 0) / samples;
  return { threshold: sorted[Math.ceil(0.95 * samples) - 1], mean, samples };
}

/** The usual distances of an archive's bars; nothing when they are too few. */
export function fastAverageExtensionBaseline(bars: readonly Bar[]): FastAverageBaseline | undefined {
  const distances = fastDistances(bars.slice(-stretchHistoryLimit));
  const long = calibrate(distances.long);
  const short = calibrate(distances.short);
  return long || short ? { long, short } : undefined;
}

interface EndedBars {
  read: readonly Bar[];
  /** End of the last one. */
  end: number;
}

/** What was read of a list up to a place, once every bar before that place had ended. */
const settledLists = new WeakMap<readonly Bar[], EndedBars & { until: number; newest: Bar }>();

/** The newest sound bars that had ended by `asOf`. */
function endedBars(bars: readonly Bar[], { asOf, endFor }: FastAverageOptions): EndedBars {
  const until = firstBarFrom(bars, asOf);
  const newest = bars[until - 1];
  const known = settledLists.get(bars);
  if (known?.until === until && known.newest === newest && known.end <= asOf) return known;

  const read: Bar[] = [];
  let lastEnd = Number.NaN;
  for (let index = Math.max(0, until - stretchHistoryLimit); index < until; index++) {
    const bar = bars[index];
    const end = bar.endTime ?? endFor?.(bar) ?? Number.NaN;
    const isSound = bar.h >= bar.c && bar.l <= bar.c && Number.isFinite(bar.h + bar.l);
    if (!(end > bar.time && end <= asOf) || !isSound || !isWholeBar(bar) || !isKnownBy(bar, end)) continue;
    read.push(bar);
    lastEnd = end;
  }
  const ended = { read, end: lastEnd };
  if (newest && read[read.length - 1] === newest) settledLists.set(bars, { ...ended, until, newest });
  return ended;
}

/** The over-extension of a price at `asOf`; whether it is too far for an entry is the reader's to tell. */
export function fastAverageExtension(
  bars: readonly Bar[] | undefined,
  options: FastAverageOptions,
): FastAverageExtension | undefined {
  const { price, asOf, frameMs, readBaseline } = options;
  if (!bars || !(price > 0 && frameMs > 0) || !Number.isFinite(asOf)) return undefined;
  const { read, end } = endedBars(bars, options);
  if (!(asOf - end <= 2 * frameMs)) return undefined;

  const strength = rsi(read);
  // Exactly 70 or 30 is not yet extreme here.
  const side = strength === 70 || strength === 30 ? 0 : rsiZone(strength);
  const bands = bollingerBands(read);
  if (!side || !bands) return undefined;
  const band = side > 0 ? bands.upper : bands.lower;
  if (!((price - band) * side > 0)) return undefined;
  const distances = fastDistances(read);
  const edge = side > 0 ? distances.high : distances.low;
  if (!(distances.atr > 0 && (price - edge) * side > 0)) return undefined;

  const key = side > 0 ? 'long' : 'short';
  const baseline = readBaseline?.();
  const archived = baseline?.[key];
  const isUsable = archived && archived.threshold >= 0 && archived.samples >= leastSamples;
  const usual = isUsable ? archived : calibrate(distances[key]);
  if (!usual) return undefined;
  return {
    side: side > 0 ? 1 : -1,
    rsi: strength!,
    atr: distances.atr,
    edge,
    band,
    threshold: usual.threshold,
    mean: usual.mean,
    samples: usual.samples,
    source: isUsable ? baseline!.source : undefined,
  };
}
