import type { Direction } from '../archive/types';
import type { TrendReference } from './types';

type Closes = readonly { c: number }[];

/** The least-squares line through some closes; `slope` is in points a candle. */
export interface Trend {
  direction: Direction;
  slope: number;
}

/** The trend against which a move counts as continuation or correction. */
export interface ReferenceTrend extends Trend {
  method: 'chart-regression' | 'linear-regression';
  /** Closes used. */
  window: number;
  reference?: TrendReference;
}

/** As many closes as the chart's own regression line has. */
const chartWindow = 20;
const chartSources: readonly string[] = ['chart-regression', 'journal-projection'];

/** The trend of the closes by their position: a gap in time is one step. Only an exactly flat fit has no direction. */
export function recognitionTrend(bars: Closes): Trend {
  const centre = (bars.length - 1) / 2;
  let products = 0;
  let squares = 0;
  bars.forEach(({ c }, at) => {
    products += (at - centre) * (c - bars[0].c);
    squares += (at - centre) ** 2;
  });
  const slope = products / squares;
  if (!slope || !Number.isFinite(slope)) return { direction: 0, slope: 0 };
  return { direction: slope > 0 ? 1 : -1, slope };
}

/** The trend of the last 20 closes when the reference is the chart's at this very moment, else of them all. */
export function recognitionReferenceTrend(
  bars: Closes,
  { minutes, asOf, trendReference }: { minutes: number; asOf: number; trendReference?: TrendReference },
): ReferenceTrend {
  const isLive =
    trendReference &&
    chartSources.includes(trendReference.source) &&
    trendReference.minutes === minutes &&
    Number.isFinite(asOf) &&
    trendReference.asOf === asOf;
  if (!isLive) return { ...recognitionTrend(bars), method: 'linear-regression', window: bars.length };
  const recent = bars.slice(-chartWindow);
  const window = recent.length;
  return {
    ...recognitionTrend(recent),
    method: 'chart-regression',
    window,
    reference: { source: 'chart-regression', minutes, asOf, window },
  };
}

/** The reference trend of the live chart. */
export function liveRecognitionReference(
  bars: Closes,
  { minutes, asOf }: { minutes: number; asOf: number },
): ReferenceTrend {
  const trendReference = { source: 'chart-regression', minutes, asOf } as const;
  return recognitionReferenceTrend(bars, { minutes, asOf, trendReference });
}

/** Tells the trader which trend the scenarios are named after; empty without the chart's reference. */
export function recognitionReferenceLabel(forecast?: {
  trendReference?: Pick<TrendReference, 'minutes' | 'window'>;
  direction?: number;
}): string {
  if (!forecast?.trendReference) return '';
  const { direction = 0 } = forecast;
  const { minutes, window = chartWindow } = forecast.trendReference;
  const way = direction > 0 ? 'haussière' : direction < 0 ? 'baissière' : 'neutre';
  return `Référence graphique ${minutes} min · ${way} · ${window} dernières bougies`;
}
