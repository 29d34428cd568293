import type { PeriodKey } from '../periods';

/** Prices of a period of time, with its change in per cent. */
export interface PeriodCandle {
  o: number;
  h: number;
  l: number;
  c: number;
  start: number;
  end: number;
  percent: number;
  /** The range of the period of the same length before it. */
  reference?: { h: number; l: number };
}

/** The change of a stock over a period. */
export interface PeriodReturn {
  percent: number;
  changeUsd?: number;
  referencePrice?: number;
  /** The dollars were worked out from a rounded per cent. */
  usdApproximate?: true;
  start?: number;
  end?: number;
  source?: string;
  /** Made from closed candles, not from the quotes that came in. */
  historical?: true;
}

/** The prices of one day. */
export interface DailyBar {
  /** New York date, YYYY-MM-DD. */
  date: string;
  o: number;
  h: number;
  l: number;
  c: number;
}

/** What one source tells of a stock; whatever it doesn't know is absent. */
export interface NasdaqQuote {
  price?: number;
  /** Change since the previous close, in per cent and in dollars. */
  percent?: number;
  change?: number;
  time?: number;
  /** False when `time` is the moment at which the answer came in. */
  tradeTime?: false;
  /** The source as the trader reads it. */
  feed?: string;
  /** Market data mode of the IBKR relay, from 1 (live) to 4. */
  mode?: number;
  delayed?: boolean;
  candles?: Partial<Record<PeriodKey, PeriodCandle>>;
  rollingReturns?: Partial<Record<PeriodKey, PeriodReturn>>;
  daily?: DailyBar[];
}

/** Quotes by symbol. */
export type NasdaqQuotes = ReadonlyMap<string, NasdaqQuote>;

/** The change of a stock over a period, as far as its quote tells it. */
export function nasdaqPeriodPerformance(
  quote: NasdaqQuote | undefined,
  period: PeriodKey = 'regular',
): PeriodReturn | PeriodCandle | undefined {
  if (!quote) return undefined;
  if (period !== 'regular') return quote.candles?.[period] ?? quote.rollingReturns?.[period];
  const { percent, time, feed, rollingReturns } = quote;
  if (rollingReturns?.regular) return rollingReturns.regular;
  return Number.isFinite(percent) ? { percent: percent!, end: time, source: feed } : undefined;
}
