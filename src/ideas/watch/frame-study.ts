import { type ReversalContext, reversalContext } from '../../journal/readings/reversal-context';
import { volatilityHistory } from '../../journal/statistics/volatility';
import { firstBarFrom } from '../../market-time/candles/bars';
import { emaSeries, smaSeries } from '../../market-time/indicators/averages';
import { runningMean } from '../../market-time/indicators/means';
import { rsiSeries, trueRange } from '../../market-time/indicators/oscillators';
import type { Bar } from '../../market-time/types';

/** What is known of a bar at its close. */
export interface FrameReading {
  bar: Bar;
  end: number;
  /** The trend: 1, -1 or 0. */
  direction: number;
  /** Only an active one. */
  reversal?: ReversalContext;
  atr: number;
  ema20?: number;
  rsi?: number;
  /** Against the mean of the 50 bars before. */
  volume?: number;
  range?: number;
}

/** The closed bars of a unit, oldest first, and their readings. */
export interface FrameStudy {
  key: string;
  bars: readonly Bar[];
  interval: number;
  /** Made when asked: most bars never are. */
  reading(index: number): FrameReading | undefined;
}

/** What a higher unit says; no direction without a recent bar. */
export interface UnitDirection {
  key: string;
  direction?: number;
}

/** Bars before this one have no trend and no ratios. */
export const warmUpBars = 50;
const atrPeriod = 14;

/** Reads the closed bars of a unit. */
export function frameStudy(key: string, bars: readonly Bar[], interval: number): FrameStudy {
  const [fast, slow, base] = [emaSeries(bars, 10), emaSeries(bars, 20), smaSeries(bars, 50)];
  const [ranges, rsi] = [volatilityHistory(bars, warmUpBars), rsiSeries(bars, 14)];
  const nextVolume = runningMean(warmUpBars);
  const volumes = bars.map(({ v }) => nextVolume(v ?? 0));
  let atr = 0;
  const atrs = bars.map((bar, index) => {
    if (index) atr += (trueRange(bar, bars[index - 1].c) - (index > atrPeriod ? atr : 0)) / atrPeriod;
    return atr;
  });

  function trendAt(index: number): number {
    if (index < warmUpBars) return 0;
    const [ema10, ema20, sma50] = [fast[index]!, slow[index]!, base[index]!];
    const gaps = [bars[index].c - ema10, ema10 - ema20, ema20 - sma50, ema20 - slow[index - 1]!];
    return [1, -1].find(side => gaps.every(gap => gap * side > 0)) ?? 0;
  }

  function reading(index: number): FrameReading | undefined {
    const bar = bars[index];
    if (!bar) return undefined;
    const usualVolume = volumes[index - 1] ?? 0;
    return {
      bar,
      end: bar.time + interval,
      direction: trendAt(index),
      get reversal() {
        const context = reversalContext(bars, index, { interval });
        return context?.active ? context : undefined;
      },
      atr: atrs[index],
      ema20: slow[index] ?? undefined,
      rsi: rsi[index],
      volume: usualVolume > 0 ? (bar.v ?? 0) / usualVolume : undefined,
      range: ranges[index]?.ratio,
    };
  }
  return { key, bars, interval, reading };
}

/** The side of a bar as a reversal, or as a trend. */
export const signalSide = (signal: FrameReading, reversal: boolean): number =>
  reversal ? (signal.reversal?.reversal ?? 0) : signal.direction;

/** The last bar that had closed at a time, unless the next one should have too. */
function atTime({ bars, interval, reading }: FrameStudy, time: number): FrameReading | undefined {
  const found = reading(firstBarFrom(bars, time - interval + 1) - 1);
  return found && time - found.end < interval ? found : undefined;
}

/** The higher units at a time, when they confirm a side: one of them a reversal, two and none against it a trend. */
export function alignedHorizons(
  studies: readonly FrameStudy[],
  time: number,
  side: number,
  reversal: boolean,
): UnitDirection[] | undefined {
  const units = studies.map(study => ({ key: study.key, direction: atTime(study, time)?.direction }));
  const aligned = units.filter(({ direction }) => direction === side).length;
  const isUnopposed = units.every(({ direction }) => direction === side || direction === 0);
  return (reversal ? aligned >= 1 : aligned >= 2 && isUnopposed) ? units : undefined;
}
