/*
 * Translates one request to the Rithmic relay into calls on the book. Cancelling and modifying
 * need only an order id and return early; the other actions resolve the symbol, read the position
 * and its working orders once, and share these between the local functions. The checks made here
 * come before the first change to the book. The caller supplies `cancel` and `postpone`, and so
 * decides whether an effect comes now or later.
 */
import type { Book } from '../../broker/book';
import { direction } from '../../broker/matching';
import type { BookOrder, OrderRequest } from '../../broker/types';
import { demand, type Fields, RelayRefusal } from './requests';

const kinds: Record<string, OrderRequest['kind']> = {
  MARKET: 'market',
  LIMIT: 'limit',
  STOP: 'stop',
  STOP_LIMIT: 'stop-limit',
  TRAIL: 'trailing',
};

/**
 * One part of an entry with exits of its own, given as distances in ticks and not as prices.
 */
interface Lot {
  quantity: number;
  targetTicks?: number;
  stopTicks?: number;
}

/** Whether an order is the target or the stop of a position. */
export const isProtection = (order: BookOrder) =>
  order.protects !== undefined || order.notes?.protect === true;

/** One action on a Rithmic account. */
export interface RithmicAction {
  name: string;
  account: string;
  body: Fields;
  /** Rithmic turns the order down after the relay has accepted it. */
  rejected: boolean;
  /** Asks for a cancel; gives whether it is still pending. */
  cancel(order: BookOrder): boolean;
  /** Sends a close later than its position was read; false when it may leave now. */
  postpone(close: () => void): boolean;
}

/** Carries out an action of the Rithmic relay. */
export function actOnRithmic(
  book: Book,
  { name, account, body, rejected, cancel, postpone }: RithmicAction,
): Fields {
  if (name === 'cancel' || name === 'modify') {
    // Ids are numbers in the book's rows but text on the wire, hence the conversion. Only this
    // account's open orders are searched, so an order of another account is refused just like one
    // that has ended.
    const order = book.openOrders(account).find(({ id }) => String(id) === body.orderId);
    demand(order, 'Cet ordre Rithmic n’est plus actif.');
    if (name === 'cancel') return { id: body.orderId, pending: cancel(order) };
    const { stop, limit } = order;
    const price = body.price as number;
    // The sender must name the price it last saw. For an order with both prices that is the stop,
    // not the limit.
    demand((stop ?? limit) === body.previous, 'Le prix de cet ordre Rithmic a changé.');
    // A stop-limit keeps the gap between its prices: with stop 100 and limit 101, a new price of
    // 105 gives a limit of 101 + 105 - 100 = 106. A plain stop has no limit and stays without one.
    book.modify(
      account,
      order.id,
      stop ? { stop: price, limit: limit && limit + price - stop } : { limit: price },
    );
    return { id: body.orderId };
  }

  // Shortens the year to its last digit, as the book writes symbols: MNQH26 gives MNQH and 6, so
  // MNQH6. A one-digit year passes as well.
  const [, product, year] = /^(M?NQ[HMUZ])\d?(\d)$/.exec(String(body.symbol)) ?? [];
  demand(product, 'Échéance Rithmic invalide.', 400);
  const symbol = product + year;
  const held = book.position(account, symbol)?.quantity ?? 0;
  const working = book.openOrders(account).filter(order => order.symbol === symbol);
  const tag = body.ticket as string;
  // A flat account fails even when the request also says 0, because there is nothing to protect,
  // close or reverse.
  const samePosition = () => demand(held && held === body.positionQuantity, 'La position Rithmic a changé.');

  /** Cancels the contract's orders, then trades so many times the position against it. */
  function clear(times: number): Fields {
    // These go straight to the book and not through `cancel`, so they take effect without the
    // delay of a single cancel.
    for (const order of working) book.cancel(account, order.id);
    const size = times * Math.abs(held);
    // No order is placed when only cancels were asked for or nothing is held, so the start of the
    // ticket stands in as the id.
    if (!size) return { id: tag.slice(0, 8) };
    const side = held > 0 ? 'sell' : 'buy';
    // Side and size are fixed now, even if the close leaves later. To reverse a long position of
    // 3, `times` is 2 and the sale of 6 leaves 3 short.
    const close = () => book.place({ account, symbol, side, kind: 'market', size, tag }, { rejected });
    return { id: postpone(close) ? tag.slice(0, 8) : String(close().id) };
  }

  function order(): Fields {
    const kind = kinds[String(body.type)];
    demand(kind && (body.side === 'BUY' || body.side === 'SELL'), 'Ordre Rithmic invalide.', 400);
    const side = body.side === 'BUY' ? 'buy' : 'sell';
    if (body.protect) {
      samePosition();
      // A protection has to cover the entire position from the opposite side, with no other order
      // working on the contract.
      demand(
        !working.length && held === -direction(side) * Number(body.quantity),
        'Protection Rithmic refusée.',
      );
    }
    // Without brackets the body itself is the single lot, since its quantity and tick distances
    // have the same names.
    const lots = (body.entryBrackets ?? [body]) as Lot[];
    demand(
      lots.reduce((sum, lot) => sum + lot.quantity, 0) === body.quantity,
      'Paliers Rithmic invalides.',
      400,
    );
    // Missing or zero ticks mean no exit. The sign follows the trade: for a sale with a stop of 40
    // ticks, 40 x -1 x -1 = 40, so the stop lies above the entry.
    const level = (ticks: number | undefined, way: number) =>
      ticks ? { ticks: ticks * way * direction(side) } : undefined;
    // Each lot becomes an order of its own under the same tag, but the answer names only the
    // first.
    const [first] = lots.map(lot =>
      book.place(
        {
          account,
          symbol,
          side,
          kind,
          tag,
          size: lot.quantity,
          notes: { protect: body.protect },
          limit: body.price as number | undefined,
          stop: body.trigger as number | undefined,
          takeProfit: level(lot.targetTicks, 1),
          stopLoss: level(lot.stopTicks, -1),
        },
        { rejected },
      ),
    );
    return { id: String(first.id) };
  }

  switch (name) {
    case 'order':
      return order();
    case 'cancel-contract':
      return clear(0);
    case 'flat':
      return clear(1);
    case 'flat-protected':
      samePosition();
      // `some` also refuses when no order is left at all, a case that `every` alone would let
      // through.
      demand(
        working.every(isProtection) && working.some(({ id }) => String(id) === body.protectionOrderId),
        'Les protections Rithmic ont changé.',
      );
      return clear(1);
    case 'reverse':
      samePosition();
      return clear(2);
    default:
      throw new RelayRefusal('Action Rithmic inconnue.', 404);
  }
}
