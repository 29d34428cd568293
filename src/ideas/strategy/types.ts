import type { MarketState } from '../../feeds/types';
import type { TableBias } from '../../journal/bias-table/trade-bias-table';
import type { Side } from '../../trading/sides';

/** A signal of the strategy. */
export interface StrategyMark {
  side: Side;
  /** Where it is drawn: in the candle whose close gave it. */
  time: number;
  observedAt: number;
}

/** The bias of a horizon from closed candles. */
export type BiasFor = (
  horizon: string,
) => (TableBias & { confirmedAt?: number; closedStamp?: string }) | undefined;

/** The biases of a market at a time; nothing while its quotes can't be trusted. */
export type ReadBias = (state: MarketState, now: number) => BiasFor | undefined;

/** `prime` only notes how things stand. While a replay is `rebuilding` its past, signals are marked and no more. */
export interface ObserveOptions {
  prime?: boolean;
  rebuilding?: boolean;
}
