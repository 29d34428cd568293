import { globexBounds } from '../../../market-time/time/clock';
import { steadyNow } from '../../../shell/steady-clock';
import { riskLimitsEnabled } from '../../risk/limits/limits';
import { riskWeekStart } from '../../risk/limits/periods';
import { RiskOrderBlock } from '../../risk/orders/order-block';
import { classifyRiskOrders, orderRiskError } from '../../risk/orders/order-rules';
import type { OrderRiskQuery } from '../../risk/types';
import { fromZirivezSide } from '../../sides';
import { available } from '../account/availability';
import { readOpen } from '../account/read-open';
import type { Core } from '../account/state';
import { clockDoubt, mergeTrades, searchTrades } from '../account/stats';
import { requireOpen } from '../orders/end-once';
import { readFor, requireScope, type Turn } from '../orders/turn';
import { fillsBehind } from '../protection/left-orders';
import { positionOn } from '../records';
import { listLag } from '../times';
import type { OrderBody, ZirivezInventory } from '../types';
import { entryTimes } from './entry-times';
import { riskConfig } from './metrics';
import { pendingOrders, reserveRecentOrders, riskInventory, settleRecentOrders } from './recent-orders';
import { requireSeen, stillUnseen } from './unseen-orders';

/** How an entry is put to the caps. */
export interface PreflightOptions {
  /** The number of orders that it sends. */
  parts?: number;
  /** The caller's own read. */
  reading?: Promise<ZirivezInventory>;
  /** Orders that will be cancelled before it leaves. */
  leaving?: readonly number[];
}

/**
 * The same order after the closes that have just left. The lists may go on showing their positions for seconds, and an
 * order that seems to reduce one opens another.
 */
async function withoutEnding(
  turn: Turn,
  { accountPositions }: ZirivezInventory,
  query: OrderRiskQuery,
): Promise<OrderRiskQuery> {
  const positions = new Map(query.positions);
  for (const position of accountPositions)
    await requireOpen(turn, position).catch(() => positions.delete(position.contractId));
  return { ...query, positions };
}

/** Fails while the lists may lack an order of a page that has ended: nobody else keeps this entry back. */
function requireListed(core: Core, contractId: string, read: ZirivezInventory): void {
  const held = positionOn(read.accountPositions, contractId);
  if (fillsBehind(mergeTrades(core.connection!.ledger), contractId, held).length) return;
  const known = [...core.sent.map(({ orderId }) => orderId), ...read.accountOrders.map(({ id }) => id)];
  const past = core.services.ownOrders.before(core.accountId, contractId, steadyNow());
  if (past.some(({ id, at, isSeen }) => id && !isSeen && !known.includes(id) && steadyNow() - at < listLag))
    throw new Error(stillUnseen);
}

/** Fails when the caps on contracts and trades refuse an entry. Gives the read it judged; nothing without caps. */
export async function preflight(
  turn: Turn,
  { contractId, side, size }: OrderBody,
  { parts = 1, reading, leaving = [] }: PreflightOptions = {},
): Promise<ZirivezInventory | undefined> {
  const { core, scope, signal } = turn;
  const config = riskConfig(core);
  if (!riskLimitsEnabled(config)) return undefined;
  await requireSeen(core);
  const now = Date.now();
  const session = globexBounds(now).start;
  const week = riskWeekStart(now);
  const counted = config.dailyTrades > 0 || config.weeklyTrades > 0;
  const pending = pendingOrders(core).filter(({ id }) => !leaving.some(gone => gone === id));
  const start = Math.min(
    config.weeklyTrades > 0 ? week : counted ? session : now,
    ...pending.map(({ sentAt }) => sentAt - 1000),
  );
  const search = counted || pending.length ? searchTrades(scope, start, now + clockDoubt, signal) : undefined;
  const [read, executions] = await Promise.all([
    reading ?? readFor(turn),
    counted ? search : search?.catch(() => undefined),
  ]);
  requireScope(turn);
  requireListed(core, contractId, read);
  const inventory = riskInventory(read);
  settleRecentOrders(pending, read, executions ?? []);
  const unseen = pending.filter(({ isSettled }) => !isSettled);
  const query: OrderRiskQuery = {
    positions: inventory.positions,
    orders: reserveRecentOrders(inventory, unseen),
    entries: counted && executions ? entryTimes(executions, read.accountPositions) : undefined,
    now,
    session,
    week,
    contractId,
    side: fromZirivezSide(side),
    quantity: size,
    parts,
  };
  const refusal =
    orderRiskError(config, query) ?? orderRiskError(config, await withoutEnding(turn, read, query));
  if (refusal) throw new RiskOrderBlock(refusal);
  return read;
}

/** Fails while something could still open a position during a pause. */
export async function verifyPause(core: Core): Promise<void> {
  const scope = available(core)?.scope;
  if (!scope) throw new Error('Actualise le compte VevozudU avant d’activer la pause.');
  const { positions, orders } = riskInventory(await readOpen(core, scope));
  if (!available(core, scope)) throw new Error('Le compte actif a changé. Réessaie.');
  if (pendingOrders(core).some(({ id }) => !orders.some(order => order.id === id)))
    throw new Error(stillUnseen);
  if (classifyRiskOrders(positions, orders).length)
    throw new Error(
      'Annule d’abord les ordres en attente qui peuvent ouvrir ou augmenter une position sur VevozudU.',
    );
}
