import { classifyRiskOrders } from '../../risk/orders/order-rules';
import type { RiskLiquidation, WatchedAccount } from '../../risk/types';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { matchesScope, mayExit } from '../account/availability';
import { isRateLimit } from '../account/inventory';
import type { Connection, Core } from '../account/state';
import { isOverdue, riskMetrics, riskState } from '../checks/metrics';
import { riskInventory } from '../checks/recent-orders';
import { type Done, readable, runExit } from '../orders/lane';
import { closePosition } from '../orders/transmit';
import { readFor, type Turn, WriteFailure } from '../orders/turn';
import {
  exitRetryDelay,
  holdClose,
  isCovered,
  leaveOrders,
  unprotectedPosition,
  wasHeld,
} from '../protection/guard';
import { riskPositionKey, sameLocalPosition } from '../records';
import type { ZirivezInventory } from '../types';
import { cancelForClose, cancelWhatever, guardFor } from './close';

const durationRetryDelay = 12_000;
const rateLimitDelay = 30_000;

const limited = (error: unknown) => isRateLimit(error instanceof WriteFailure ? error.cause : error);

/** Whether a position may be closed: orders that can't be cancelled hold that up once, and for as long as a stop among them covers it. */
function passesOrders(turn: Turn, position: ZirivezPosition, orders: readonly ZirivezOrder[]): boolean {
  if (!orders.length) return true;
  const guard = guardFor(turn, position.contractId);
  const now = Date.now();
  const insists = wasHeld(guard, position, now);
  holdClose(guard, position, now);
  if (!insists || isCovered(guard, position, orders)) return false;
  leaveOrders(guard, position, orders, now);
  return true;
}

/** Closes a position that has been open for as long as the account allows. */
export function enforceDuration(core: Core): void {
  const position = core.connection?.view?.position;
  if (!position || core.services.authorizeWrite || !isOverdue(core, position)) return;
  const connection = mayExit(core);
  const key = `${position.id}:${position.creationTimestamp}`;
  const last = connection?.durationClose;
  if (!connection || (last?.key === key && Date.now() < last.nextAt)) return;
  const attempt = { key, nextAt: Date.now() + durationRetryDelay };
  connection.durationClose = attempt;

  const due = (read: ZirivezInventory) =>
    sameLocalPosition(position, read.position) && isOverdue(core, read.position);
  async function close(turn: Turn): Promise<Done> {
    let read = await readFor(turn);
    if (due(read) && read.orders.length) {
      // Once its stops may be gone, the position doesn't wait long for the next attempt.
      attempt.nextAt = Date.now() + exitRetryDelay;
      await cancelWhatever(turn, read);
      read = await readFor(turn);
    }
    if (!due(read)) return { text: 'Durée maximale · position ou réglage modifié.', idle: true };
    if (!passesOrders(turn, read.position!, read.orders))
      throw new Error('Durée maximale atteinte. Annulation des ordres du contrat en cours.');
    await closePosition(turn, read.position!);
    attempt.nextAt = Date.now() + durationRetryDelay;
    return { text: 'Durée maximale atteinte · demande de fermeture acceptée.' };
  }
  void runExit(core, connection.scope, close, { automatic: true });
}

async function liquidate(turn: Turn, connection: Connection, rule: RiskLiquidation): Promise<Done> {
  const { core, scope } = turn;
  const standing = riskState(core, connection).liquidation;
  const same =
    standing?.key === rule.key &&
    standing.session === rule.session &&
    standing.positionKey === rule.positionKey;
  if (!same || !matchesScope(core, scope, true))
    return { text: 'Liquidation en attente de la vérification du compte.', idle: true };

  const perTrade = rule.key === 'trade';
  const positionsOf = ({ accountPositions }: ZirivezInventory) =>
    accountPositions.filter(position => !perTrade || riskPositionKey(position) === rule.positionKey);
  let read = await readFor(turn);
  const contracts = new Set(positionsOf(read).map(({ contractId }) => contractId));
  function ordersOf(found: ZirivezInventory) {
    if (!perTrade) return found.accountOrders;
    const inventory = rule.blocked ? riskInventory(found) : undefined;
    const opening = inventory ? classifyRiskOrders(inventory.positions, inventory.orders) : [];
    return found.accountOrders.filter(
      order => contracts.has(order.contractId) || opening.some(({ id }) => id === order.id),
    );
  }
  let failure = '';
  /** One refusal doesn't keep the rest of the account open; only a request to slow down does. */
  async function attempt(write: Promise<unknown>): Promise<void> {
    try {
      await write;
    } catch (error) {
      if (limited(error)) throw error;
      failure ||= ` · ${readable(error)}`;
    }
  }

  const orders = ordersOf(read);
  for (const order of orders) {
    if (Number.isInteger(order.id)) await attempt(cancelForClose(turn, order, read));
    else failure ||= ' · Identifiant d’ordre indisponible.';
  }
  if (orders.length) read = await readFor(turn);
  const left = perTrade ? read.accountOrders.filter(({ contractId }) => contracts.has(contractId)) : [];
  const [position] = positionsOf(read);
  if (left.length && !(position && passesOrders(turn, position, left)))
    return { text: `${rule.label} · Annulation des ordres du contrat en attente.`, unfinished: true };
  for (const open of positionsOf(read))
    if (typeof open.contractId === 'string') await attempt(closePosition(turn, open));
  read = await readFor(turn);
  if (ordersOf(read).length || positionsOf(read).length)
    return { text: `${rule.label} · Liquidation à poursuivre${failure}.`, unfinished: true };

  for (const contractId of contracts) {
    const guard = core.guards.get(contractId);
    if (guard) guard.bracket = undefined;
  }
  const status = perTrade
    ? 'Position concernée à zéro et ordres annulés'
    : 'Positions à zéro et ordres annulés';
  return { text: `${rule.label} · ${status}${rule.blocked ? ' · Compte bloqué dans l’extension' : ''}.` };
}

/** Carries out what a limit demands; true when nothing of it is left. Local levels stay armed until then. */
async function enforceDailyLoss(core: Core, rule: RiskLiquidation): Promise<boolean> {
  const { connection } = core;
  if (!connection) return false;
  connection.nextRiskExitAt = Date.now() + exitRetryDelay;
  async function exit(turn: Turn): Promise<Done> {
    try {
      return await liquidate(turn, connection!, rule);
    } catch (error) {
      const bare = [...core.guards.values()].some(unprotectedPosition);
      if (limited(error) && !bare) connection!.nextRiskExitAt = Date.now() + rateLimitDelay;
      throw error;
    }
  }
  return (await runExit(core, connection.scope, exit, { automatic: true })).outcome === 'accepted';
}

/** The account as the watch of the limits sees it. Inside a VevozudU page nothing is sent unasked. */
export function watchedAccount(core: Core): WatchedAccount {
  return {
    id: core.accountId,
    metrics: () =>
      core.connection && !core.services.authorizeWrite ? riskMetrics(core, core.connection) : undefined,
    exposed() {
      const { view, stale = false } = core.connection ?? {};
      return view ? view.accountPositions.length + view.accountOrders.length > 0 : stale;
    },
    busy: () => Date.now() < (mayExit(core, undefined, true)?.nextRiskExitAt ?? Infinity),
    exit: rule => enforceDailyLoss(core, rule),
  };
}
