import { commentaryRiskRules } from '../../../journal/outlook/bias-filter';
import { number } from '../../../shell/formats';
import type { ActionResult } from '../../action-result';
import { confirmBias } from '../../risk/orders/check-order';
import { biasChanged, RiskOrderBlock } from '../../risk/orders/order-block';
import type { ZirivezOrder } from '../../types';
import { available, liveScope, mayExit } from '../account/availability';
import { usableCloseRead } from '../account/inventory';
import type { Core } from '../account/state';
import { judgeOrder } from '../checks/entry-checks';
import { entryRestriction, riskConfig } from '../checks/metrics';
import { accountUnavailable, type Done, newTurn, refuse, runChange, runEntry, runExit } from '../orders/lane';
import { placedLately } from '../orders/sent-orders';
import { cancelledOrGone, cancelOrder, modifyOrder } from '../orders/transmit';
import { type EntryApproval, readFor, requireScope, type Turn } from '../orders/turn';
import { onItsSide, protectiveOrders, sideWord } from '../protection/protection';
import {
  findOrder,
  localOrdersCompatible,
  reduces,
  remainingSize,
  sameOrderRevision,
  samePosition,
} from '../records';
import type {
  Active,
  CloseDraft,
  ContractDraft,
  ManagementDraft,
  OrderChangeDraft,
  ProtectionDraft,
  Refusal,
  ZirivezInventory,
} from '../types';
import { orderIdsOf } from './cancel-for-close';
import { closeAndCancel, isAsSeen } from './close';
import { amendmentRefusal, orderChanged } from './drafts';
import { reversePosition } from './reverse';

/** Sends a prepared action on a position or an order, after reading again what it was prepared on. */
export function sendManagement(
  core: Core,
  draft: ManagementDraft | ProtectionDraft | ContractDraft,
): Promise<ActionResult> {
  switch (draft.kind) {
    case 'protection':
      return sendProtection(core, draft);
    case 'close':
      return sendClose(core, draft);
    case 'cancel':
    case 'modify':
      return sendOrderChange(core, draft);
    case 'flatten':
      return sendFlatten(core, draft);
    case 'reverse':
      return sendReverse(core, draft);
    case 'cancel-all':
      return cancelAll(core, draft);
  }
}

function sendProtection(core: Core, draft: ProtectionDraft): Promise<ActionResult> {
  const { scope, protection: tag, item, position, price } = draft;
  const turn = newTurn(core, scope, true);
  return runChange(turn, async () => {
    const read = await readFor(turn);
    const open = findOrder(protectiveOrders(read.orders, position, tag), item);
    if (!samePosition(position, read.position) || !open || !sameOrderRevision(item, open))
      throw new Error('La position ou son TP/SL a changé. Reprends le déplacement.');
    const last = liveScope(core, scope)?.tradePrice;
    if (last === undefined) throw new Error('Le dernier prix du contrat est indisponible.');
    if (!onItsSide(position, tag, price, last))
      throw new Error(
        `${tag.slice(0, 2)} doit être ${sideWord(position, tag)} du dernier prix (${number(last)}).`,
      );
    return modifyOrder(turn, draft.authorizedBody);
  });
}

/** Nothing ends the trader's own wish. */
const always = () => {};

/** With a `source` it comes from that protective order, which was dragged across the market. */
function sendFlatten(
  core: Core,
  { scope, position, orderIds, unread }: Omit<ContractDraft, 'kind'>,
  source?: ZirivezOrder,
): Promise<ActionResult> {
  const seen = unread ? undefined : { position, orderIds };
  const request = { kind: 'trader', seen, source, requireActive: always } as const;
  return runExit(core, scope, turn => closeAndCancel(turn, request));
}

function sendClose(core: Core, draft: CloseDraft): Promise<ActionResult> {
  const { scope, position, orderIds, closeSource } = draft;
  if (closeSource) return sendFlatten(core, draft, closeSource);
  const seen = position && { position, orderIds };
  const startedAt = performance.now();
  const connection = available(core, scope);
  const quiet = connection && !orderIds.size && !connection.visibility;
  const readAhead =
    quiet && usableCloseRead(core, connection, connection.readAhead) ? connection.readAhead : undefined;
  const close = (turn: Turn) =>
    closeAndCancel(turn, { kind: 'hand', seen, startedAt, readAhead, requireActive: always });
  return runExit(core, scope, close, { readAhead });
}

