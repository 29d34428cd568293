/*
 * Turns a list of simulated orders into trades, open tranches, position and result. One pass over
 * the fills does the matching in price points, and the exported functions each take their part of
 * it, most scaling points to dollars where the contract's point value is known. Nothing is kept
 * between calls: each one replays the fills from the start, up to and including `through`.
 */
import { dollarsPerPoint } from '../../market-time/levels/price-grid';
import { directionOf } from '../sides';
import type {
  FillMark,
  PointValue,
  ReplayNetPnl,
  ReplayOrder,
  ReplayPnl,
  ReplayTrade,
  ReplayTranche,
  SimulatedAccount,
} from './types';

type Orders = readonly ReplayOrder[];

const filledThrough = (orders: Orders, through = Number.POSITIVE_INFINITY) =>
  orders.filter(({ fill }) => fill && fill.time <= through);

/** Matches the fills first in, first out; an exit that names its entry closes that one first. */
function replayLedger(orders: Orders, through?: number) {
  // Sorting is by sequence, not time, so fills at the same time keep a definite order. The filter
  // has made a new array, so the caller's orders stay as they were.
  const fills = filledThrough(orders, through).sort((a, b) => a.fill!.sequence - b.fill!.sequence);
  const trades: Omit<ReplayTrade, 'gross' | 'usd'>[] = [];
  const open: ReplayTranche[] = [];
  const marks: FillMark[] = [];
  let openedAt: number | undefined;
  let [realized, basis, size, executed] = [0, 0, 0, 0];

  for (const order of fills) {
    const { id, side, quantity, exitEntryId } = order;
    const fill = order.fill!;
    let remaining = quantity;
    // Opposite fills close before they open, so all open tranches are on one side and the first
    // one speaks for them.
    while (remaining > 0 && open.length && open[0].side !== side) {
      const named = open.findIndex(tranche => tranche.id === exitEntryId);
      // Without a named entry, or once it is used up, `findIndex` gives -1 and the oldest tranche
      // is taken.
      const index = Math.max(0, named);
      const tranche = open[index];
      const matched = Math.min(remaining, tranche.quantity);
      const direction = directionOf(tranche.side);
      // The direction makes a gain positive on both sides: a short of 2 from 100 covered at 97
      // gives (97 - 100) * 2 * -1 = 6 points.
      const points = (fill.price - tranche.fill.price) * matched * direction;
      const entry = tranche.fill;
      trades.push({ id: `${tranche.id}–${id}`, direction, quantity: matched, entry, exit: fill, points });
      realized += points;
      basis -= entry.price * matched * direction;
      remaining -= matched;
      tranche.quantity -= matched;
      if (!tranche.quantity) open.splice(index, 1);
    }
    const sign = directionOf(side);
    // What is left after matching opens or turns the position: selling 5 against a long of 2
    // closes 2 and opens a short of 3.
    if (remaining > 0) {
      open.push({ id, side, quantity: remaining, fill });
      basis += fill.price * remaining * sign;
    }
    const next = size + sign * quantity;
    // Adding or a partial exit keeps the opening time; a turn restarts it and a full exit clears
    // it.
    if (Math.sign(next) !== Math.sign(size)) openedAt = next ? fill.time : undefined;
    size = next;
    executed += quantity;
    // Sums of decimal prices can leave a tiny remainder, which must not pass into the next
    // position.
    if (!size) basis = 0;
    const { time, price } = fill;
    marks.push({ id, added: remaining > 0, time, price, realized, basis, size, executed });
  }
  return { trades, open, marks, openedAt, realized, size };
}

/** The closed trades up to a time. */
export function replayTrades(
  orders: Orders,
  contract: PointValue | undefined,
  through?: number,
): ReplayTrade[] {
  const factor = dollarsPerPoint(contract);
  return replayLedger(orders, through).trades.map(trade => ({
    ...trade,
    gross: trade.points * (factor ?? 1),
    usd: factor !== undefined,
  }));
}

/** The account after each fill. */
export function replayFillMarks(orders: Orders): FillMark[] {
  return replayLedger(orders).marks;
}

/** The open tranches at a time, the oldest first. */
export function replayOpenLots(orders: Orders, through?: number): ReplayTranche[] {
  return replayLedger(orders, through).open;
}

/** The contracts executed up to a time. */
export function replayExecutedQuantity(orders: Orders, through?: number): number {
  return filledThrough(orders, through).reduce((sum, { quantity }) => sum + quantity, 0);
}

/** Position and result at a price, before costs. */
export function replayPnl(
  orders: Orders,
  lastPrice: number | undefined,
  contract: PointValue | undefined,
  through?: number,
): ReplayPnl {
  const { open, openedAt, realized, size } = replayLedger(orders, through);
  const paid = open.reduce((sum, { fill, quantity }) => sum + fill.price * quantity, 0);
  const average = size ? paid / Math.abs(size) : undefined;
  // A signed size makes a falling price a gain for a short. Adding 0 turns a -0, as for a short at
  // its average price, into a plain 0.
  const unrealized = size && Number.isFinite(lastPrice) ? (lastPrice! - average!) * size + 0 : 0;
  const factor = dollarsPerPoint(contract);
  const scale = factor ?? 1;
  return {
    quantity: size,
    average,
    openedAt,
    realized: realized * scale,
    unrealized: unrealized * scale,
    total: (realized + unrealized) * scale,
    usd: factor !== undefined,
  };
}

/** Position and result at the last price. Each execution costs half a round trip, and so will each open contract. */
export function replayNetPnl(account: SimulatedAccount): ReplayNetPnl {
  const { orders, last, contract, costs, startingBalance, dailyPnlBaseline, dailyCostBaseline } = account;
  const pnl = replayPnl(orders, last?.price, contract, last?.time);
  const roundTrip = pnl.usd ? costs.commission + costs.fee : 0;
  const executed = replayExecutedQuantity(orders, last?.time);
  const open = Math.abs(pnl.quantity);
  // With a round trip of 1.22, buying 2 contracts costs the equity (2 + 2) * 1.22 / 2 = 2.44
  // straight away, and selling them leaves that cost unchanged. `daily` charges only executions,
  // so it shows 1.22 while they are open. Without a point value, equity is unknown once anything
  // has been executed.
  return {
    ...pnl,
    openNet: pnl.unrealized - open * roundTrip,
    daily: pnl.total - dailyPnlBaseline - ((executed - dailyCostBaseline) * roundTrip) / 2,
    equity:
      pnl.usd || !executed ? startingBalance + pnl.total - ((executed + open) * roundTrip) / 2 : undefined,
  };
}
