import type { Bar } from '../../market-time/types';

/** US dollars after costs, or points times contracts. */
export type TradeUnit = 'usd' | 'points';

/** How far the price went against and for a trade: points a contract, and gross dollars where they are known. */
export interface Excursions {
  mae?: number;
  mfe?: number;
  maeUsd?: number;
  mfeUsd?: number;
  /** Measured on one-minute bars. */
  minuteEstimate?: boolean;
}

/** A closed round trip, of a replay or of an account. */
export interface RoundTrip {
  id: string;
  direction: number;
  quantity: number;
  /** Empty when no opening execution explains the exit. */
  entry: { time?: number; price?: number };
  exit: { time: number; price: number };
}

/** A round trip as the statistics count it. */
export interface Closing extends RoundTrip, Excursions {
  contract: string;
  contractId?: string;
  /** Trading day of the exit, YYYY-MM-DD. */
  day: string;
  /** Result in the chosen unit. */
  net: number;
}

/** The account with its open positions. What can't be valued is absent. */
export interface OpenEquity {
  open?: number;
  latent?: number;
  net?: number;
  drawdown?: number;
}

/** The market around one trade. */
export interface TradeChart {
  bars: Bar[];
  /** Length of a candle in ms. */
  step: number;
  tickSize?: number;
}
