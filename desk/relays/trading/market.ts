/*
 * Gives the books one market for both futures and stocks. Each question tries the futures first,
 * whose listings are made on first use from the instruments; a symbol without futures terms is
 * then treated as a stock, with fixed terms and a single price in place of a spread. Both kinds
 * follow the same desk clock.
 */
import type { SteeredTape } from '../../broker/steered-tape';
import { createTapeMarket, type Listing } from '../../broker/tape-market';
import type { BookMarket } from '../../broker/types';
import type { DeskClock } from '../../clock';
import type { Contracts } from '../../market/contracts';
import { stockOf } from '../../providers/finviz-companies';
import { createInstruments } from '../instruments';

const stockTerms = { tickSize: 0.01, pointValue: 1, fee: 0, commission: 0.005 };

/** The market behind the relays' books. A symbol is the local one, such as MNQH6, or that of a stock. */
export function createRelayMarket(tape: SteeredTape, clock: DeskClock, contracts: Contracts) {
  const find = createInstruments({ tape, clock, contracts });
  const listings = new Map<string, Listing | undefined>();
  function list(symbol: string): Listing | undefined {
    // The multiplier is guessed from the symbol only when the instrument has none. MNQH6 starts
    // with M, so it gets 2 and not 20. An unknown symbol has no source and ends as undefined.
    const { source, tickSize = 0, multiplier = symbol.startsWith('NQ') ? 20 : 2 } = find(symbol) ?? {};
    // The value of one tick picks the costs: 0.25 x 20 = 5 takes the higher pair, 0.25 x 2 = 0.5
    // the lower.
    const costs =
      multiplier * tickSize >= 5 ? { fee: 1.4, commission: 0.85 } : { fee: 0.37, commission: 0.25 };
    return source && { instrument: source, tickSize, pointValue: multiplier, ...costs };
  }
  const futures = createTapeMarket(tape, clock, symbol => {
    // `has` is asked instead of `get` so that a symbol without a listing is remembered too and not
    // looked up again.
    if (!listings.has(symbol)) listings.set(symbol, list(symbol));
    return listings.get(symbol);
  });

  const market: BookMarket = {
    now: futures.now,
    terms: symbol => futures.terms(symbol) ?? (find(symbol) && stockTerms),
    quote(symbol) {
      if (futures.terms(symbol)) return futures.quote(symbol);
      // Rounds to cents through text and back to a number. It throws for a symbol that is no known
      // stock, so `terms` should be asked first.
      const last = +stockOf(symbol)!.day(clock.now()).price.toFixed(2);
      return { last, bid: last, ask: last };
    },
    prints: (symbol, after) =>
      futures.terms(symbol) ? futures.prints(symbol, after) : find(symbol)!.trades(after, clock.now()),
  };
  // Looked up once, when the market is made: `mnq` and `nq` keep their contract for its whole
  // life, and creation throws when no active contract has the root.
  const lead = (root: string) =>
    contracts.available.find(({ name, activeContract }) => activeContract && name.startsWith(root))!.name;
  return { ...market, find, moveToPnl: futures.moveToPnl, mnq: lead('MNQ'), nq: lead('NQ') };
}

export type RelayMarket = ReturnType<typeof createRelayMarket>;
