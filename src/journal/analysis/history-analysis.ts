import { detectCandlestickPatterns } from '../../chart/detectors/candlestick-patterns';
import { analyzeChartPatterns } from '../../chart/detectors/chart-pattern-analysis';
import { trendLineAnchors } from '../../chart/detectors/chart-trends';
import { priceChannel, supportResistance } from '../../chart/indicators/chart-price-indicators';
import { emaStep, smaDefinitions } from '../../market-time/indicators/averages';
import { mean } from '../../market-time/indicators/means';
import { bollingerBands, rsi } from '../../market-time/indicators/oscillators';
import { linearRegression } from '../../market-time/indicators/regression';
import { elliottWaves, ttmSqueeze } from '../../market-time/indicators/wave-squeeze';
import { type MarketStructure, marketStructure } from '../../market-time/structure/patterns';
import { rsiDivergences } from '../../market-time/structure/rsi-divergence';
import type { Bar } from '../../market-time/types';
import { average, rangeOf, rsiZone } from '../measures';
import { averagePeriods } from '../readings/extremes';
import { failedSwingExtremes } from '../readings/failed-extremes';
import { marketSetupHistory } from '../readings/setups';
import type { HistoryAnalysis, PriceBounds, SimpleAverage } from '../types';

/** Bars that make the usual range and volume of a unit. */
export const averageBars = 50;
/** Multiple of the usual range or volume from which a bar is unusual. */
export const unusualRatio = 2;

const boundsBars = 12;
const waveBars = 300;
const squeezeBars = 100;
const testedLevelSettings = { touches: 2, ticks: 10, requireSweep: false };

function simpleAverages(closed: readonly Bar[]): SimpleAverage[] {
  return smaDefinitions.flatMap(([length, field, label]) => {
    if (closed.length < length) return [];
    const price = mean(closed.slice(-length).map(bar => bar[field]));
    return Number.isFinite(price)
      ? [{ family: 'SMA' as const, label: `SMA ${label}`, price, length, field }]
      : [];
  });
}

/** The exponential averages of the close at the last bar and at the one before, by length. */
function exponentialAverages(closed: readonly Bar[]): Pick<HistoryAnalysis, 'emas' | 'previousEmas'> {
  const emas = new Map<number, number>();
  const previousEmas = new Map<number, number>();
  const closes = Float64Array.from(closed, ({ c }) => c);
  for (const length of averagePeriods) {
    if (closes.length < length) break;
    let value = mean(closes.subarray(0, length));
    let previous: number | undefined;
    for (let index = length; index < closes.length; index++) {
      previous = value;
      value = emaStep(value, closes[index], length);
    }
    emas.set(length, value);
    if (previous !== undefined) previousEmas.set(length, previous);
  }
  return { emas, previousEmas };
}

/** The last swings where they frame a range, else the extremes of the last bars. */
function rangeBoundsOf(prior: readonly Bar[], { high, low }: MarketStructure): PriceBounds | undefined {
  if (high && low && high.price > low.price) return { high: high.price, low: low.price };
  if (!prior.length) return undefined;
  const recent = prior.slice(-boundsBars);
  return { high: Math.max(...recent.map(({ h }) => h)), low: Math.min(...recent.map(({ l }) => l)) };
}

/**
 * Reads the closed bars of a unit once: everything that does not hang on the live price. `prior` are those before the
 * judged bar. Studies of many histories ask for the compact form, which leaves out what has no vote.
 */
export function historyAnalysis(
  prior: readonly Bar[],
  closed: readonly Bar[] = prior,
  tickSize = 0,
  compact = false,
): HistoryAnalysis {
  const usual = prior.slice(-averageBars);
  const hasVolumes = usual.length === averageBars && usual.every(({ v }) => v! >= 0);
  const structure = marketStructure(prior);
  return {
    baseline: usual.length,
    range: average(usual, rangeOf),
    volume: hasVolumes ? average(usual, ({ v }) => v) : undefined,
    smas: simpleAverages(closed),
    ...exponentialAverages(closed),
    structure,
    rangeBounds: rangeBoundsOf(prior, structure),
    regression: linearRegression(prior),
    structureFailures: failedSwingExtremes(closed, { tickSize }),
    trendAnchors: trendLineAnchors(closed),
    patterns: analyzeChartPatterns(closed),
    candlesticks: detectCandlestickPatterns(closed, { tickSize }),
    previousRsiSide: rsiZone(rsi(prior)),
    rsiDivergences: rsiDivergences(closed, tickSize),
    elliott: compact ? undefined : elliottWaves(closed.slice(-waveBars)),
    squeeze: compact ? undefined : ttmSqueeze(closed.slice(-squeezeBars)),
    setupHistory: marketSetupHistory(closed),
    channel: compact ? null : priceChannel(closed),
    testedLevels: compact ? [] : supportResistance(closed, tickSize, testedLevelSettings),
    closedRsi: rsi(closed),
    closedBands: bollingerBands(closed),
  };
}
