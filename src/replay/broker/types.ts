import type { TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import type { ReplayBroker } from '../data/types';

/** The length of the bars that a relay is asked for. */
export type HistoryFrame = '1m' | '1s';

/** What a relay gives at a time. */
export interface BrokerPage {
  bars: readonly Bar[];
  regularHours?: TradingHours;
  /** It has nothing older. */
  complete?: boolean;
  /** The earliest time for which it has bars of this length. */
  availableFrom?: number;
  /** Where the next older page ends. */
  nextBefore?: number;
  before?: number;
}

/** Which bars are asked of a broker: those within [from, before). */
export interface PageRequest {
  source: ReplayBroker;
  symbol: string;
  frame: HistoryFrame;
  from: number;
  before: number;
  signal: AbortSignal;
}

/** Which days are asked of a broker: the newest `wanted` that had closed by `before`. */
export interface DaysRequest {
  source: ReplayBroker;
  symbol: string;
  before: number;
  equity: boolean;
  wanted: number;
  signal: AbortSignal;
}

/** The way to the brokers' history. */
export interface BrokerReaders {
  read(request: PageRequest): Promise<BrokerPage>;
  readDaily(request: DaysRequest): Promise<readonly Bar[]>;
}
