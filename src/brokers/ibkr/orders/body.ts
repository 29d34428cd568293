import { ibkrDatedMicroRoot } from '../../../feeds/relays/ibkr-contracts';
import type { RelayPosition } from '../snapshot';
import type { OrderBody, PlainOrder, Target } from '../types';

/** Why an operation stops when its account or contract is no longer the one it began with. */
export const contextChanged = 'Le contexte IBKR a changé.';

/** Why an operation of the bar or of a group stops. */
export const selectionChanged = 'La sélection des comptes a changé.';

/** An order as it goes to the relay for an account. */
export function orderBody({ account, instrument }: Target, order: PlainOrder): OrderBody {
  const { conId, exchange, symbol } = instrument;
  const { side, type, quantity, price = null, limit = null } = order;
  return {
    account,
    conId,
    exchange,
    side,
    type,
    quantity,
    limit,
    price: type === 'MKT' ? null : price,
    ...(ibkrDatedMicroRoot(symbol) && { symbol }),
  };
}

/** The market order that closes a position; twice, it turns it round. */
export const closingOrder = ({ quantity }: Pick<RelayPosition, 'quantity'>, times = 1): PlainOrder => ({
  side: quantity > 0 ? 'SELL' : 'BUY',
  type: 'MKT',
  quantity: Math.abs(quantity) * times,
});

/** What makes an order leave without a preview. The ticket is all that keeps a repeated request from doubling it. */
export const directly = (intent?: string) => ({ action: 'direct', intent, ticket: crypto.randomUUID() });
