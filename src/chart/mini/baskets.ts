import { dailyMinutes, finvizFuturesSymbols, isFuture } from '../../feeds/mini/symbols';
import { ibkrEquityAssets } from '../../feeds/relays/ibkr-equities';
import { frames } from '../../market-time/time/frames';
import type { Frame } from '../../market-time/types';

export type BasketKey = 'futures' | 'nasdaq';

/** The panels of the dock; each has its button `chart-mini-KEY`. */
export const miniPanels = ['futures', 'nasdaq', 'timeframes'] as const;
export type MiniPanel = (typeof miniPanels)[number];

/** Instruments that are shown together, with the units in minutes and the candle counts offered for them. */
export interface Basket {
  key: BasketKey;
  name: string;
  symbols: readonly string[];
  units: readonly number[];
  counts: readonly number[];
}

/** More candles than this are offered for days only. */
export const mostIntradayBars = 100;

const options = [1, 5, 15, 30, 60];
const barChoices = [20, 40, 60, 100];

export const miniReplayFutureSymbols = Object.keys(finvizFuturesSymbols);
export const miniReplayNasdaqSymbols = ibkrEquityAssets
  .filter(({ kind }) => kind === 'stock')
  .map(({ name }) => name);

/** The two baskets, in the order of the dock. */
export const baskets: readonly Basket[] = [
  {
    key: 'futures',
    name: 'Micro futures',
    symbols: miniReplayFutureSymbols,
    units: options,
    counts: barChoices,
  },
  {
    key: 'nasdaq',
    name: 'Top 10 Nasdaq-100',
    symbols: miniReplayNasdaqSymbols,
    units: [...options, dailyMinutes],
    counts: [...barChoices, 120, 240, 420],
  },
];

/** The basket whose unit and count a symbol follows; MNQ stands in among the futures. */
export const basketOf = (symbol: string): BasketKey => (isFuture(symbol) ? 'futures' : 'nasdaq');

/** The units of the unit cards. */
export const chartTimeframes: readonly Frame[] = '1d 4h 2h 1h 30m 15m 5m 1m 30s 15s tick'
  .split(' ')
  .map(key => frames.find(frame => frame.key === key)!);

/** Candles of a unit card. */
export const timeframeCount = 60;

/** The name of a unit that is given in minutes. */
export function labelUnit(minutes: number): string {
  if (minutes < 1) return `${Math.round(minutes * 60)} s`;
  if (minutes === 60) return '1 h';
  return minutes === dailyMinutes ? 'Journalier' : `${minutes} min`;
}
