import { globexBounds } from '../../src/market-time/time/clock';
import { isTrading } from '../market/trading-days';
import { afterFill, cents, direction, fillPrice, onGrid, reachesStop, trailedStop } from './matching';
import type {
  BookAccount,
  BookEvent,
  BookMarket,
  BookOrder,
  BookPosition,
  Execution,
  FillPace,
  Level,
  OrderRequest,
} from './types';

/** The book says no. Each broker's layer puts the reason into its own codes. */
export class BookRefusal extends Error {
  constructor(
    readonly reason: 'account' | 'contract' | 'order' | 'position' | 'invalid',
    message: string,
  ) {
    super(message);
  }
}

/**
 * The orders, positions and money of a broker's accounts, filled from a market. It has no timer: every command first
 * catches up with the trades, and so does `advance`.
 */
export class Book {
  /** All orders ever placed, oldest first. */
  readonly orders: BookOrder[] = [];
  readonly executions: Execution[] = [];
  readonly accounts = new Map<string, BookAccount>();
  private readonly working = new Set<BookOrder>();
  private readonly held = new Map<string, BookPosition>();
  /** The time of the last trade that was matched, by symbol. */
  private readonly matched = new Map<string, number>();
  private readonly lastFill = new Map<number, number>();
  private readonly listeners = new Set<(event: BookEvent) => void>();
  private lastId = 1000;

  constructor(
    readonly market: BookMarket,
    accounts: BookAccount[],
    private readonly pace: FillPace = { partialFills: 0, fillDelay: 0 },
  ) {
    for (const account of accounts) this.accounts.set(account.id, { ...account });
  }

