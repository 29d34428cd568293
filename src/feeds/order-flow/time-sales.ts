import type { TradePrint } from '../types';

const capacity = 500;

/** One trade of the tape. */
export interface TapeEntry {
  time: number;
  price: number;
  volume: number;
  side?: 'buy' | 'sell';
}

/** The tape of a market's latest trades. */
export interface TimeSales {
  add(time: number, trade: Pick<TradePrint, 'price' | 'volume' | 'type'>): void;
  /** The trades held, newest first; of equal times the one received last comes first. */
  recent(): TapeEntry[];
  /** Trades added so far: a reader compares it to see whether anything came. */
  readonly version: number;
}

const sides = ['buy', 'sell'] as const;

/** Creates an empty tape, a ring of the latest 500 trades. */
export function createTimeSales(): TimeSales {
  const ring: TapeEntry[] = [];
  let version = 0;
  return {
    add(time, { price, volume, type }) {
      ring[version % capacity] = { time, price, volume, side: sides[type ?? -1] };
      version++;
    },
    recent() {
      const oldest = version > capacity ? version % capacity : 0;
      return [...ring.slice(oldest), ...ring.slice(0, oldest)].reverse().sort((a, b) => b.time - a.time);
    },
    get version() {
      return version;
    },
  };
}
