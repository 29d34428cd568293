import type { Bar } from '../../market-time/types';
import { type CandlestickSection, type PatternContext, rules, type ShapedCandle } from './candlestick-rules';

/** Name of the candlestick patterns among the overlays of a unit. */
export const candlestickOverlay = 'Chandeliers japonais';

/** Titles under which menus group the patterns, in their order. */
export const candlestickSections: readonly { id: CandlestickSection; name: string }[] = [
  { id: 'reversal', name: 'Retournement' },
  { id: 'continuation', name: 'Continuation' },
  { id: 'context', name: 'Indécision et figures contextuelles' },
];

/** Every pattern as menus offer it. */
export const candlestickTypes: readonly { id: string; name: string; section: CandlestickSection }[] =
  rules.map(({ id, name, section }) => ({ id, name, section }));

/** A pattern found on closed candles. */
export interface CandlestickPattern {
  id: string;
  name: string;
  /** Number of candles. */
  length: number;
  /** 1 bullish, -1 bearish, 0 indecision. */
  direction: number;
  category: CandlestickSection;
  high: number;
  low: number;
  first: ShapedCandle;
  last: ShapedCandle;
  /** Start of the candle that confirmed it; absent while it waits and when it failed. */
  confirmedAt?: number;
  /** The next candle did not confirm it. */
  invalid: boolean;
  /** Candles closed since the confirming one. */
  age?: number;
}

/** What to look for. */
export interface CandlestickOptions {
  tickSize?: number;
  /** Ids of the wanted patterns; every pattern when absent, none when empty. */
  types?: readonly string[];
  /** Newest candles on which a pattern may end. */
  lookback?: number;
}

const longestPattern = 5;
/** Candles before a pattern that tell its trend, and fewest that can. */
const contextLength = 5;
const leastContext = 3;
/** Candles after its confirmation during which a pattern is evidence. */
const freshFor = 2;

/** The candle with its measures; nothing when a price is missing or the candle has no range. */
function shape(bar: Bar): ShapedCandle | undefined {
  const { o, h, l, c } = bar;
  if (![o, h, l, c].every(Number.isFinite) || !(h > l)) return undefined;
  const top = Math.max(o, c);
  const bottom = Math.min(o, c);
  // The new fields first: adding them to a copy costs several times as much.
  return {
    top,
    bottom,
    mid: (top + bottom) / 2,
    body: top - bottom,
    side: Math.sign(c - o),
    upper: h - top,
    lower: bottom - l,
    range: h - l,
    ...bar,
  };
}

/** The trend and the usual range of the candles just before the one at `first`. */
function trendBefore(
  candles: readonly (ShapedCandle | undefined)[],
  first: number,
  tickSize: number,
): PatternContext {
  const before = candles
    .slice(Math.max(0, first - contextLength), first)
    .filter(candle => candle !== undefined);
  const count = before.length;
  const m = count ? before.reduce((sum, { range }) => sum + range, 0) / count : 0;
  const context = { t: 0, m, tolerance: Math.max(tickSize, 0.06 * m) };
  if (count < leastContext) return context;
  const start = before[0].o;
  const middle = before[Math.floor(count / 2)].c;
  const end = before[count - 1].c;
  const side = Math.sign(end - start);
  const isSteady = side * (middle - start) > 0 && side * (end - middle) > 0;
  if (isSteady && Math.abs(end - start) >= 0.9 * m) context.t = side;
  return context;
}

/** For these patterns the trend before them decides what they mean. */
const readsTrend = (id: string) => id === 'pin-bar' || id === 'false-inside';

function categoryOf(id: string, section: CandlestickSection, direction: number, trend: number) {
  if (direction === 0) return 'context';
  if (!readsTrend(id)) return section;
  if (trend === 0) return 'context';
  return trend === direction ? 'continuation' : 'reversal';
}

/**
 * The candlestick patterns that end on the newest closed candles: those of the newest candle first, and for one
 * candle in the order of the rules.
 */
export function detectCandlestickPatterns(
  closed: readonly Bar[],
  { tickSize = 0, types, lookback = 4 }: CandlestickOptions = {},
): CandlestickPattern[] {
  const active = types ? rules.filter(({ id }) => types.includes(id)) : rules;
  const patterns: CandlestickPattern[] = [];
  if (!active.length) return patterns;
  const candles = closed.slice(-(lookback + longestPattern + contextLength)).map(shape);
  const newest = candles.length - 1;
  const contexts: PatternContext[] = [];

  for (let end = newest; end >= 0 && end > newest - lookback; end--) {
    // The candles up to this one, by their number: patterns of one length share them.
    const groups: (ShapedCandle[] | undefined)[] = [];
    let group: ShapedCandle[] = [];
    for (let length = 1, candle = candles[end]; candle; length++, candle = candles[end + 1 - length]) {
      group = [candle, ...group];
      groups[length] = group;
      if (length === longestPattern) break;
    }

    for (const { id, name, section, length, confirm, test } of active) {
      const pattern = groups[length];
      if (!pattern) continue;
      const start = end + 1 - length;
      const context = (contexts[start] ??= trendBefore(candles, start, tickSize));
      const direction = test(pattern, context);
      if (direction === undefined) continue;

      const high = Math.max(...pattern.map(({ h }) => h));
      const low = Math.min(...pattern.map(({ l }) => l));
      const next = candles[end + 1];
      const waits = confirm && direction !== 0;
      const confirms = next && (direction > 0 ? next.c > high : next.c < low);
      const confirmed = waits ? (confirms ? end + 1 : undefined) : end;
      patterns.push({
        id,
        name,
        length,
        direction,
        category: categoryOf(id, section, direction, context.t),
        high,
        low,
        first: pattern[0],
        last: pattern[length - 1],
        confirmedAt: confirmed === undefined ? undefined : candles[confirmed]!.time,
        invalid: waits && next !== undefined && !confirms,
        age: confirmed === undefined ? undefined : newest - confirmed,
      });
    }
  }
  return patterns;
}

/**
 * The patterns that speak for a side now: freshly confirmed, and not refuted by the reference price. The freshest
 * come first, of equally fresh ones the longest.
 */
export function candlestickEvidence(
  patterns: readonly CandlestickPattern[] = [],
  reference?: number,
): CandlestickPattern[] {
  const holds = ({ direction, high, low }: CandlestickPattern) =>
    !Number.isFinite(reference) || (direction > 0 ? reference! >= low : reference! <= high);
  return patterns
    .filter(pattern => {
      const { direction, category, age } = pattern;
      const isFresh = age !== undefined && age <= freshFor;
      return isFresh && direction !== 0 && category !== 'context' && holds(pattern);
    })
    .sort((a, b) => a.age! - b.age! || b.length - a.length);
}

/** The name of a pattern with what it says and whether it is confirmed. */
export function candlestickCaption({
  name,
  direction,
  category,
  invalid,
  confirmedAt,
}: Pick<CandlestickPattern, 'name' | 'direction' | 'category' | 'invalid' | 'confirmedAt'>): string {
  let meaning = 'Indécision / contexte';
  if (category === 'reversal') meaning = `Retournement ${direction > 0 ? 'haussier' : 'baissier'}`;
  if (category === 'continuation') meaning = `Continuation ${direction > 0 ? 'haussière' : 'baissière'}`;
  const state = invalid ? ' · Sans confirmation' : confirmedAt === undefined ? ' · À confirmer' : '';
  return `${name} · ${meaning}${state}`;
}
