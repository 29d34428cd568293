/*
 * Keeps the targets and stops of open positions in the simulated TWS. Exits are ordinary orders
 * marked as protection, so what covers a position is read back from the order list each time
 * rather than stored here. The only state kept is the adjustments: adding a contract can leave one
 * behind, and repeated calls to `settle` carry it on once the entry is done. Levels are checked
 * before orders are placed or moved for them.
 */
import type { Book } from '../../broker/book';
import { onGrid } from '../../broker/matching';
import type { BookPosition, OrderRequest } from '../../broker/types';
import type { Faults } from '../../faults';
import { remaining, shownPrice, type TwsOrder, type TwsOrders } from './ibkr-orders';
import { demand, type Fields } from './requests';

/** The exits of some contracts; a side without one is null or absent. */
export interface Tranche {
  /**
   * A count without direction, also for a short.
   */
  quantity: number;
  target?: number | null;
  stop?: number | null;
}

/** The shift of a position's exits to its new average, after a contract was added. */
interface Adjustment {
  account: string;
  symbol: string;
  /**
   * Pending while the entry works, adjusting for a short time after it ends, then confirmed or, if
   * the exits can't be shifted, review. The last two are final.
   */
  state: 'pending' | 'adjusting' | 'review' | 'confirmed';
  /**
   * The signed size expected once the added contract is filled.
   */
  quantity: number;
  message?: string;
  entry: TwsOrder;
  /**
   * The position's average before the add, from which the shift is measured.
   */
  before: number;
}

/**
 * Milliseconds between the end of the entry and the shift of the exits.
 */
const adjustTime = 400;
const sides = [
  ['target', 'limit'],
  ['stop', 'stop'],
] as const;

/** The levels of a tranche as the book takes them with an entry. */
export const attached = ({ target, stop }: Omit<Tranche, 'quantity'>) => ({
  takeProfit: target ? { price: target } : undefined,
  stopLoss: stop ? { price: stop } : undefined,
});

