import type { MarketState } from '../../feeds/types';
import type { TradeBiasPlan } from '../../journal/review/types';
import type { SizingAccount } from '../../journal/sizing/types';
import type { OutcomeSample } from '../../journal/statistics/types';
import type { TradeIdeaScope } from '../accounts/types';
import type { TypedIdea } from './types';

/** Two dollars a point. */
export const contract = { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };

/** Risks ten points for twenty. */
export const long: TypedIdea = {
  side: 1,
  entry: 100,
  stop: 90,
  target: 120,
  durationMs: 300_000,
  contract: 'MNQ',
  symbol: 'MNQH6',
};

/** A rising market in which nothing forbids an entry. */
export const planOf = (more: Partial<TradeBiasPlan> = {}): TradeBiasPlan => ({
  direction: 1,
  label: 'Haussier',
  entry: {},
  entryAsOf: 0,
  extreme: false,
  ...more,
});

/** Past entries, of which all but the wins were stopped. */
export const sampleOf = (wins: number, entered: number): OutcomeSample => ({
  count: { target: wins, stop: entered - wins, ambiguous: 0, open: 0, unfilled: 0 },
  entered,
  total: entered,
  duration: { count: entered, median: 60_000 },
});

/** An account with a budget of 100 dollars, on a market that has just traded one point above the idea. */
export const scopeOf = (more: Partial<TradeIdeaScope> = {}): TradeIdeaScope => ({
  state: { contract, last: { price: 101, time: Date.now() } } as MarketState,
  key: 'zirivez:7',
  label: 'Compte 7',
  provider: 'zirivez',
  equity: 50_000,
  cushion: 2000,
  ...more,
});

/** The same account as the sizing sees it, flat. */
export const accountOf = ({ key, equity, cushion, error }: TradeIdeaScope): SizingAccount => ({
  key,
  equity,
  cushion,
  error,
  propFirm: true,
  existingQuantity: 0,
});
