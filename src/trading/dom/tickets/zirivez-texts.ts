import { number, replayBalanceUSD } from '../../../shell/formats';
import { rightsNote } from '../../desk/account-greeting';
import { maxAge } from '../../freshness';
import { positionPnl } from '../../open-pnl';
import { type Side, toZirivezSide } from '../../sides';
import type { ZirivezOrder } from '../../types';
import { zirivezOrderLabel, zirivezOrderPrice } from '../../zirivez/orders/wire';
import { zirivezProtectionOrders } from '../../zirivez/protection/protection';
import { accountName, exitSide, remainingSize, signedSize } from '../../zirivez/records';
import type { BrokerView } from '../../zirivez/types';
import { positionText } from './ticket-parts';

/** One working order in the ticket's list. */
export interface OrderLine {
  order: ZirivezOrder;
  text: string;
  /** Absent for an order whose price can't be changed. */
  price?: number;
  canModify: boolean;
  canCancel: boolean;
}

/** The account, its position and what it may do. */
export function ticketStatus(view: BrokerView): string {
  const { account, contract, position, orders, stale, maybeOpen } = view;
  const state = stale
    ? 'Données de compte à resynchroniser'
    : position
      ? positionText(signedSize(position), position.averagePrice)
      : orders && !maybeOpen
        ? 'Aucune position active'
        : 'Synchronisation des positions…';
  const leftOver = view.flatWithOrders && !stale ? ' · Ordres encore ouverts après la fermeture' : '';
  return `VevozudU · ${accountName(account)} · ${contract.name} · ${state}${rightsNote(account)}${leftOver}`;
}

/** The position's gross result at the last trade; nothing when that price can't be trusted. */
export function openPnl({ position, contract, stale, tradePrice, tradeTime }: BrokerView, now: number) {
  if (!position || stale || !(Math.abs(now - tradeTime!) <= maxAge.price)) return undefined;
  return positionPnl(signedSize(position), position.averagePrice, tradePrice, contract);
}

/**
 * Whether a Market order may be sent. One that only takes from the position waits for no entry, and follows the exit
 * before it. On any account of a group it may be such an order.
 */
export function maySendMarket(
  { canSend, canClose, position }: BrokerView,
  { side, size, group }: { side: Side; size: number; group: object | undefined },
): boolean {
  if (group) return true;
  const isExit = position && exitSide(position) === toZirivezSide(side) && size <= position.size;
  return canSend || (canClose && isExit === true);
}

/** Which of the ticket's position buttons may be pressed. A `busy` group still lets its accounts out. */
export function ticketActions(view: BrokerView, group: { busy: boolean } | undefined, embedded: boolean) {
  const hasPosition = Boolean(view.position);
  const hasOrders = Boolean(view.orders?.length) || view.hasPlaced;
  const allow = (alone: boolean) => (group ? !group.busy : alone);
  // An exit begins with a read of its own: what the view doesn't show may be open all the same.
  const canClose = view.canClose && (hasPosition || view.stale || view.maybeOpen);
  return {
    'break-even': !embedded && view.canProtect && hasPosition,
    close: Boolean(group) || canClose,
    reverse: !embedded && allow(view.canSend && hasPosition),
    'cancel-all': !embedded && allow(view.canSend && hasOrders),
    flatten: Boolean(group) || canClose || (view.canSend && !embedded && hasOrders),
  };
}

/** The working orders of a view, as the ticket lists them. */
export function orderLines(view: BrokerView): OrderLine[] {
  const { position, contract, stale, canSend } = view;
  return (view.orders ?? []).map(order => {
    const working = zirivezOrderPrice(order);
    const price = Number.isFinite(working) ? working! : undefined;
    const remaining = remainingSize(order);
    let text = `#${order.id} · ${zirivezOrderLabel(order)}`;
    if (price !== undefined) {
      text += ` @ ${number(price)}`;
      if (position && order.side === exitSide(position) && remaining > 0 && remaining <= position.size) {
        const amount = positionPnl(
          Math.sign(signedSize(position)) * remaining,
          position.averagePrice,
          price,
          contract,
        );
        text += ` · PnL brut si exécuté ${replayBalanceUSD(amount)}`;
      }
    }
    const protects = () =>
      zirivezProtectionOrders(view, order.type === 1 ? 'TP1' : 'SL1').some(({ id }) => id === order.id);
    return { order, text, price, canModify: !stale && (canSend || protects()), canCancel: canSend && !stale };
  });
}
