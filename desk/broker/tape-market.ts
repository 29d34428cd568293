import type { DeskClock } from '../clock';
import { type Instrument, tick } from '../market/tape';
import type { Book } from './book';
import type { SteeredTape } from './steered-tape';
import type { BookMarket, Terms } from './types';

/** What a broker knows of one of its symbols. */
export type Listing = Terms & { instrument: Instrument };

/** The simulated market for a book, and the hand on its price. */
export function createTapeMarket(
  tape: SteeredTape,
  clock: DeskClock,
  list: (symbol: string) => Listing | undefined,
) {
  const present = () => Math.max(clock.now(), tape.steeredAt);
  const source = (symbol: string) => {
    const listing = list(symbol);
    if (!listing) throw new Error(`"${symbol}" is not listed.`);
    return { ...listing, from: listing.instrument.tape ?? tape };
  };

  const market: BookMarket = {
    now: () => clock.now(),
    terms: list,
    quote(symbol) {
      const { instrument, from, tickSize } = source(symbol);
      const { price, bought } = from.last(instrument, present());
      // A held market has no spread: whoever holds it wants to know the price of the fill.
      const spread = from === tape && tape.held ? 0 : tickSize;
      const beside = (points: number) => +(price + points).toFixed(8);
      return { last: price, bid: beside(bought ? -spread : 0), ask: beside(bought ? 0 : spread) };
    },
    prints(symbol, after) {
      const { instrument, from } = source(symbol);
      return from.trades(instrument, after, present());
    },
  };

  const moveBy = (points: number, held = tape.held) =>
    tape.steer(clock.now(), Math.round(points / tick), held);

  return {
    ...market,
    /** Moves the Nasdaq-100 at once. A held market stays held, unless told otherwise. */
    moveBy,
    /** Moves the price until the account's positions show this open result, or just beyond it. */
    moveToPnl(book: Book, account: string, pnl: number, held = tape.held): void {
      let slope = 0;
      for (const { symbol, quantity } of book.positions(account)) {
        const { from, pointValue } = source(symbol);
        if (from === tape) slope += quantity * pointValue;
      }
      if (!slope) throw new Error('This account holds nothing that moves with the Nasdaq-100.');
      const ticks = (pnl - book.openPnl(account)) / slope / tick;
      moveBy(Math.sign(ticks) * Math.ceil(Math.abs(ticks) - 1e-9) * tick, held);
    },
  };
}
