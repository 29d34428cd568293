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

/** What the quotes of a leg say; `spread` and `change` are in per cent. */
export interface OptionPriceMetrics {
  mid?: number;
  spread?: number;
  intrinsic?: number;
  extrinsic?: number;
  change?: number;
}

/** A strike that has both legs. */
export interface AnalysedRow {
  strike: number;
  call: OptionContract;
  put: OptionContract;
  volumeRatio?: number;
  oiRatio?: number;
  callPrice: OptionPriceMetrics;
  putPrice: OptionPriceMetrics;
}

/** What the activity of the options says, and how much it may weigh. */
export interface OptionsAnalysis {
  rows: AnalysedRow[];
  /** Puts for each call, over the strikes whose two legs both have the value. */
  volumeRatio?: number;
  oiRatio?: number;
  weightedRatio?: number;
  premiumRatio?: number;
  /** From -1 (puts dominate) to 1 (calls dominate). */
  signal: number;
  direction: number;
  /** From 0 to 1; 0 whenever there is a reason. */
  quality: number;
  /** In per cent. */
  effectiveWeight: number;
  maxWeight: number;
  exposure: 0 | 1;
  coverage: number;
  eligible: number;
  reasons: string[];
  text: string;
  speech: string;
  symbol?: string;
  expiry?: string;
  spot?: number;
  nearCallOi?: number;
  nearPutOi?: number;
}