/** The exits that the IBKR relay keeps for positions. */
export function createProtections(book: Book, orders: TwsOrders, faults: Faults) {
  const adjustments = new Map<string, Adjustment>();
  const ofKind = ({ account, symbol }: BookPosition, kind: string) =>
    orders.protections(account, symbol).filter(row => row.order.kind === kind);

  /** Refuses levels that are off the grid or would fill at once. */
  function check(
    symbol: string,
    direction: number,
    { target, stop }: Omit<Tranche, 'quantity'>,
    from?: number,
  ) {
    const reference = from ?? book.market.quote(symbol).last;
    const { tickSize } = book.market.terms(symbol)!;
    // `way` is 1 for a level that must lie above the reference and -1 for one below. For a long at
    // 20,000, a target of 20,010 and a stop of 19,990 fit; a level equal to the reference doesn't.
    // A missing level passes.
    const fits = (price: number | null | undefined, way: number) =>
      !price || (onGrid(price, tickSize) === price && (price - reference) * way > 0);
    demand(target || stop, 'Indique un TP ou un SL.', 400);
    demand(fits(target, direction) && fits(stop, -direction), 'Le TP ou le SL est du mauvais côté du cours.');
  }

  function placeExit(
    position: BookPosition,
    kind: 'limit' | 'stop',
    price: number,
    size: number,
    oco: string,
  ) {
    const { account, symbol, quantity } = position;
    const side = quantity > 0 ? 'sell' : 'buy';
    return orders.place({ account, symbol, side, kind, size, [kind]: price, oco }, { protection: true })[0];
  }

  /** The one target and the one stop that cover a whole position. */
  function covering(position: BookPosition) {
    // Null means that the side has no exits, undefined that they don't cover the position at a
    // single price. For 3 contracts, targets of 2 and 1 at one price give that price; at two
    // prices they give undefined.
    const [target, stop] = sides.map(([, kind]) => {
      const exits = ofKind(position, kind).map(row => row.order);
      if (!exits.length) return null;
      const isWhole = exits.reduce((sum, exit) => sum + remaining(exit), 0) === Math.abs(position.quantity);
      return isWhole && new Set(exits.map(shownPrice)).size === 1 ? shownPrice(exits[0]) : undefined;
    });
    return target !== undefined && stop !== undefined && (target || stop) ? { target, stop } : undefined;
  }

  function adjust(adjustment: Adjustment): void {
    const { account, symbol, entry, before } = adjustment;
    if (entry.order.status === 'working') return;
    const position = book.position(account, symbol);
    // Set before the wait, so that the state shows the work as begun while the time runs.
    adjustment.state = 'adjusting';
    if (book.market.now() < entry.order.updated + adjustTime) return;
    // Without a filled entry or a position there is no new average to follow.
    if (faults.relayOrders.addNeedsReview || !position || entry.order.status !== 'filled') {
      Object.assign(adjustment, { state: 'review', message: 'Recalcul TP/SL à vérifier dans TWS.' });
      return;
    }
    const { tickSize } = book.market.terms(symbol)!;
    // Moves each exit by the change of the average: from 20,000 to 20,004, a target of 20,050 goes
    // to 20,054, then onto the tick grid.
    for (const row of orders.protections(account, symbol))
      orders.move(row, onGrid(shownPrice(row.order)! + position.average - before, tickSize));
    adjustment.state = 'confirmed';
  }

  return {
    check,
    covering,
    adjustments,
    settle(): void {
      for (const adjustment of adjustments.values())
        if (adjustment.state === 'pending' || adjustment.state === 'adjusting') adjust(adjustment);
    },

    /** One price a side: what exists is moved, what is missing is linked to the other side. */
    set(position: BookPosition, levels: Omit<Tranche, 'quantity'>): Fields {
      check(position.symbol, Math.sign(position.quantity), levels);
      const given = sides.filter(([field]) => levels[field]);
      const ids = given.map(([field, kind]) => {
        const price = levels[field]!;
        const existing = ofKind(position, kind);
        // All exits of this kind go to the one price, even if they stood at several.
        for (const row of existing) orders.move(row, price);
        if (existing.length) return existing[0].id;
        // Each exit on the other side gets a partner of its remaining size in its own OCO group,
        // so they can cancel each other. When both levels are new, the target is placed first and
        // the stop then finds it here.
        const others = ofKind(position, kind === 'stop' ? 'limit' : 'stop').map(row => row.order);
        if (others.length)
          return others.map(other => placeExit(position, kind, price, remaining(other), other.oco!))[0];
        return placeExit(position, kind, price, Math.abs(position.quantity), `position ${book.newId()}`);
      });
      return { ids, ...(given.length === 1 && { changedPrice: levels[given[0][0]] }) };
    },

    setTiers(position: BookPosition, tiers: Tranche[]): Fields {
      const { account, symbol, quantity } = position;
      demand(!orders.working(account, symbol).length, 'Des ordres sont déjà ouverts sur cette échéance.');
      const total = tiers.reduce((sum, tier) => sum + tier.quantity, 0);
      // The sum must match exactly: a short of 3 takes tiers of 2 and 1.
      demand(total === Math.abs(quantity), 'Les paliers doivent couvrir la position entière.');
      for (const tier of tiers) check(symbol, Math.sign(quantity), tier);
      // Each tier has its own OCO group, so an exit that fills leaves the other tiers in place.
      const brackets = tiers.map(tier => {
        const oco = `position ${book.newId()}`;
        return sides.flatMap(([field, kind]) =>
          tier[field] ? [placeExit(position, kind, tier[field], tier.quantity, oco)] : [],
        );
      });
      return { brackets, ids: brackets.flat() };
    },

    /** One more contract, with exits of its own at the position's prices. */
    add(position: BookPosition, request: OrderRequest, body: Fields, rejected: boolean): Fields {
      const { account, symbol, quantity, average } = position;
      const levels = covering(position);
      // A side without exits is null here, so the body must send null for it; leaving the field
      // out is refused.
      const isSame = levels?.stop === body.stop && levels?.target === body.target;
      demand(
        levels && isSame && request.side === (quantity > 0 ? 'buy' : 'sell'),
        'Les protections ont changé.',
      );
      // A limit entry is measured from its own price, any other from the last price.
      check(symbol, Math.sign(quantity), levels, request.limit);
      const isLimit = request.kind === 'limit';
      const ids = orders.place({ ...request, ...attached(levels) }, isLimit ? { protectedLimit: true } : {}, {
        rejected,
        exitMarks: isLimit ? 'protectedLimitParentId' : '',
      });
      // Replaces an earlier adjustment of the same account and symbol. The average is noted now,
      // before the entry's fill can change it.
      if (body.rebase === true)
        adjustments.set(`${account} ${symbol}`, {
          account,
          symbol,
          state: 'pending',
          quantity: quantity + Math.sign(quantity),
          entry: orders.all.get(ids[0])!,
          before: average,
        });
      return { id: ids[0], ids };
    },
  };
}

export type Protections = ReturnType<typeof createProtections>;
