import type { Bar } from '../../market-time/types';
import type { ReversalSettings } from '../types';

/** What a bar makes of the trend before it. */
export interface ReversalContext {
  /** A confirmed bar against the trend, a trend that went too far, or a plain trend. */
  kind: 'reversal' | 'exhausted' | 'trend';
  /** Direction of the trend; a reversal turns it the other way. */
  direction: number;
  exhausted: boolean;
  /** Mean range and volume of the bars of the trend. */
  range: number;
  volume?: number;
  bar: Bar;
  /** The price beyond which the reading no longer holds. */
  invalidation: number;

  /** The fields of a reversal. */
  phase?: 'closed' | 'forming';
  /** The reversal bar has closed. */
  active?: boolean;
  reversal?: number;
  /** The extreme that its close broke. */
  level?: number;
  volumeRatio?: number;
  rangeRatio?: number;
  /** Kind of the structure mark that confirms it. */
  structural?: string;
  /** Factor of the unit's weight while it is active. */
  multiplier?: number;
}

export interface ReversalOptions
  extends Partial<Pick<ReversalSettings, 'enabled' | 'bodyPercent' | 'rangeRatio' | 'volumeRatio'>> {
  /** Length of a bar in ms; without it gaps between the bars are allowed. */
  interval?: number;
  forming?: boolean;
  structural?: string;
}

const trendBars = 8;
/** Bars before the judged one that are read. */
const contextBars = 10;

const bodySide = ({ o, c }: Bar) => Math.sign(c - o);

type Trend = Pick<ReversalContext, 'direction' | 'range' | 'volume' | 'exhausted'>;

/** The trend of the eight bars that end at an index. */
function trendAt(bars: readonly Bar[], end: number): Trend | undefined {
  const start = end - trendBars + 1;
  let ranges = 0;
  let up = 0;
  let down = 0;
  let volumes = 0;
  let traded = 0;
  for (let index = start; index <= end; index++) {
    const { o, h, l, c, v } = bars[index];
    ranges += h - l;
    if (c > o) up++;
    else if (c < o) down++;
    if (v! > 0) {
      volumes += v!;
      traded++;
    }
  }
  const range = ranges / trendBars;
  const move = bars[end].c - bars[start].o;
  const direction = Math.sign(move);
  const aligned = direction > 0 ? up : down;
  if (!(range > 0) || !(Math.abs(move) >= 1.25 * range) || aligned < 5) return undefined;

  const side = bodySide(bars[end]);
  let streak = 1;
  while (streak < trendBars && bodySide(bars[end - streak]) === side) streak++;
  return {
    direction,
    range,
    volume: traded === trendBars ? volumes / trendBars : undefined,
    exhausted: aligned >= 6 && (Math.abs(move) >= 3 * range || (streak >= 5 && side === direction)),
  };
}

/** Longer units may miss bars where the market pauses; the last three bars never may. */
function isContinuous(bars: readonly Bar[], index: number, interval: number): boolean {
  const { time } = bars[index];
  const most = interval < 1_800_000 ? 10 : interval < 7_200_000 ? 12 : 14;
  return (
    time - bars[index - 2].time === 2 * interval && time - bars[index - contextBars].time <= most * interval
  );
}

/** Whether a bar turns the trend that ended three bars before it. */
function reversalAt(
  bars: readonly Bar[],
  index: number,
  prior: Trend,
  options: ReversalOptions,
): ReversalContext | undefined {
  const { bodyPercent = 55, rangeRatio = 1.5, volumeRatio = 1.75, forming = false, structural } = options;
  const bar = bars[index];
  const previous = bars[index - 1];
  const older = bars[index - 2];
  const side = bodySide(bar);
  const size = bar.h - bar.l;
  if (side !== -prior.direction || !(size > 0)) return undefined;
  if (!(Math.abs(bar.c - bar.o) >= (size * bodyPercent) / 100)) return undefined;

  const highest = Math.max(previous.h, older.h);
  const lowest = Math.min(previous.l, older.l);
  const level = side > 0 ? highest : lowest;
  const finish = (side > 0 ? bar.c - bar.l : bar.h - bar.c) / size;
  if (!((bar.c - level) * side > 0) || finish < 0.75) return undefined;

  const follows = bodySide(previous) === side || bodySide(older) === side;
  const ranges = size / prior.range;
  const volumes = bar.v! >= 0 && prior.volume ? bar.v! / prior.volume : undefined;
  const isLarge = ranges >= rangeRatio;
  const isActive = volumes !== undefined && volumes >= volumeRatio;
  const confirmed =
    structural || (prior.exhausted && (follows || isLarge)) || (isLarge && (isActive || follows));
  if (!confirmed) return undefined;
  return {
    kind: 'reversal',
    phase: forming ? 'forming' : 'closed',
    active: !forming,
    direction: prior.direction,
    reversal: side,
    exhausted: prior.exhausted,
    range: prior.range,
    level,
    invalidation: side > 0 ? lowest : highest,
    volumeRatio: volumes,
    rangeRatio: ranges,
    bar,
    structural,
  };
}

/** Reads the bar at an index against the ten before it; nothing where no trend was. */
export function reversalContext(
  bars: readonly Bar[],
  index: number,
  options: ReversalOptions = {},
): ReversalContext | undefined {
  const bar = bars[index];
  if (!bar || index < contextBars) return undefined;
  const { interval = 0, enabled = true } = options;
  if (interval > 0 && !isContinuous(bars, index, interval)) return undefined;

  const prior = trendAt(bars, index - 3);
  const reversal = enabled && prior ? reversalAt(bars, index, prior, options) : undefined;
  if (reversal) return reversal;
  const trend = trendAt(bars, index) ?? (prior?.exhausted ? prior : undefined);
  if (!trend) return undefined;
  const previous = bars[index - 1];
  const older = bars[index - 2];
  const invalidation =
    trend.direction > 0 ? Math.min(bar.l, previous.l, older.l) : Math.max(bar.h, previous.h, older.h);
  return { ...trend, kind: trend.exhausted ? 'exhausted' : 'trend', bar, invalidation };
}

/** What the next bar made of a context: 0 it went on, 1 it paused, 2 it turned. */
export function reversalOutcome(context: ReversalContext, next: Pick<Bar, 'c'>): 0 | 1 | 2 {
  const { kind, direction, range, invalidation, bar } = context;
  const change = (next.c - bar.c) * direction;
  if (change >= 0.25 * range) return 0;
  const turns = kind === 'reversal' || (next.c - invalidation) * direction < 0;
  return change <= -0.5 * range && turns ? 2 : 1;
}
