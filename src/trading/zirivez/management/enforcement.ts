import type { RiskLiquidation, WatchedAccount } from '../../risk/types';
import { mayExit } from '../account/availability';
import { withoutEnded } from '../account/heard';
import type { Core } from '../account/state';
import { isOverdue, riskMetrics } from '../checks/metrics';
import { type Done, runExit } from '../orders/lane';
import { marketClosed, mayBeClosed } from '../orders/market-hours';
import { closePosition } from '../orders/transmit';
import { readSoon, type Turn } from '../orders/turn';
import { unprotectedPosition } from '../protection/guard';
import { isLeaving, sameLocalPosition } from '../records';
import { exitRetryDelay } from '../times';
import type { ZirivezInventory } from '../types';
import { cancelWhatever } from './cancel-for-close';
import { closeFirst } from './close-first';
import { closeUnread } from './close-unread';
import { limited, liquidate, passesOrders } from './liquidation';

const durationRetryDelay = 12_000;
const rateLimitDelay = 30_000;

/** Closes a position that has been open for as long as the account allows. */
export function enforceDuration(core: Core): void {
  const position = core.connection?.view?.position;
  if (!position || core.services.authorizeWrite || !isOverdue(core, position) || marketClosed(core)) return;
  const connection = mayExit(core);
  const key = `${position.id}:${position.creationTimestamp}`;
  const last = connection?.durationClose;
  if (!connection || (last?.key === key && performance.now() < last.nextAt)) return;
  const attempt = { key, nextAt: performance.now() + durationRetryDelay };
  connection.durationClose = attempt;

  const due = (read: ZirivezInventory) =>
    sameLocalPosition(position, read.position) && isOverdue(core, read.position);
  async function close(turn: Turn): Promise<Done> {
    let read = await readSoon(turn);
    // The market may have closed during the read: then the stops must stay.
    if (marketClosed(core)) return { text: 'Durée maximale atteinte · marché fermé.', idle: true };
    if (!read) {
      attempt.nextAt = performance.now() + exitRetryDelay;
      return { text: `Durée maximale atteinte · ${(await closeUnread(turn, 'local-level', position)).text}` };
    }
    if (read.position && isLeaving(read.position, read.orders))
      return { text: 'Durée maximale atteinte · fermeture en attente de son exécution.', idle: true };
    if (due(read) && mayBeClosed(core))
      return { text: `Durée maximale atteinte · ${(await closeFirst(turn, read.position!)).text}` };
    if (due(read) && read.orders.length) {
      // Once its stops may be gone, the position doesn't wait long for the next attempt.
      attempt.nextAt = performance.now() + exitRetryDelay;
      await cancelWhatever(turn, read.orders, read);
      read = (await readSoon(turn)) ?? withoutEnded(core, read);
    }
    if (!due(read)) return { text: 'Durée maximale · position ou réglage modifié.', idle: true };
    if (!passesOrders(turn, read.position!, read.orders))
      throw new Error('Durée maximale atteinte. Annulation des ordres du contrat en cours.');
    await closePosition(turn, read.position!);
    attempt.nextAt = performance.now() + durationRetryDelay;
    return { text: 'Durée maximale atteinte · demande de fermeture acceptée.' };
  }
  void runExit(core, connection.scope, close, { automatic: true });
}

/** Carries out what a limit demands; true when nothing of it is left. Local levels stay armed until then. */
async function enforceDailyLoss(core: Core, rule: RiskLiquidation): Promise<boolean> {
  const { connection } = core;
  if (!connection) return false;
  connection.nextRiskExitAt = performance.now() + exitRetryDelay;
  async function exit(turn: Turn): Promise<Done> {
    try {
      return await liquidate(turn, connection!, rule);
    } catch (error) {
      const bare = [...core.guards.values()].some(unprotectedPosition);
      if (limited(error) && !bare) connection!.nextRiskExitAt = performance.now() + rateLimitDelay;
      throw error;
    }
  }
  return (await runExit(core, connection.scope, exit, { automatic: true })).outcome === 'accepted';
}

/** The account as the watch of the limits sees it. Inside a VevozudU page nothing is sent unasked. */
export function watchedAccount(core: Core): WatchedAccount {
  return {
    id: core.accountId,
    /** None while the market is closed: a limit that is reached then acts when it opens again. */
    metrics() {
      const { connection, services } = core;
      const isWatched = connection && connection.scope.role !== 'read' && !services.authorizeWrite;
      return isWatched && !marketClosed(core) ? riskMetrics(core, connection) : undefined;
    },
    exposed() {
      const { accountPositions, accountOrders } = core.known?.read ?? {};
      return accountPositions && accountOrders
        ? accountPositions.length + accountOrders.length > 0
        : !!core.connection?.stale;
    },
    busy: () => performance.now() < (mayExit(core, undefined, true)?.nextRiskExitAt ?? Infinity),
    exit: rule => enforceDailyLoss(core, rule),
  };
}
