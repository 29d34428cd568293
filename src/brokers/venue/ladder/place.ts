/*
 * Takes an order from the ladder and picks its road from the desk's context at the moment of the
 * call. A stock goes to a ticket, a market order with linked accounts to the group's route, a
 * micro contract to a direct send or ticket, and a future to the chart's route. The price and stop
 * checks come first and end in a reported refusal. Roads that may wait also get a callback that
 * repeats the check just before sending. The stock's cancel, close and reverse buttons follow the
 * same pattern.
 */
import type { LiveMarketState } from '../../../feeds/types';
import { refused, unsent } from '../../../trading/action-result';
import type { ChartOrder } from '../../../trading/chart-orders/types';
import type { PriceOrderType } from '../../../trading/dom/types';
import { type Side, toRelaySide } from '../../../trading/sides';
import { domStopMarketError } from '../../../trading/stop-trigger';
import { ibkrProtectedAddRoute } from '../../ibkr/protection/protected-add';
import { sendOrOpenTicket } from '../chart/route';
import { unsyncedText } from '../protection/fields';
import { ibkrProtectionPrice } from '../quotes';
import { brokerEntryProtection, ibkrScopeMatches, type RelayDesk } from '../relay-desk';
import type { Active, BrokerChartContext, RelayEntry, RelayScope } from '../types';

/** What the ladder's orders need beside the desk. */
export interface LadderServices {
  market(): LiveMarketState | undefined;
  /** The road of the chart's orders, which knows of groups. */
  route(order: ChartOrder, still?: Active): void;
  manage(action: 'cancel' | 'flat' | 'reverse'): void;
  /** The names of the group's accounts. */
  linked(): readonly string[];
  redraw(): void;
}

/** An order of the ladder. */
export interface LadderOrder {
  side: Side;
  type: PriceOrderType | 'market';
  quantity: number;
  /**
   * The limit price or the stop's trigger, depending on the type; left out for a market order.
   */
  price?: number;
}

const entryTypes = { market: 'MKT', limit: 'LMT', 'stop-market': 'STP' } as const;

/**
 * The price field carries a limit and a stop's trigger alike, so `limit` stays null for each type,
 * and a market order has null in both.
 */
const entryOf = ({ side, type, quantity, price }: LadderOrder): RelayEntry => ({
  side: toRelaySide(side),
  type: entryTypes[type],
  quantity,
  price: price ?? null,
  limit: null,
});

function hasValidPrice({ type, price = Number.NaN }: LadderOrder, tick = 0): boolean {
  if (type === 'market') return true;
  // Counts in ticks, with 1e-4 of slack for float noise: at a tick of 0.25, 21,000.25 is 84,001
  // ticks and passes, 21,000.1 is 84,000.4 and fails. With an unknown tick of 0 the difference is
  // NaN, no comparison with it holds, and the negation lets the price pass.
  return Number.isFinite(price) && price > 0 && !(Math.abs(price / tick - Math.round(price / tick)) > 1e-4);
}

const stopError = (context: BrokerChartContext | undefined, { side, type, price }: LadderOrder) =>
  type === 'stop-market' ? domStopMarketError(side, price, ibkrProtectionPrice(context)) : undefined;

/** A stock's order is never sent from here. */
function prepareStock(
  desk: RelayDesk,
  context: BrokerChartContext,
  market: LiveMarketState,
  order: LadderOrder,
) {
  const { scope } = context;
  // Without a reference price the `&&` gives a falsy value, so a stop goes to the ticket unjudged.
  const error = hasValidPrice(order, scope?.contract.tickSize ?? market.contract?.tickSize)
    ? ibkrProtectionPrice(context) && stopError(context, order)
    : 'Choisis un prix valide pour le titre affiché.';
  if (error) desk.report(refused(error));
  else desk.broker('IBKR').openTicket(scope?.key, market.contract!.name, entryOf(order));
}