  /** Tells every change. Gives what ends it. */
  listen(listener: (event: BookEvent) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Matches the working orders with the trades since the last time. */
  advance(): void {
    for (const symbol of new Set([...this.working].map(order => order.symbol)))
      for (const { time, price } of this.market.prints(symbol, this.matched.get(symbol)!)) {
        this.matched.set(symbol, time);
        for (const order of [...this.working]) if (order.symbol === symbol) this.meet(order, price, time);
      }
    // Whoever takes the market's price waits for his delay, not for the next trade of others.
    if (this.pace.fillDelay && isTrading(this.market.now()))
      for (const order of [...this.working]) if (order.kind === 'market') this.meetQuote(order);
  }

  /** Takes an order and fills what the market allows at once. A `rejected` one gets its id and never works. */
  place(request: OrderRequest, { rejected = false } = {}): BookOrder {
    this.advance();
    this.check(request);
    const order = this.enter(request);
    if (rejected) this.end(order, 'rejected');
    else this.meetQuote(order);
    return order;
  }

  /** Changes the prices or the size of a working order. */
  modify(
    account: string,
    id: number,
    change: Partial<Pick<OrderRequest, 'limit' | 'stop' | 'size'>>,
  ): BookOrder {
    const order = this.workingOrder(account, id);
    const given = Object.fromEntries(Object.entries(change).filter(([, value]) => value !== undefined));
    const changed = { ...order, ...given };
    this.check(changed);
    if (changed.size <= order.filled) throw new BookRefusal('invalid', 'The size is already filled.');
    if (order.kind === 'trailing')
      changed.trail = Math.abs(this.market.quote(order.symbol).last - changed.stop!);
    this.change(order, changed);
    this.meetQuote(order);
    return order;
  }

  cancel(account: string, id: number): void {
    this.end(this.workingOrder(account, id), 'cancelled');
  }

  /** The exchange turns down an order that already worked. */
  reject(account: string, id: number): void {
    this.end(this.workingOrder(account, id), 'rejected');
  }

  /** Fills what is left of a working order at its own price, wherever the market is. */
  execute(account: string, id: number): void {
    const order = this.workingOrder(account, id);
    this.fill(order, order.limit ?? order.stop ?? this.market.quote(order.symbol).last, this.market.now());
  }

  /** An id that no order, position or fill has. */
  newId(): number {
    return ++this.lastId;
  }

  /** Sends a market order against the whole position. Working orders stay. */
  close(account: string, symbol: string): BookOrder {
    const quantity = this.position(account, symbol)?.quantity;
    if (!quantity) throw new BookRefusal('position', 'Position not found.');
    return this.place({
      account,
      symbol,
      kind: 'market',
      side: quantity > 0 ? 'sell' : 'buy',
      size: Math.abs(quantity),
    });
  }

  /** Sets an account's money or its automatic brackets. */
  setAccount(id: string, change: Partial<Omit<BookAccount, 'id'>>): void {
    this.tell({ kind: 'account', record: Object.assign(this.account(id), change) });
  }

  account(id: string): BookAccount {
    const account = this.accounts.get(id);
    if (!account) throw new BookRefusal('account', 'Account not found.');
    return account;
  }

  openOrders(account: string): BookOrder[] {
    this.advance();
    return [...this.working].filter(order => order.account === account);
  }

  positions(account: string): BookPosition[] {
    this.advance();
    return [...this.held.values()].filter(position => position.account === account);
  }

  position(account: string, symbol: string): BookPosition | undefined {
    return this.positions(account).find(position => position.symbol === symbol);
  }

  /** The gross result of the account's positions at the last prices. */
  openPnl(account: string): number {
    const { market } = this;
    let sum = 0;
    for (const { symbol, quantity, average } of this.positions(account))
      sum += (market.quote(symbol).last - average) * quantity * market.terms(symbol)!.pointValue;
    return cents(sum);
  }

  /** What the account has realized in this trading day, after costs. */
  dayResult(account: string): number {
    this.advance();
    const { start } = globexBounds(this.market.now());
    const today = this.executions.filter(fill => fill.account === account && fill.time >= start);
    return cents(today.reduce((sum, { pnl, fee, commission }) => sum + (pnl ?? 0) - fee - commission, 0));
  }

  private tell(event: BookEvent): void {
    const copy = { ...event, record: { ...event.record } } as BookEvent;
    for (const listener of this.listeners) listener(copy);
  }

  private workingOrder(account: string, id: number): BookOrder {
    this.account(account);
    const order = this.openOrders(account).find(order => order.id === id);
    if (!order) throw new BookRefusal('order', 'Order not found.');
    return order;
  }

  private check({ account, symbol, kind, size, limit, stop }: OrderRequest): void {
    this.account(account);
    const terms = this.market.terms(symbol);
    if (!terms) throw new BookRefusal('contract', 'Contract not found.');
    if (!Number.isInteger(size) || size < 1) throw new BookRefusal('invalid', 'Invalid order size.');
    const fits = (price: number | undefined, needed: boolean) =>
      price === undefined
        ? !needed
        : needed && price > 0 && Math.abs(onGrid(price, terms.tickSize) - price) < 1e-7;
    if (!fits(limit, kind.endsWith('limit')) || !fits(stop, kind !== 'market' && kind !== 'limit'))
      throw new BookRefusal('invalid', 'Invalid order price.');
  }

  private enter(request: OrderRequest, protects?: BookOrder['protects']): BookOrder {
    const { symbol, kind, stop } = request;
    const now = this.market.now();
    if (!protects && ![...this.working].some(order => order.symbol === symbol))
      this.matched.set(symbol, this.market.prints(symbol, now).at(-1)?.time ?? now);
    const order: BookOrder = {
      ...request,
      id: ++this.lastId,
      status: 'working',
      filled: 0,
      protects,
      created: now,
      updated: now,
    };
    if (kind === 'trailing') order.trail = Math.abs(this.market.quote(symbol).last - stop!);
    this.orders.push(order);
    this.working.add(order);
    this.tell({ kind: 'order', record: order });
    return order;
  }

  private change(order: BookOrder, change: Partial<BookOrder>): void {
    Object.assign(order, change, { updated: this.market.now() });
    if (order.status !== 'working') this.working.delete(order);
    this.tell({ kind: 'order', record: order });
  }

  private end(order: BookOrder, status: BookOrder['status']): void {
    this.change(order, { status });
  }

  /** A new or changed order takes what the other side offers. */
  private meetQuote(order: BookOrder): void {
    const { last, bid, ask } = this.market.quote(order.symbol);
    if (order.stop !== undefined && reachesStop(order.side, order.stop, last)) order.triggered = true;
    this.fill(order, fillPrice(order, order.side === 'buy' ? ask : bid, false), this.market.now());
  }

  private meet(order: BookOrder, price: number, time: number): void {
    // The fill of another order may have ended it on this very trade.
    if (order.status !== 'working') return;
    let resting = true;
    if (order.stop !== undefined && !order.triggered) {
      const stop = order.kind === 'trailing' ? trailedStop(order, price) : order.stop;
      if (stop !== order.stop)
        this.change(order, { stop: onGrid(stop, this.market.terms(order.symbol)!.tickSize) });
      order.triggered = reachesStop(order.side, order.stop, price);
      resting = false;
    }
    this.fill(order, fillPrice(order, price, resting), Math.min(time, this.market.now()));
  }

  private fill(order: BookOrder, price: number | undefined, time: number): void {
    const { partialFills, fillDelay } = this.pace;
    if (
      price === undefined ||
      (fillDelay && time < (this.lastFill.get(order.id) ?? order.created) + fillDelay)
    )
      return;
    this.lastFill.set(order.id, time);
    const size = Math.min(order.size - order.filled, partialFills || Infinity);
    const filled = order.filled + size;
    const averageFill = ((order.averageFill ?? 0) * order.filled + price * size) / filled;
    this.change(order, { filled, averageFill, status: filled === order.size ? 'filled' : 'working' });
    const position = this.settle(order, size, price, time);
    this.reduceGroup(order, size);
    this.protectEntry(order, size);
    if (order.protects !== 'position' || !position.quantity) this.protectPosition(position);
  }

  /** Books a fill: the execution, the position and the money. */
  private settle(
    { id: orderId, account, symbol, side }: BookOrder,
    size: number,
    price: number,
    time: number,
  ) {
    const terms = this.market.terms(symbol)!;
    const key = `${account} ${symbol}`;
    const before = this.held.get(key);
    const { quantity, average, points } = afterFill(before, size * direction(side), price);
    const pnl = points === null ? null : cents(points * terms.pointValue);
    const [fee, commission] = [cents(terms.fee * size), cents(terms.commission * size)];
    const execution = {
      id: ++this.lastId,
      orderId,
      account,
      symbol,
      side,
      size,
      price,
      pnl,
      fee,
      commission,
      time,
    };
    this.executions.push(execution);
    this.tell({ kind: 'execution', record: execution });

    const goesOn = before && before.quantity * quantity >= 0;
    if (before && !goesOn) this.tell({ kind: 'position', record: { ...before, quantity: 0 } });
    const position = {
      ...(goesOn ? before : { id: ++this.lastId, account, symbol, created: time }),
      quantity,
      average,
    };
    if (quantity) this.held.set(key, position);
    else this.held.delete(key);
    this.tell({ kind: 'position', record: position });
    this.setAccount(account, {
      balance: cents(this.account(account).balance + (pnl ?? 0) - fee - commission),
    });
    return position;
  }

  private reduceGroup(order: BookOrder, size: number): void {
    if (!order.oco) return;
    for (const other of [...this.working]) {
      if (other === order || other.oco !== order.oco || other.account !== order.account) continue;
      if (order.status === 'filled' || other.size - other.filled <= size) this.end(other, 'cancelled');
      else this.change(other, { size: other.size - size });
    }
  }

  /** The target and the stop of an entry appear with its first fill and grow with the next. */
  private protectEntry(entry: BookOrder, size: number): void {
    const { account, symbol, id, averageFill } = entry;
    const { tickSize } = this.market.terms(symbol)!;
    const at = (level: Level) =>
      'price' in level ? level.price : onGrid(averageFill! + level.ticks * tickSize, tickSize);
    const side = entry.side === 'buy' ? 'sell' : 'buy';
    for (const [kind, level] of [
      ['limit', entry.takeProfit],
      ['stop', entry.stopLoss],
    ] as const) {
      if (!level) continue;
      const child = [...this.working].find(order => order.protects === id && order.kind === kind);
      if (child) this.change(child, { size: child.size + size });
      else this.enter({ account, symbol, side, kind, size, [kind]: at(level), oco: `entry ${id}` }, id);
    }
  }

  /** An account's automatic brackets follow the size and the average of its position. */
  private protectPosition({ id, account, symbol, quantity, average }: BookPosition): void {
    const oco = `position ${id}`;
    const own = [...this.working].filter(
      order => order.protects === 'position' && order.account === account && order.symbol === symbol,
    );
    for (const order of own) if (!quantity || order.oco !== oco) this.end(order, 'cancelled');
    const brackets = this.account(account).positionBrackets;
    if (!brackets || !quantity) return;
    const { tickSize } = this.market.terms(symbol)!;
    const size = Math.abs(quantity);
    for (const [kind, ticks] of [
      ['limit', brackets.takeProfit],
      ['stop', -brackets.stopLoss],
    ] as const) {
      const price = { [kind]: onGrid(average + Math.sign(quantity) * ticks * tickSize, tickSize) };
      const order = own.find(order => order.kind === kind && order.status === 'working');
      if (order) this.change(order, { ...price, size: order.filled + size });
      else
        this.enter(
          { account, symbol, side: quantity > 0 ? 'sell' : 'buy', kind, size, oco, ...price },
          'position',
        );
    }
  }
}
