import type { TechnicalSource } from '../../../chart/series/unit-source';
import type { LiveSeries } from '../../../feeds/types';
import { applyPrice } from '../../../market-time/candles/bars';
import {
  type Averages,
  emaSeries,
  smaDefinitions,
  smaMetrics,
} from '../../../market-time/indicators/averages';
import { candleMetrics } from '../../../market-time/indicators/candle-metrics';
import { bollingerBands } from '../../../market-time/indicators/oscillators';
import { confirmedPatterns } from '../../../market-time/structure/patterns';
import type { Bar } from '../../../market-time/types';
import { unitContext } from '../../../tables-alerts/conditions/unit-context';

type AverageKind = 'SMA' | 'EMA';

function averagesOf(bars: readonly Bar[], kind: AverageKind): Averages {
  return smaDefinitions.map(([length, field]) => {
    if (kind === 'SMA') return smaMetrics(bars, length, field);
    const value = emaSeries(bars, length, field).at(-1);
    return typeof value === 'number' ? { value } : null;
  });
}

function once<Value>(read: () => Value): () => Value {
  let known: { value: Value } | undefined;
  return () => (known ??= { value: read() }).value;
}

/**
 * A unit at the price of an order. Each reading is made when a condition first asks for it; without a source every one is
 * missing.
 */
export function technicalModel(
  source: (TechnicalSource & Pick<LiveSeries, 'smas' | 'emaMetrics'>) | undefined,
  price: number,
) {
  const { closed = [], current, revision = 0 } = source ?? {};
  const study = unitContext({ closed, revision });
  const forming = current && applyPrice(current, price);
  const bar = forming ?? closed.at(-1);
  return {
    source,
    closed,
    price,
    /** The forming bar brought to the price; without one, the last closed bar. */
    bar,
    /** Over the closed bars; `previous` leaves the last of them out. */
    averages(kind: AverageKind, previous = false): Averages {
      if (previous) return study(`previous ${kind} values`, () => averagesOf(closed.slice(0, -1), kind));
      const kept = kind === 'SMA' ? source?.smas : source?.emaMetrics;
      return kept ?? study(`${kind} values`, () => averagesOf(closed, kind));
    },
    metrics: once(() => bar && candleMetrics(closed, bar, forming !== undefined)),
    bands: once(() => bollingerBands(forming ? [...closed.slice(-19), forming] : closed)),
    /** The names of the double tops and bottoms that the last closed bar confirmed. */
    patterns: () => study('confirmed pattern names', () => confirmedPatterns(closed).map(({ name }) => name)),
    level(type: 'mode' | 'poc' | 'vwap'): number | undefined {
      const level = bar && source?.indicatorLevel(type, bar)?.price;
      if (Number.isFinite(level)) return level;
      return type === 'mode' ? bar?.priceMode?.price : undefined;
    },
  };
}

/** A unit as the conditions read it. */
export type TechnicalModel = ReturnType<typeof technicalModel>;
