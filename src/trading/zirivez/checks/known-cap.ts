import { RiskOrderBlock } from '../../risk/orders/order-block';
import { contractCapError } from '../../risk/orders/order-rules';
import { fromZirivezSide } from '../../sides';
import type { Core } from '../account/state';
import { listLag } from '../times';
import type { Refusal, ZirivezEntryDraft } from '../types';
import { showBlock } from './entry-checks';
import { riskConfig } from './metrics';
import { pendingOrders, riskInventory } from './recent-orders';

/** The view may still show a position that an exit has just taken off, and would count it against the cap. */
const isSettling = (core: Core): boolean =>
  Date.now() - (core.lane.closedAt ?? 0) < listLag || pendingOrders(core).length > 0;

/**
 * Refuses an entry that the cap on contracts would hold back, as far as the last view knows: the trader isn't asked to
 * confirm what can't leave. The check before sending reads for itself, whatever this one says.
 */
export function refuseOverCap(
  core: Core,
  { payload, payloads, reduces }: ZirivezEntryDraft,
): Refusal | undefined {
  const view = core.connection?.view;
  if (!view || reduces || isSettling(core)) return undefined;
  const refusal = contractCapError(riskConfig(core), {
    ...riskInventory(view),
    contractId: payload.contractId,
    side: fromZirivezSide(payload.side),
    quantity: payloads.reduce((sum, { size }) => sum + size, 0),
  });
  return refusal === undefined ? undefined : showBlock(core, new RiskOrderBlock(refusal));
}
