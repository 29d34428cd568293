/*
 * Turns the state of a simulated TWS into the answer for one account request. Orders, previews,
 * positions and protections are narrowed to the given accounts and rebuilt as wire rows, with
 * contract ids looked up from the symbols that the book uses. One reading of the clock serves the
 * whole answer, so its rows agree about the time. The function settles nothing itself: its caller
 * brings orders and protections up to date first. Faults change what is told here, such as the
 * margin of a preview or the reason an order is held.
 */
import type { BookPosition, OrderRequest } from '../../broker/types';
import { ibkrCapabilities } from '../../switches/relay-orders';
import type { Preview, Tws } from './ibkr';
import { accountMoney, type TwsAccount } from './ibkr-accounts';
import { ibkrTypes } from './ibkr-actions';
import { remaining, shownPrice, type TwsOrder } from './ibkr-orders';
import type { Fields } from './requests';

/**
 * Ended orders are sorted out before `cancelAt` is looked at, so an order that fills while its
 * cancel is under way reads 'Filled' and not 'PendingCancel'.
 */
function statusOf({ order, awaits, cancelAt }: TwsOrder): string {
  if (order.status === 'rejected') return 'Erreur IBKR 201 · Ordre refusé par TWS';
  if (order.status !== 'working') return order.status === 'filled' ? 'Filled' : 'Cancelled';
  if (cancelAt !== undefined) return 'PendingCancel';
  // A stop price keeps a working order at 'PreSubmitted' even when it awaits nothing; a plain
  // limit that awaits nothing is 'Submitted'.
  return awaits || order.stop !== undefined ? 'PreSubmitted' : 'Submitted';
}