function placeMicro(desk: RelayDesk, scope: RelayScope, order: LadderOrder): void {
  const entry = entryOf(order);
  // Reads the context anew on each call, because it serves both as the first check and as the
  // callback for sendOrOpenTicket. A stop that the quote has crossed meanwhile is then caught,
  // while `entry` stays as built.
  function obstacle(): string | undefined {
    const context = desk.context();
    if (brokerEntryProtection(desk, context) || ibkrProtectedAddRoute(context, entry))
      return 'Utilise TWS pour transmettre cet ordre avec les protections préparées.';
    return hasValidPrice(order, scope.contract.tickSize)
      ? stopError(context, order)
      : 'Choisis un prix aligné sur le tick du microcontrat affiché.';
  }
  const error = obstacle();
  if (error) desk.report(refused(error));
  else sendOrOpenTicket(desk, scope, entry, () => !obstacle());
}

function placeFuture(desk: RelayDesk, services: LadderServices, scope: RelayScope, order: LadderOrder): void {
  const { side, type, quantity, price } = order;
  // An IBKR entry with its TP/SL is judged later, against the quote that prices them.
  const isJudgedLater = scope.provider === 'IBKR' && brokerEntryProtection(desk, desk.context());
  const error = () => (isJudgedLater ? undefined : stopError(desk.context(), order));
  const refusal = error();
  // Only a stop gets a callback: its validity hangs on a quote that can move before the send, and
  // on the scope staying the same.
  if (refusal) desk.report(refused(refusal));
  else if (type !== 'stop-market') services.route({ side, type, quantity, limit: price });
  else services.route({ side, type, quantity, stop: price }, () => ibkrScopeMatches(desk, scope) && !error());
}

/** Sends an order of the ladder down the road of its instrument. */
export function placeIbkrDom(desk: RelayDesk, services: LadderServices, order: LadderOrder): void {
  // The order of the branches matters. A stock needs neither scope nor canSend for its ticket, so
  // it comes first; the last two branches rely on the scope check before them.
  const [context, market] = [desk.context(), services.market()];
  const { side, type, quantity } = order;
  if (context?.equity && market) prepareStock(desk, context, market, order);
  // On any account of a group it may be an exit, whatever this one can do.
  else if (type === 'market' && services.linked().length) services.route({ side, type, quantity });
  else if (!context?.scope || !context.canSend) desk.report(unsent(unsyncedText));
  else if (context.micro) placeMicro(desk, context.scope, order);
  else placeFuture(desk, services, context.scope, order);
}

/** A stock's position can go to the ticket as one market order. */
export const isBareStockPosition = ({ position, orders }: BrokerChartContext): boolean =>
  Number.isSafeInteger(position?.quantity) && position?.quantity !== 0 && !orders.length;

/** What the ladder's three contract buttons do on a stock. */
export async function manageStock(
  desk: RelayDesk,
  context: BrokerChartContext,
  action: 'cancel' | 'flat' | 'reverse',
) {
  const { scope, position } = context;
  const changed = unsent('La sélection des comptes a changé.');
  if (!scope || !context.canSend) return desk.report(changed);
  const broker = desk.broker('IBKR');
  if (action === 'cancel') {
    const title = `Annuler les ordres du relais · ${scope.id} · ${scope.contract.symbol} ?`;
    if (!(await desk.ask({ title, lines: [], yes: 'Confirmer' }))) return;
    // The question waits for the user, so the scope is matched again when the cancel runs.
    await desk.run('cancel', () => broker.manage('cancel', scope, () => ibkrScopeMatches(desk, scope)));
  } else if (position && isBareStockPosition(context)) {
    // Reversing trades twice the position: from 100 shares long, a sell of 200 leaves 100 short,
    // while closing sells just 100.
    const quantity = Math.abs(position.quantity) * (action === 'reverse' ? 2 : 1);
    const side = position.quantity > 0 ? 'sell' : 'buy';
    broker.openTicket(scope.key, scope.contract.symbol, entryOf({ side, type: 'market', quantity }));
  } else desk.report(changed);
}
