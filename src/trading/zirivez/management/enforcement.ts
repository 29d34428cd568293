import { classifyRiskOrders } from '../../risk/orders/order-rules';
import type { RiskLiquidation, WatchedAccount } from '../../risk/types';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { matchesScope, mayExit } from '../account/availability';
import { isRateLimit } from '../account/inventory';
import { forgetGone, mayBeReplaced, mayHideOpen, withoutEnded } from '../account/open-now';
import type { Connection, Core } from '../account/state';
import { isOverdue, riskMetrics, riskState } from '../checks/metrics';
import { riskInventory } from '../checks/recent-orders';
import { closePosition } from '../orders/end-once';
import { type Done, readable, runExit } from '../orders/lane';
import { marketClosed, mayBeClosed } from '../orders/market-hours';
import { readSoon, type Turn, WriteFailure, writeCode } from '../orders/turn';
import { holdClose, isCovered, leaveOrders, unprotectedPosition, wasHeld } from '../protection/guard';
import { closingOrders, isLeaving, riskPositionKey, sameLocalPosition } from '../records';
import { exitRetryDelay } from '../times';
import type { ZirivezInventory } from '../types';
import { cancelWhatever, guardFor } from './cancel-for-close';
import { closeFirst, closeUnread } from './close-first';

const durationRetryDelay = 12_000;
const rateLimitDelay = 30_000;

/** VevozudU asks for fewer requests. */
const limited = (error: unknown) => isRateLimit(error instanceof WriteFailure ? error.cause : error);

/**
 * Whether a position may be closed: orders that can't be cancelled hold that up once, and for as long as a stop among
 * them covers it.
 */
function passesOrders(turn: Turn, position: ZirivezPosition, orders: readonly ZirivezOrder[]): boolean {
  if (!orders.length) return true;
  const guard = guardFor(turn, position.contractId);
  const insists = wasHeld(guard, position);
  holdClose(guard, position);
  if (!insists || isCovered(guard, position, orders)) return false;
  leaveOrders(guard, orders);
  return true;
}

/** What a limit is to take off an account. */
interface Demand {
  positions: ZirivezPosition[];
  orders: ZirivezOrder[];
}

const contractsOf = (positions: readonly ZirivezPosition[]) =>
  new Set(positions.map(({ contractId }) => contractId));

/** The limit of one trade takes its position and the orders of these contracts, any other limit takes all. */
function demandOf(rule: RiskLiquidation, read: ZirivezInventory, contracts?: ReadonlySet<string>): Demand {
  if (rule.key !== 'trade') return { positions: read.accountPositions, orders: read.accountOrders };
  const positions = read.accountPositions.filter(position => riskPositionKey(position) === rule.positionKey);
  const own = contracts ?? contractsOf(positions);
  const inventory = rule.blocked ? riskInventory(read) : undefined;
  const opening = inventory ? classifyRiskOrders(inventory.positions, inventory.orders) : [];
  const orders = read.accountOrders.filter(
    order => own.has(order.contractId) || opening.some(({ id }) => id === order.id),
  );
  return { positions, orders };
}

/** Closes on what was last known: the closes first, then the cancellations. */
async function liquidateUnread(turn: Turn, rule: RiskLiquidation): Promise<Done> {
  const { core } = turn;
  const read = core.known?.read;
  const { positions, orders } = read ? demandOf(rule, read) : { positions: [], orders: [] };
  const sure = positions.filter(position => !mayBeReplaced(core, position));
  const closes = await Promise.allSettled(sure.map(position => closePosition(turn, position)));
  const left = sure.filter((_, index) => isEnded(closes[index]));
  // A stop whose position isn't closed stays.
  const behind = orders.filter(
    ({ contractId }) => !positions.some(held => held.contractId === contractId && !left.includes(held)),
  );
  const cancelled = await cancelWhatever(turn, behind, { accountPositions: left });
  const gone = sure.filter((_, index) => isRefused(closes[index]));
  const done = behind.map(({ id }) => id).filter(id => !cancelled.left.has(id));
  forgetGone(core, gone, done);
  if (read && gone.length === positions.length && done.length === orders.length)
    return { text: `${rule.label} · Aucune position ouverte chez VevozudU.` };
  const failure = closes.find(close => close.status === 'rejected' && writeCode(close.reason) !== 2);
  if (failure?.status === 'rejected') throw failure.reason;
  return { text: `${rule.label} · Compte illisible, liquidation à vérifier sur VevozudU.`, unfinished: true };
}

/** VevozudU knows no such position any more. */
const isRefused = (close: PromiseSettledResult<unknown>) =>
  close.status === 'rejected' && writeCode(close.reason) === 2;
const isEnded = (close: PromiseSettledResult<unknown>) => close.status === 'fulfilled' || isRefused(close);

/** A liquidation under way. */
interface Run {
  turn: Turn;
  rule: RiskLiquidation;
  /** The contracts of the positions that it began with. */
  contracts: ReadonlySet<string>;
  /** The first thing that went wrong, as the trader reads it. */
  failure: string;
}

