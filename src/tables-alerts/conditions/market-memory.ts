import type { MarketState } from '../../feeds/types';

type Memories = ReadonlyMap<object, Map<unknown, unknown>>;

const markets = new WeakMap<MarketState, Map<object, Map<unknown, unknown>>>();

/**
 * What one watcher remembers of each market, under keys of its own, until the market goes away. A new record takes the
 * place of an old one, and none is changed after its look: so a replay that goes back finds the old ones as they were.
 */
export function createMarketMemory<Key, Entry>(): (state: MarketState) => Map<Key, Entry> {
  const watcher = {};
  return state => {
    let memories = markets.get(state);
    if (!memories) markets.set(state, (memories = new Map()));
    let own = memories.get(watcher);
    if (!own) memories.set(watcher, (own = new Map()));
    return own as Map<Key, Entry>;
  };
}

const copyOf = (memories: Memories = new Map()) =>
  new Map([...memories].map(([watcher, own]) => [watcher, new Map(own)]));

/** What all watchers remember of a market now. */
export const copyMemories = (state: MarketState): Memories => copyOf(markets.get(state));

/** Lets all watchers go on from what they once remembered, on this market or on the one that it replaces. */
export function restoreMemories(state: MarketState, memories: Memories): void {
  markets.set(state, copyOf(memories));
}
