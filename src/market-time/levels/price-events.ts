import type { CandleMetrics } from '../indicators/candle-metrics';
import type { Bar } from '../types';

/** How a price went through a level. Leaving the level is a crossing, merely reaching it is none. */
export function priceCrossDirection(previous: number, price: number, level: number): '↑' | '↓' | '' {
  if (!Number.isFinite(level)) return '';
  if (previous <= level && price > level) return '↑';
  if (previous >= level && price < level) return '↓';
  return '';
}

export type PriceEvent = 'Nouveau high' | 'Nouveau low' | 'Open ↑' | 'Open ↓';

const noEvents: readonly PriceEvent[] = [];

/** What a new price does to a bar. The bar is the one before the new price changed it. */
export function alertEvents(
  { o, h, l }: Pick<Bar, 'o' | 'h' | 'l'>,
  previous: number | null | undefined,
  price: number,
): readonly PriceEvent[] {
  const crossing = previous == null ? '' : priceCrossDirection(previous, price, o);
  // Most trades change nothing: they cost no list.
  if (!crossing && price <= h && price >= l) return noEvents;
  const events: PriceEvent[] = [];
  if (price > h) events.push('Nouveau high');
  if (price < l) events.push('Nouveau low');
  if (crossing) events.push(`Open ${crossing}`);
  return events;
}

/** What is unusual about a bar. */
export interface IndicatorAlerts {
  rsi: 'Surachat' | 'Survente' | '';
  volume: boolean;
  volatility: boolean;
}

/** Judges a bar's metrics; `threshold` is the multiple of the usual volume or range that counts as unusual. */
export function indicatorAlerts(
  { rsi, volumeRatio, rangeRatio }: Pick<CandleMetrics, 'rsi' | 'volumeRatio' | 'rangeRatio'>,
  threshold: number,
): IndicatorAlerts {
  return {
    rsi: rsi === null ? '' : rsi >= 70 ? 'Surachat' : rsi <= 30 ? 'Survente' : '',
    volume: volumeRatio !== null && volumeRatio >= threshold,
    volatility: rangeRatio !== null && rangeRatio >= threshold,
  };
}