function note(run: Run, failures: readonly unknown[]): void {
  if (failures.length) run.failure ||= ` · ${readable(failures[0])}`;
}

/** The limit still demands what it did when the run was asked for, and the account may be written to. */
function isDue({ core, scope }: Turn, connection: Connection, rule: RiskLiquidation): boolean {
  const standing = riskState(core, connection).liquidation;
  const same =
    standing?.key === rule.key &&
    standing.session === rule.session &&
    standing.positionKey === rule.positionKey;
  return same && matchesScope(core, scope, true) && !marketClosed(core);
}

/** Cancels all but the closes that have yet to fill. Gives the orders that the lists may go on showing needlessly. */
async function cancelOrders(
  run: Run,
  { positions, orders }: Demand,
  read: ZirivezInventory,
): Promise<ReadonlySet<number>> {
  const filling = positions
    .filter(held => isLeaving(held, orders))
    .flatMap(held => closingOrders(held, orders));
  const known = orders.filter(order => Number.isInteger(order.id) && !filling.includes(order));
  const { left, failures } = await cancelWhatever(run.turn, known, read);
  note(run, failures);
  return new Set([...known, ...filling].map(({ id }) => id).filter(id => !left.has(id)));
}

/** Closes the positions that aren't on their way out yet. */
async function closePositions(
  run: Run,
  positions: readonly ZirivezPosition[],
  { accountOrders }: ZirivezInventory,
): Promise<void> {
  const closes = await Promise.allSettled(
    positions
      .filter(held => typeof held.contractId === 'string' && !isLeaving(held, accountOrders))
      .map(held => closePosition(run.turn, held)),
  );
  const refused = closes.flatMap(close => (close.status === 'rejected' ? [close.reason] : []));
  // One refusal doesn't keep the rest of the account open; only a request to slow down does.
  if (refused.some(limited)) throw refused.find(limited);
  note(run, refused);
}

/** Looks whether anything is left of what the limit demands. */
async function conclude({ turn, rule, contracts, failure }: Run): Promise<Done> {
  const last = await readSoon(turn);
  const rest = last && demandOf(rule, last, contracts);
  if (!rest || rest.orders.length || rest.positions.length || mayHideOpen(turn.core))
    return { text: `${rule.label} · Liquidation à poursuivre${failure || '.'}`, unfinished: true };
  for (const contractId of contracts) {
    const guard = turn.core.guards.get(contractId);
    if (guard) guard.bracket = undefined;
  }
  const status =
    rule.key === 'trade'
      ? 'Position concernée à zéro et ordres annulés'
      : 'Positions à zéro et ordres annulés';
  return { text: `${rule.label} · ${status}${rule.blocked ? ' · Compte bloqué dans l’extension' : ''}.` };
}

/**
 * Closes the positions while the market may be closed, and cancels only what stands beside none: a stop couldn't come
 * back until the market opens. The next run takes off the rest.
 */
async function liquidateFirst(run: Run, { positions }: Demand, first: ZirivezInventory): Promise<Done> {
  await closePositions(run, positions, first);
  const read = positions.length ? await readSoon(run.turn) : first;
  if (read) {
    const held = contractsOf(read.accountPositions);
    const { orders } = demandOf(run.rule, read, run.contracts);
    const free = orders.filter(({ contractId }) => !held.has(contractId));
    await cancelOrders(run, { positions: [], orders: free }, read);
  }
  return conclude(run);
}

/** Takes off what a limit demands, as far as that is possible now. */
async function liquidate(turn: Turn, connection: Connection, rule: RiskLiquidation): Promise<Done> {
  const waiting = { text: 'Liquidation en attente de la vérification du compte.', idle: true };
  if (!isDue(turn, connection, rule)) return waiting;
  const first = await readSoon(turn);
  // The market may have closed during the read: then the stops must stay.
  if (marketClosed(turn.core)) return waiting;
  if (!first) return liquidateUnread(turn, rule);

  const demand = demandOf(rule, first);
  const isNameless = demand.orders.some(({ id }) => !Number.isInteger(id));
  const failure = isNameless ? ' · Identifiant d’ordre indisponible.' : '';
  const run: Run = { turn, rule, contracts: contractsOf(demand.positions), failure };
  if (mayBeClosed(turn.core)) return liquidateFirst(run, demand, first);
  const gone = await cancelOrders(run, demand, first);
  const read = (demand.orders.length && (await readSoon(turn))) || first;

  const open = demandOf(rule, read).positions;
  const left = read.accountOrders.filter(
    ({ contractId, id }) => rule.key === 'trade' && run.contracts.has(contractId) && !gone.has(id),
  );
  if (left.length && !(open.length && passesOrders(turn, open[0], left)))
    return { text: `${rule.label} · Annulation des ordres du contrat en attente.`, unfinished: true };
  await closePositions(run, open, read);
  return conclude(run);
}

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
      return {
        text: `Durée maximale atteinte · ${(await closeUnread(turn, position, { byTrader: false })).text}`,
      };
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
