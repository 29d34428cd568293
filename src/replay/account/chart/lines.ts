/*
 * Turns the state of the simulated account into the lines that the chart draws. One reading of the
 * position is shared by the pending orders and the protection levels, so their exit estimates
 * agree. Lines that can be dragged hand the drop to the prepare functions of the drafts, and
 * cancelling goes to the account's own functions. The last fill and the typed limit are plain
 * marks, with no id, drag or cancel.
 */
import { draftColor, sideColor, tagColor } from '../../../trading/chart-orders/colors';
import { cancelTexts } from '../../../trading/chart-orders/rows/exit-estimate';
import type { LineExit, OrderLevel } from '../../../trading/chart-orders/types';
import { replayOrderHasActiveLimit } from '../../../trading/simulated/orders';
import type { ReplayOrder, ReplayPnl } from '../../../trading/simulated/types';
import { sideName } from '../messages';
import { cancelPendingReplayOrder, editablePrice } from '../order-edits';
import { type ActiveLevel, closingSide, currentReplayTargetLevels } from '../protection/plan';
import { cancelPendingReplayTarget } from '../protection/target-edits';
import { lastFilled, pendingOrders, positionAt } from '../quote';
import type { TradedReplay } from '../types';
import {
  type ChartHost,
  levelLineId,
  orderLineId,
  prepareReplayOrderMove,
  prepareReplayTargetMove,
} from './drafts';

/**
 * Describes what the position would leave with at this line. The size is capped by what is held:
 * an order for 5 against a short of 2 exits 2. A known entry price replaces the average, so a
 * level for 1 contract entered at 98, in a position of 3 averaging 100, is measured from 98 and
 * marked 'fill'. Without an entry price the position must have an average.
 */
function exitOf(
  { contract, costs }: TradedReplay,
  { quantity, average }: ReplayPnl,
  contracts: number,
  entryPrice?: number,
): LineExit {
  return {
    quantity: Math.min(Math.abs(quantity), contracts),
    position: { quantity, average: entryPrice ?? average! },
    contract,
    costs,
    since: entryPrice === undefined ? 'average' : 'fill',
  };
}

/**
 * Gives an empty list when the order has no price to draw at, as a market order does; `flatMap`
 * then leaves it out.
 */
function orderLine(
  host: ChartHost,
  state: TradedReplay,
  position: ReplayPnl,
  order: ReplayOrder,
): OrderLevel[] {
  const { id, side, quantity } = order;
  const isLimit = replayOrderHasActiveLimit(order);
  const price = isLimit ? order.limit : order.stop;
  if (price === undefined) return [];
  const lineId = orderLineId(order);
  // An order without an editable price still gets its line and its cancel button, but can't be
  // dragged and shows no exit.
  const isWorking = editablePrice(order) !== undefined;
  // Testing the quantity first keeps a flat position from showing an exit, which would have no
  // average to count from.
  const closes = isWorking && position.quantity && side === closingSide(position.quantity);
  const drop = (to: number) => prepareReplayOrderMove(host, order, to);
  return [
    {
      id: lineId,
      role: 'order',
      kind: 'replay-order',
      label: isLimit ? `${sideName(side)} Limit #${id}` : `Stop #${id}`,
      tag: `${isLimit ? sideName(side) : 'Stop'} #${id}`,
      price,
      color: sideColor(side),
      contracts: { count: quantity },
      drag: isWorking ? () => ({ price, lineId, drop }) : undefined,
      exit: closes ? { ...exitOf(state, position, quantity), stopMarket: !isLimit } : undefined,
      cancel: {
        ...cancelTexts(`#${id}`, price),
        enabled: true,
        run: () => cancelPendingReplayOrder(host, order),
      },
    },
  ];
}

/** The bare line of a take-profit or a stop. */
export const bracketLine = (tag: string, price: number): OrderLevel => ({
  role: 'bracket',
  kind: 'replay-bracket',
  label: `Bracket · ${tag}`,
  tag,
  price,
  color: tagColor(tag),
});

function levelLine(
  host: ChartHost,
  state: TradedReplay,
  position: ReplayPnl,
  level: ActiveLevel,
): OrderLevel {
  const { tag, key, price, quantity, record } = level;
  const lineId = levelLineId(key);
  const entry = record.entryOrderId === undefined ? '' : ` · #${record.entryOrderId}`;
  // The spread comes first so that the label with the entry order's number replaces the bare one.
  return {
    ...bracketLine(tag, price),
    id: lineId,
    label: `Bracket · ${tag}${entry}`,
    contracts: { count: quantity },
    drag: () => ({ price, lineId, drop: to => prepareReplayTargetMove(host, state, level, to) }),
    exit: exitOf(state, position, quantity, record.entryPrice),
    cancel: {
      ...cancelTexts(tag + entry, price),
      enabled: true,
      run: () => cancelPendingReplayTarget(host, state, record),
    },
  };
}

/** The lines of the account: pending orders, the last fill, the limit typed in the order panel, and the protection. */
export function replayOrderLevels(host: ChartHost, state: TradedReplay, typedLimit?: number): OrderLevel[] {
  const position = positionAt(state);
  const lines = pendingOrders(state).flatMap(order => orderLine(host, state, position, order));
  const mark = (label: string, tag: string, price: number, color: string) =>
    lines.push({ role: 'order', kind: 'replay-order', label, tag, price, color });
  const done = lastFilled(state);
  if (done) mark(`Ordre exécuté #${done.id}`, `Exéc. #${done.id}`, done.fill!.price, sideColor(done.side));
  // Compares with `undefined`, so a typed 0 would still be drawn.
  if (typedLimit !== undefined) mark('Prix Limit sélectionné', 'Limit', typedLimit, draftColor);
  return [
    ...lines,
    ...currentReplayTargetLevels(state).map(level => levelLine(host, state, position, level)),
  ];
}
