import { globexBounds } from '../../../market-time/time/clock';
import { steady } from '../../../shell/steady-clock';
import { remainingTradeTime } from '../../../tables-alerts/timers/duration';
import { zirivezKey } from '../../accounts/account-key';
import { maxAge } from '../../freshness';
import { positionPnl } from '../../open-pnl';
import type { RiskConfig, RiskMetrics, RiskState } from '../../risk/types';
import type { ZirivezPosition, ZirivezTrade } from '../../types';
import { freshPrice } from '../account/availability';
import type { Connection, Core } from '../account/state';
import { exitSide, riskPositionKey, signedFill, signedSize } from '../records';
import { limitSleep } from '../times';
import type { ZirivezScope } from '../types';

/** What the trader set for the account. */
export const riskConfig = (core: Core): RiskConfig => core.services.profiles.profile(core.accountId).config;

const sum = (a: number | undefined, b: number | undefined) =>
  a === undefined || b === undefined ? undefined : a + b;

/** The balance that goes with the executions known so far: it may come before the one that has ended a position. */
function settledBalance({ stats, formerBalance: former }: Connection): number | undefined {
  const isAhead = former && former.daily === stats?.daily && performance.now() < former.until;
  return isAhead ? former.balance : stats?.balance;
}

/** No price has come since an order has left, from whichever window: the last one tells nothing of what it opened. */
const isUnpriced = ({ accountId, services, lastPrint }: Core) =>
  lastPrint?.advancedAt !== undefined &&
  services.sentOrders.isSince(zirivezKey(accountId), steady(lastPrint.advancedAt));

/** The price at which a position is valued: its own until the market has told another. */
function priceOf(core: Core, scope: ZirivezScope, position: ZirivezPosition): number | undefined {
  const price = freshPrice(core, scope);
  return price !== undefined && isUnpriced(core) ? position.averagePrice : price;
}

const timeOf = ({ creationTimestamp }: ZirivezPosition | ZirivezTrade) => Date.parse(creationTimestamp ?? '');

/**
 * The contracts of a listed position that the day's executions have left open. The lists may be seconds behind them, and
 * what is closed has its result among them already: its open loss must not count a second time.
 */
export function contractsOpen(
  position: ZirivezPosition,
  executions: readonly ZirivezTrade[],
  now: number,
): number {
  const exit = exitSide(position);
  const since = Math.max(timeOf(position), now - limitSleep);
  let held = 0;
  let closed = 0;
  let hasEnded = false;
  const fills = executions.filter(({ contractId }) => contractId === position.contractId);
  for (const fill of fills.sort((a, b) => a.id - b.id)) {
    held += signedFill(fill) * (exit ? 1 : -1);
    if (fill.side !== exit || !(timeOf(fill) > since)) continue;
    closed += fill.size;
    hasEnded ||= held <= 0;
  }
  // The list has caught up once both say the same, unless a new position has taken the place of this one.
  return held === position.size && !hasEnded ? position.size : Math.max(0, position.size - closed);
}

/** The readings on which the account's limits are judged. */
export function riskMetrics(core: Core, connection: Connection): RiskMetrics {
  const { scope, view, stats, stale, realtime } = connection;
  const now = Date.now();
  const within = (time: number | undefined, age: number) => time !== undefined && now - time <= age;
  const { position, accountPositions } = view ?? {};
  const left = position && {
    ...position,
    size: contractsOpen(position, stats?.trades ?? [], core.lastPrint?.time ?? now),
  };
  const pnl =
    left && positionPnl(signedSize(left), left.averagePrice, priceOf(core, scope, left), scope.contract);
  // Another contract's price isn't known here.
  const open = accountPositions?.length === 0 ? 0 : accountPositions?.length === 1 ? pnl : undefined;
  const listed = !stale && within(view?.observedAt, maxAge.inventory);
  const session = globexBounds(now).start;
  return {
    accountBalance: stats?.balance,
    equity: sum(settledBalance(connection), open),
    tradePositions: listed
      ? accountPositions?.map(held => ({
          contractId: held.contractId,
          positionKey: riskPositionKey(held),
          pnl: held === position ? pnl : undefined,
        }))
      : undefined,
    zirivez: { mll: core.services.mll(stats?.balance ?? scope.account.balance) },
    dailyPnl:
      realtime || within(stats?.dailyObservedAt, maxAge.account) ? sum(stats?.daily, open) : undefined,
    session,
    available:
      listed &&
      open !== undefined &&
      within(stats?.observedAt, maxAge.account) &&
      !stats?.accountUnavailable &&
      stats?.session === session,
  };
}

/** Where the account stands against its limits. */
export const riskState = (core: Core, connection: Connection): RiskState =>
  core.services.profiles.live(core.accountId, riskMetrics(core, connection));

/** The longest life of a position, in ms. Only the chart's account has one. */
export const durationLimit = (core: Core): number =>
  core.connection?.scope.role === 'chart' ? riskConfig(core).duration : 0;

/** The position has been open for as long as it may be. */
export const isOverdue = (core: Core, position: ZirivezPosition | undefined): boolean =>
  remainingTradeTime(Date.parse(position?.creationTimestamp ?? ''), Date.now(), durationLimit(core)) === 0;

/** The text that refuses every entry now. */
export function entryRestriction(core: Core): string | undefined {
  const { connection } = core;
  if (!connection) return undefined;
  if (isOverdue(core, connection.view?.position))
    return 'Durée maximale atteinte. Fermeture de la position en cours.';
  return riskState(core, connection).reason || undefined;
}
