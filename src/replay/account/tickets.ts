import { number } from '../../shell/formats';
import { signedMoney } from '../../trading/desk/money';
import { positionText } from '../../trading/desk/order-bar-state';
import type { ReplayDesk } from '../../trading/desk/types';
import type { ReplayLadder } from '../../trading/dom/types';
import { replayExecutedQuantity, replayNetPnl } from '../../trading/simulated/ledger';
import { replayOrderHasActiveLimit, replayOrderLabel } from '../../trading/simulated/orders';
import { domStopMarketError } from '../../trading/stop-trigger';
import type { ChartHost } from './chart/drafts';
import { sideAndSize } from './messages';
import { cancelPendingReplayOrder } from './order-edits';
import { noReplay, quantityError, submitReplayOrder, type TypedOrder } from './order-entry';
import { replayDomAction } from './position-actions';
import { applyReplayBracket, usableLevels } from './protection/brackets';
import { applyReplayBreakEven, prepareBreakEven } from './protection/break-even';
import { pendingOrders, replayOrderQuote } from './quote';
import type { AccountHost } from './types';

/** What the account needs to be traded from the ladder, its order panel and the phone's bar. */
export interface TicketHost extends ChartHost {
  /** Shows the confirmation bar. */
  confirm(summary: string, action: () => void): void;
}

/** A result in dollars, or in points where the contract has no point value. */
export function resultText(amount: number, usd: boolean): string {
  if (usd) return signedMoney(amount);
  const points = Math.abs(amount) < 0.005 ? 0 : amount;
  return `${points > 0 ? '+' : ''}${number(points)} pts × contrats`;
}

/** Sends an order of a ticket at once, or through the confirmation bar. */
export function placeReplayFromDom(host: TicketHost, order: TypedOrder): string {
  const state = host.running();
  if (!state) return noReplay;
  const stopError = () =>
    order.type === 'stop-market'
      ? domStopMarketError(order.side, order.stop, replayOrderQuote(state).price)
      : undefined;
  const error = quantityError(order.quantity) ?? stopError();
  if (error) return error;
  const active = () => host.running() === state && !stopError();
  const submit = () => stopError() ?? submitReplayOrder(host, order, { active });
  // An order that lacks a price is refused at once: there is nothing to confirm.
  const lacks = (kind: 'stop' | 'limit') => order.type.includes(kind) && !Number.isFinite(order[kind]);
  if (host.sendsDirectly() || lacks('stop') || lacks('limit')) return submit();
  host.confirm(`${sideAndSize(order)} · ${replayOrderLabel(order)}`, () => {
    if (host.running() === state) host.say(submit(), 'ladder', 'panel');
  });
  return 'Ordre en attente de confirmation.';
}

/** The ladder's box "Bracket order". Without a level to use, ticking it opens the settings. */
export function setReplayBracket(host: AccountHost, enabled: boolean, openSettings: () => void): string {
  const state = host.running();
  if (!state) return noReplay;
  if (!usableLevels(state.bracketSettings).length) {
    if (enabled) openSettings();
    return 'Règle les niveaux TP/SL avant d’activer le bracket.';
  }
  applyReplayBracket(state, { ...state.bracketSettings, enabled });
  host.refresh();
  return enabled ? 'Bracket simulé activé.' : 'Bracket simulé désactivé.';
}

/** The account as the ladder trades it. */
export function createReplayLadder(
  host: TicketHost,
  openSettings: () => void,
  onWindowChange: () => void,
): ReplayLadder {
  return {
    onWindowChange,
    place: (side, type, quantity, limit, stop) =>
      placeReplayFromDom(host, { side, type, quantity, limit, stop }),
    action: action => replayDomAction(host, action),
    bracket: enabled => setReplayBracket(host, enabled, openSettings),
    cancel(orderId) {
      const order = host.running()?.orders.find(({ id }) => id === orderId);
      if (order) cancelPendingReplayOrder(host, order);
    },
    account() {
      const state = host.running();
      if (!state) return undefined;
      const orders = pendingOrders(state).map(order => {
        const { id, side, quantity, limit, stop } = order;
        return { id, side, quantity, price: (replayOrderHasActiveLimit(order) ? limit : stop) ?? Number.NaN };
      });
      return { ...replayNetPnl(state), bracketEnabled: state.bracketSettings.enabled, orders };
    },
  };
}

/** The account behind the phone's order bar and the break-even buttons. `message` reads the ladder's line. */
export function createReplayDesk(host: TicketHost, message: () => string): ReplayDesk {
  return {
    placeMarket: (side, quantity) =>
      host.say(placeReplayFromDom(host, { side, type: 'market', quantity }), 'ladder'),
    breakEvenReady: offset => prepareBreakEven(host.running()!, offset).error === undefined,
    applyBreakEven: offset => applyReplayBreakEven(host, host.running()!, offset),
    orderBar() {
      const state = host.running()!;
      const { quantity, usd, realized, openNet } = replayNetPnl(state);
      const closed = (replayExecutedQuantity(state.orders) - Math.abs(quantity)) / 2;
      const costs = usd ? closed * (state.costs.commission + state.costs.fee) : 0;
      const text = (amount: number) => resultText(amount, usd).replace('contrats', 'ct');
      return {
        position: positionText(quantity),
        message: message(),
        realized: text(realized - costs),
        open: text(openNet),
      };
    },
  };
}
