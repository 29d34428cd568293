/** One call or put of a strike, as the relay sends it. Prices are in index points. */
export interface OptionContract {
  bid?: number;
  ask?: number;
  last?: number;
  close?: number;
  bidTime?: number;
  askTime?: number;
  volume?: number;
  volumeTime?: number;
  oi?: number;
  /** A fraction: 0.2 is 20 %. */
  iv?: number;
  delta?: number;
  /** 1 is real time. */
  mode?: number;
  error?: string;
}

/** The options near the price of one future, as the relay serves them. */
export interface OptionsSnapshot {
  schema?: number;
  provider?: string;
  securityType?: string;
  exchange?: string;
  symbol?: string;
  multiplier?: number | string;
  futureMonth?: string;
  underlying?: { securityType?: string; localSymbol?: string };
  tradingClass?: string;
  stage?: string;
  selectedStrikes?: number;
  availableStrikes?: number;
  requestedStrikes?: number;
  selectedExpiry?: string;
  expiries?: string[];
  futures?: { month?: string; localSymbol?: string }[];
  rows?: { strike?: number; call?: OptionContract; put?: OptionContract }[];
  spot?: Pick<OptionContract, 'last' | 'bid' | 'ask' | 'bidTime' | 'askTime' | 'mode'> & {
    lastTime?: number;
  };
  connected?: boolean;
  received?: number;
  openInterestBasis?: string;
  errors?: string[];
  error?: string;
}