async function sendOrderChange(
  core: Core,
  { kind, scope, item, body }: OrderChangeDraft,
): Promise<ActionResult> {
  const connection = available(core, scope);
  if (!connection) return refuse(core, accountUnavailable);
  const refusal = kind === 'modify' && amendmentRefusal(core, connection, item);
  if (refusal) return refuse(core, refusal);
  const shown = findOrder(connection.view.orders, item);
  if (!shown || (kind === 'modify' && !sameOrderRevision(item, shown))) return refuse(core, orderChanged);
  const turn = newTurn(core, scope);
  if (kind === 'cancel') return runChange(turn, () => cancelOrder(turn, item.id));
  if (!commentaryRiskRules(riskConfig(core)).length) return runChange(turn, () => modifyOrder(turn, body));

  const approval: EntryApproval = {};
  return runEntry(turn, approval, async () => {
    const read = await readFor(turn);
    requireScope(turn, biasChanged);
    const open = findOrder(read.orders, item);
    if (!open || !sameOrderRevision(item, open)) throw new Error(biasChanged);
    const verdict = judgeOrder(core, scope, { ...open, ...body, size: remainingSize(open) }, read);
    if (verdict.block && !verdict.block.biasReview) throw verdict.block;
    const restriction = entryRestriction(core);
    if (restriction && !reduces(open, read.position)) throw new RiskOrderBlock(restriction);
    confirmBias(verdict, approval);
    return modifyOrder(turn, body);
  });
}

function sendReverse(core: Core, { scope, position, orderIds }: ContractDraft): Promise<ActionResult> {
  const turn = newTurn(core, scope);
  const approval: EntryApproval = {};
  return runEntry(turn, approval, async () => {
    const read = await readFor(turn);
    if (read.orders.some(({ id }) => !orderIds.has(id)))
      throw new Error('Les ordres ouverts ont changé. Confirme de nouveau.');
    return reversePosition(turn, approval, position, read);
  });
}

function cancelAll(core: Core, { scope, orderIds }: ContractDraft): Promise<ActionResult> {
  const turn = newTurn(core, scope);
  const placed = placedLately(core, scope.contract.id);
  return runChange(turn, async () => {
    const listed = orderIdsOf(await readFor(turn));
    if ([...listed].some(id => !orderIds.has(id) && !placed.includes(id)))
      throw new Error('De nouveaux ordres sont ouverts. Actualise le DOM et relance l’annulation.');
    // One that is gone ends it: it may have filled, and the next be the stop of what it has opened.
    for (const id of listed) await cancelOrder(turn, id);
    for (const id of placed) if (!listed.has(id)) await cancelledOrGone(cancelOrder(turn, id));
    return { text: 'Demandes d’annulation traitées pour ce contrat.' };
  });
}

/**
 * Closes the position of an automation, once from all windows. Anything but a clean close stops the automation, unless
 * nothing has left: it may ask again.
 */
export async function closeStrategyPosition(
  core: Core,
  draft: ManagementDraft | Refusal,
  active: Active,
): Promise<ActionResult> {
  if (draft.error !== undefined || draft.kind !== 'close' || !draft.position || !mayExit(core, draft.scope))
    return refuse(core, 'Position VevozudU indisponible.');
  const { scope, position, orderIds } = draft;
  function judge(read: ZirivezInventory): Done | undefined {
    // Another window, its stop or the trader was quicker.
    if (!read.position) return { text: 'Position déjà fermée.' };
    if (!isAsSeen(position, read.position)) throw new Error('La position a changé avant la fermeture.');
    if (!localOrdersCompatible(read.orders, position))
      throw new Error('Des ordres d’entrée sont ouverts sur ce contrat.');
    return undefined;
  }
  function requireActive(): void {
    if (!active()) throw new Error('Automatisation désactivée avant l’envoi.');
  }
  function close(turn: Turn): Promise<Done> {
    return closeAndCancel(turn, { kind: 'strategy', seen: { position, orderIds }, judge, requireActive });
  }
  const result = await runExit(core, scope, close);
  if (result.outcome !== 'accepted') return { ...result, disarm: true };
  // The strategy has a line of its own for a close that can't be confirmed.
  if (result.disarm) core.lane.followed.delete(scope.contract.id);
  return result;
}
