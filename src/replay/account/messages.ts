import { number } from '../../shell/formats';
import type { Side } from '../../trading/sides';
import { replayOrderLabel } from '../../trading/simulated/orders';
import type { ReplayOrder, ReplayOrderType } from '../../trading/simulated/types';
import { positionAt } from './quote';
import type { StatusLine, TradedReplay } from './types';

/** The names of the order types. */
export const replayOrderTypes: Record<ReplayOrderType, string> = {
  market: 'Market',
  limit: 'Limit',
  'stop-market': 'Stop Market',
  'stop-limit': 'Stop Limit',
};

/** Whether the simulated account knows an order type. */
export const isReplayOrderType = (type: string): type is ReplayOrderType =>
  Object.hasOwn(replayOrderTypes, type);

/** The three status lines. */
export const allLines: readonly StatusLine[] = ['panel', 'ladder', 'chart'];

/** "Achat" or "Vente". */
export const sideName = (side: Side): string => (side === 'buy' ? 'Achat' : 'Vente');

/** The side and the size of an order. */
export const sideAndSize = ({ side, quantity }: { side: Side; quantity: number }): string =>
  `${sideName(side)} ${quantity}`;

/** The side and the size of a position. */
export const positionName = (quantity: number): string =>
  quantity ? `${quantity > 0 ? 'Long' : 'Short'} ${Math.abs(quantity)}` : 'À plat';

/** How a pending order stands. */
export const waitingText = ({ triggeredAt }: ReplayOrder): string =>
  triggeredAt === undefined ? 'En attente' : 'Déclenché · Limite en attente';

/** An order as the review of the bias names it. */
export const replayBiasOrder = (state: TradedReplay, side: Side, quantity: number, detail: string): string =>
  `Replay · ${state.contract.name} · ${sideName(side)} ${quantity} · ${detail}`;

/** What filled, why, and what is held now. */
export function replayFillMessage(state: TradedReplay, order: ReplayOrder): string {
  const cause = order.reason === 'risk-duration' ? 'Durée maximale atteinte' : order.riskExitLabel;
  const held = positionName(positionAt(state).quantity);
  return `${cause ? `${cause} · ` : ''}${sideAndSize(order)} exécuté à ${number(order.fill?.price)} · ${held}.`;
}

/** What is said of a new order that hasn't filled. */
export function waitingMessage(order: ReplayOrder): string {
  const { type, quantity, limit } = order;
  const side = sideName(order.side);
  if (type === 'market') return `${side} Market ${quantity} · En attente de la première bougie.`;
  if (type === 'limit') return `${side} Limit ${quantity} @ ${number(limit)} · En attente.`;
  return `${side} ${replayOrderLabel(order)} · ${waitingText(order)}.`;
}
