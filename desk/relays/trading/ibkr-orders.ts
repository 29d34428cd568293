import type { Book } from '../../broker/book';
import type { BookOrder, OrderRequest } from '../../broker/types';
import type { Faults } from '../../faults';
import { demand, type Fields } from './requests';

/** An order as TWS lists it. The exits of a bracket have their ids before the book knows them. */
export interface TwsOrder {
  id: number;
  /** What it is in the book; of an exit, what it will be. */
  order: BookOrder;
  owned: boolean;
  /** The entry whose fill an exit waits for. */
  awaits?: TwsOrder;
  /** What the relay notes on the row. */
  marks: Fields;
  cancelAt?: number;
  amend?: { price: number; at: number };
}

/** The price that an order shows and by which it is moved. */
export const shownPrice = ({ stop, limit }: OrderRequest) => stop ?? limit;

/** The contracts that an order has still to fill. */
export const remaining = ({ size, filled }: BookOrder) => size - filled;

const exitLevel = ({ kind }: BookOrder) => (kind === 'limit' ? 'takeProfit' : 'stopLoss');

/** TWS's list of orders over a book: ids for exits, and cancels and moves that take their time. */
export function createTwsOrders(book: Book, faults: Faults) {
  const all = new Map<number, TwsOrder>();
  const revisions = new Map<string, number>();
  const listed = new Set<number>();
  const now = () => book.market.now();
  const isWorking = ({ order }: TwsOrder) => order.status === 'working';

  book.listen(({ kind, record }) => {
    if (kind === 'account' || kind === 'execution') return;
    if (kind === 'order') {
      const isNew = !listed.has(record.id);
      // A trailing stop that follows the market doesn't outdate what the trader saw.
      if (!isNew && record.status === 'working') return;
      if (isNew) list(book.orders.at(-1)!);
    }
    revisions.set(record.account, (revisions.get(record.account) ?? 1) + 1);
  });

  function list(order: BookOrder): void {
    listed.add(order.id);
    const exit = [...all.values()].find(
      row => row.awaits && row.awaits.order.id === order.protects && row.order.kind === order.kind,
    );
    if (exit) Object.assign(exit, { order, awaits: undefined });
    else if (!order.notes?.marks) all.set(order.id, { id: order.id, order, owned: false, marks: {} });
    else addOwn(order);
  }

  function addOwn(order: BookOrder): void {
    const { marks, exitMarks } = order.notes as { marks: Fields; exitMarks?: string };
    const entry: TwsOrder = { id: order.id, order, owned: true, marks };
    all.set(entry.id, entry);
    for (const [kind, level] of [
      ['limit', order.takeProfit],
      ['stop', order.stopLoss],
    ] as const) {
      if (!level || !('price' in level)) continue;
      const { account, symbol, size, created } = order;
      const id = book.newId();
      const side = order.side === 'buy' ? 'sell' : 'buy';
      const exit: BookOrder = {
        id,
        account,
        symbol,
        side,
        kind,
        size,
        [kind]: level.price,
        oco: `entry ${order.id}`,
        status: 'working',
        filled: 0,
        created,
        updated: created,
      };
      const parent = exitMarks && { [exitMarks]: entry.id };
      all.set(id, { id, order: exit, owned: true, awaits: entry, marks: { protection: true, ...parent } });
    }
  }

  function cancelNow(row: TwsOrder): void {
    const { order, awaits } = row;
    if (awaits) {
      awaits.order[exitLevel(order)] = undefined;
      order.status = 'cancelled';
    } else if (faults.relayOrders.fillOnCancel) book.execute(order.account, order.id);
    else book.cancel(order.account, order.id);
  }

  function moveNow({ order, awaits }: TwsOrder, price: number): void {
    const { stop, limit } = order;
    const prices =
      stop === undefined ? { limit: price } : { stop: price, limit: limit && limit + price - stop };
    if (!awaits) return void book.modify(order.account, order.id, prices);
    Object.assign(order, prices);
    awaits.order[exitLevel(order)] = { price };
  }

  function isExit({ account, symbol, side }: BookOrder): boolean {
    const held = book.position(account, symbol)?.quantity ?? 0;
    return side === 'sell' ? held > 0 : held < 0;
  }

  /** Catches up with the market and with what has become due. */
  function settle(): void {
    book.advance();
    for (const row of all.values()) {
      if (!isWorking(row)) continue;
      const { order, awaits, amend, cancelAt = Infinity, marks } = row;
      if (awaits && !isWorking(awaits)) order.status = 'cancelled';
      else if (marks.protection && !awaits && !isExit(order)) book.cancel(order.account, order.id);
      else if (cancelAt <= now()) cancelNow(row);
      else if (amend && amend.at <= now()) {
        row.amend = undefined;
        moveNow(row, amend.price);
      }
    }
  }

  const working = (account: string, symbol: string) =>
    [...all.values()].filter(
      row => isWorking(row) && row.order.account === account && row.order.symbol === symbol,
    );

  return {
    all,
    settle,
    working,
    revision: (account: string) => revisions.get(account) ?? 1,
    /** The working exits of a position. */
    protections: (account: string, symbol: string) =>
      working(account, symbol).filter(row => row.marks.protection && !row.awaits),
    /** Places an order of the relay; gives its id and those of its exits, which name their entry under `exitMarks`. */
    place(request: OrderRequest, marks: Fields, { rejected = false, exitMarks = '' } = {}): number[] {
      const { id } = book.place({ ...request, notes: { marks, exitMarks } }, { rejected });
      const exits = [...all.values()].filter(row => row.order.oco === `entry ${id}`);
      return [id, ...exits.map(row => row.id)];
    },
    own(account: string, id: unknown): TwsOrder {
      const row = all.get(id as number);
      demand(row?.order.account === account, 'Ordre IBKR introuvable.');
      demand(row.owned, 'Cet ordre a été placé dans TWS : gère-le dans TWS.');
      return row;
    },
    cancel(row: TwsOrder): void {
      if (row.order.status === 'cancelled') return;
      demand(isWorking(row), 'Cet ordre n’est plus actif.');
      row.cancelAt ??= now() + faults.relayOrders.cancelDelay;
      settle();
    },
    move(row: TwsOrder, price: number): void {
      row.amend = { price, at: now() + faults.relayOrders.amendDelay };
      settle();
    },
  };
}

export type TwsOrders = ReturnType<typeof createTwsOrders>;
