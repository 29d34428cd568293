import { globexBounds } from '../../market-time/time/clock';

/** The choice that holds a trade until the futures market closes. */
export const dailyTradeSelection = 1440;

/** Durations in minutes among which the best one is looked for. */
export const journalTradeDurations: readonly number[] = [5, 10, 15, 20, 30, 60, 120, 240];

/** A unit with its length in minutes. */
export interface TradeFrame {
  key: string;
  minutes: number;
}

const oneMinute: TradeFrame = { key: '1m', minutes: 1 };
const fiveMinutes: TradeFrame = { key: '5m', minutes: 5 };
const fifteenMinutes: TradeFrame = { key: '15m', minutes: 15 };
const daily: TradeFrame = { key: '1d', minutes: 1440 };

function intradayFrame(minutes: number): TradeFrame {
  if (minutes <= 15) return oneMinute;
  return minutes <= 60 ? fiveMinutes : fifteenMinutes;
}

/** The unit whose closed bars carry the levels of a trade of so many minutes. */
export function journalTradeFrame(minutes: number): TradeFrame {
  return minutes >= dailyTradeSelection ? daily : intradayFrame(minutes);
}

/** The unit in which past trades of that duration are counted. */
export function journalTradeStatisticsFrame(minutes: number): TradeFrame {
  return minutes > dailyTradeSelection ? daily : intradayFrame(minutes);
}

/** How long a trade of that duration may last from a time on, in ms; 0 when it can't be taken then. */
export function journalTradeDurationMs(minutes: number, asOf: number): number {
  if (!(minutes > 0 && minutes < Infinity)) return 0;
  if (minutes !== dailyTradeSelection) return minutes * 60_000;
  if (!Number.isFinite(asOf)) return 0;
  const { start, end } = globexBounds(asOf);
  return asOf >= start && asOf < end ? Math.floor((end - asOf) / 60_000) * 60_000 : 0;
}
