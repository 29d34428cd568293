import type { MinuteReader } from '../../market-time/candles/cme-daily-loader';
import type { HistoryPageOptions } from '../relays/history-page';
import type { AlertSink, FeedState, LiveMarketState } from '../types';
import type { StockDayReaders } from './types';

/** What the readers of the chart's older bars need. */
export interface ChartHistoryContext {
  state: FeedState;
  alerts: AlertSink;
  requestPanel(): void;
  requestChart(): void;
  /** Ends the session that VevozudU no longer accepts. */
  rejectSession(token: string): void;
  /** The chart's unit and how many bars it shows. */
  chartFrame(): string;
  chartBarCount(): number;
  /** Looks again at what the chart needs. */
  again(state: LiveMarketState): void;
  /** What helps a read from the IBKR relay along. */
  ibkr: HistoryPageOptions;
  /** Reads minutes through the Rithmic relay, which is started where that is possible. */
  readRithmicMinutes: MinuteReader;
  /** Who has the days of a stock that IBKR lacks, where this window has them. */
  stockDayReaders?(): StockDayReaders | undefined;
}

/** How long a history stays as it is after a sound answer, and after a failure. */
export const retryAfterSuccess = 45 * 60_000;
export const retryAfterError = 45_000;

/** Whether a state is the live one and nothing covers its chart. */
export function isShownLive({ state: store }: ChartHistoryContext, state: LiveMarketState): boolean {
  return store.market === state && !store.replayMarket && !state.abort.signal.aborted;
}

/** A micro future whose expiry IBKR has not confirmed has no history yet. */
export const hasContract = ({ contract }: LiveMarketState): boolean =>
  contract !== undefined && !(contract.microRoot && contract.conId === undefined);