/** What "/ibkr-account" tells of the accounts of one mode. */
export function ibkrSnapshot(tws: Tws, accounts: TwsAccount[], query: URLSearchParams): Fields {
  const { book, orders, contracts, protections } = tws;
  const faults = tws.faults.relayOrders;
  const { market } = book;
  const time = market.now();
  const isShown = ({ account }: { account: string }) => accounts.some(({ id }) => id === account);
  // The callers destructure the result at once, so a symbol that does not resolve makes the whole
  // snapshot throw. Orders, positions and adjustments must therefore carry symbols that
  // `contracts` knows.
  const contractOf = ({ symbol }: { symbol: string }) => contracts.resolve(symbol)!;

  // Orders and previews both go through here, which keeps their common columns alike.
  function described(order: OrderRequest) {
    const { conId, secType, symbol } = contractOf(order);
    return {
      account: order.account,
      conId,
      secType,
      symbol,
      side: order.side.toUpperCase(),
      type: ibkrTypes[order.kind],
      quantity: order.size,
      displayPrice: shownPrice(order),
      limitPrice: order.kind === 'stop-limit' ? order.limit : undefined,
    };
  }

  // Later spreads win: a key in `marks` replaces the same key from `described`, and the fields
  // written after it replace those of `marks`. Spreading `false` adds nothing, so the conditional
  // fields are absent rather than empty.
  function orderRow(row: TwsOrder) {
    const { id, order, owned, marks, amend } = row;
    // An amend can still be stored on an order that has ended; this flag makes it read as null
    // then, and also ends `modifiable` and `whyHeld`.
    const isWorking = order.status === 'working';
    return {
      id,
      ...described(order),
      status: statusOf(row),
      owned,
      ...marks,
      ocaGroup: order.oco,
      remaining: remaining(order),
      filled: order.filled,
      average: order.averageFill,
      created: order.created,
      modifiable: owned && isWorking && order.kind !== 'market' && order.kind !== 'trailing',
      pendingAmend: amend && isWorking ? { price: amend.price } : null,
      ...(order.status === 'rejected' && { orderError: statusOf(row) }),
      ...(isWorking && faults.held && { whyHeld: 'locate' }),
      ...(owned &&
        order.kind === 'stop' && { outsideRthRequested: true, outsideRth: !faults.regularHoursOnly }),
    };
  }

  function previewRow({ id, order, margin, pricedAt }: Preview) {
    const priced = faults.noMargin
      ? { status: 'TWS n’a pas fourni la marge' }
      : { status: 'Aperçu reçu', margin };
    // The margin is already in the preview while it waits, but it is withheld until `pricedAt`. At
    // exactly that time the row counts as priced.
    const state = time < pricedAt ? { status: 'Aperçu demandé' } : priced;
    return { id, ...described(order), preview: true, owned: true, ...state };
  }

  function positionRow(position: BookPosition) {
    const { account, quantity, average: entryPrice } = position;
    const { conId, symbol, secType, expiry, exchange } = contractOf(position);
    // The wire's average is the cost of one contract, not a price: an entry at 20000 with a point
    // value of 2 gives 40000. `entryPrice` keeps the price itself.
    const average = entryPrice * market.terms(symbol)!.pointValue;
    return { account, conId, symbol, secType, expiry, exchange, quantity, entryPrice, average };
  }

  // Gives a list of one row or none, so that `flatMap` drops the positions without protection.
  function protectedRow(position: BookPosition) {
    const levels = protections.covering(position);
    const { account, conId, symbol, quantity, entryPrice } = positionRow(position);
    // False becomes undefined, which JSON leaves out, so the field is present only when it is
    // true.
    const workingLimits = orders.working(account, symbol).some(row => row.marks.protectedLimit) || undefined;
    return levels ? [{ account, conId, quantity, entryPrice, ...levels, workingLimits }] : [];
  }

  function detail(account: TwsAccount) {
    const { values, pnlValues } = accountMoney(book, account);
    // Pairs of contract id and mark, made into an object below; the id becomes a text key there.
    const marks = book.positions(account.id).map(position => {
      const { symbol, quantity } = position;
      const [price, multiplier] = [market.quote(symbol).last, market.terms(symbol)!.pointValue];
      return [contractOf(position).conId, { quantity, price, multiplier, currency: 'USD', time }];
    });
    const portfolio = Object.fromEntries(marks);
    return { account: account.id, ready: true, values, pnlValues, portfolio, rates: { USD: account.rate } };
  }

  const each = (value: (account: TwsAccount) => unknown) =>
    Object.fromEntries(accounts.map(account => [account.id, value(account)]));
  const positions = accounts.flatMap(({ id }) => book.positions(id));
  // The search covers only the accounts handed in, so asking for an account of another mode gives
  // no detail.
  const asked = accounts.find(({ id }) => id === query.get('account'));
  // Unlike `contractOf`, this lookup may find nothing, and each use below tests `charted` first.
  const charted = contracts.resolve(query.get('chartSymbol') ?? '');
  const [month, chartMonth] = [query.get('month'), query.get('chartMonth')];
  return {
    ...Object.fromEntries(ibkrCapabilities.map(name => [name, !faults.lacks.includes(name)])),
    month,
    contracts: contracts.ofMonth(month),
    ...(chartMonth && { chartMonth, chartContracts: contracts.ofMonth(chartMonth) }),
    ...(charted?.contractMonth && { chartMicroContract: charted }),
    ...(charted?.secType === 'STK' && { stockSymbol: charted.symbol, stockContract: charted }),
    executionQuote: charted && { conId: charted.conId, price: market.quote(charted.symbol).last, time },
    revisions: each(({ id }) => orders.revision(id)),
    summary: each(account => accountMoney(book, account).summary),
    pnl: each(account => accountMoney(book, account).pnl),
    accountDetail: asked && detail(asked),
    positions: positions.map(positionRow),
    orders: [
      ...[...orders.all.values()].filter(row => isShown(row.order)).map(orderRow),
      ...tws.previews.filter(row => isShown(row.order)).map(previewRow),
    ],
    protectedPositions: positions.flatMap(protectedRow),
    protectedAddAdjustments: [...protections.adjustments.values()].filter(isShown).map(row => {
      // The row is rebuilt field by field so that the symbol is replaced by the contract id and
      // nothing else of the adjustment leaks into the answer.
      const { account, state, quantity, message } = row;
      return { account, conId: contractOf(row).conId, state, quantity, message };
    }),
  };
}
