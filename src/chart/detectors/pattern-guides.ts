import type { MarketState } from '../../feeds/types';
import { barEnd } from '../../market-time/time/clock';
import type { Bar, Frame } from '../../market-time/types';
import { displayChartSeries } from '../series/displayed-series';
import { technicalRiskData } from '../series/unit-source';

/** A pattern that was found on a unit. */
export interface PatternGuide<Pattern> {
  frame: Frame;
  pattern: Pattern;
}

/** How the patterns of one overlay kind are found. */
export interface PatternDetector<Pattern> {
  /** The kind is drawn for the unit. */
  isChosen(key: string): boolean;
  /** The types to look for: the trader's choice for the unit, else the default ones. The same list while unchanged. */
  types(key: string): readonly string[];
  detect(bars: readonly Bar[], types: readonly string[], tickSize: number): Pattern[];
}

const windowBars = 104;

interface KnownGuides<Pattern> {
  first: Bar;
  last: Bar;
  names: readonly string[];
  guides: PatternGuide<Pattern>[];
}

/** Reads the patterns of one kind, unit by unit; a unit is studied again when one of its candles closes. */
export function createPatternGuides<Pattern>({ isChosen, types, detect }: PatternDetector<Pattern>) {
  const known = new Map<string, KnownGuides<Pattern>>();

  /** The patterns of a unit in the last closed candles that ended by `cutoff`. */
  return function chartPatternsForFrame(
    frame: Frame,
    market: MarketState | undefined,
    now: number,
    cutoff: number,
  ): PatternGuide<Pattern>[] {
    const { key } = frame;
    if (!market || !isChosen(key)) return [];
    const names = types(key);
    if (!names.length) return [];
    const source = frame.rolling ? technicalRiskData(market, key, now) : displayChartSeries(market, key, now);
    const closed = source?.closed ?? [];
    let end = closed.length;
    while (end > 0 && barEnd(frame, closed[end - 1]) > cutoff) end--;
    if (!end) return [];

    const bars = closed.slice(Math.max(0, end - windowBars), end);
    const [first, last] = [bars[0], bars[bars.length - 1]];
    let study = known.get(key);
    if (study?.first !== first || study.last !== last || study.names !== names) {
      const patterns = detect(bars, names, market.contract?.tickSize ?? Number.NaN);
      study = { first, last, names, guides: patterns.map(pattern => ({ frame, pattern })) };
      known.set(key, study);
    }
    return study.guides;
  };
}
