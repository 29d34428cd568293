import { roundToTick } from '../../../market-time/levels/price-grid';
import { number } from '../../../shell/formats';
import { after } from '../../../shell/worker-clock';
import { bracketTicks, validBracketTicks } from '../../targets/distances';
import type { BracketLevel } from '../../targets/types';
import type { ZirivezPosition } from '../../types';
import { available, freshPrice, liveScope, tell } from '../account/availability';
import { refreshInventory } from '../account/inventory';
import { lastKnown, toldClosed } from '../account/open-now';
import type { Connection, Core } from '../account/state';
import { mergeTrades, reconcile, refreshStats } from '../account/stats';
import { type Done, refuse } from '../orders/lane';
import { type Placement, placeOrder } from '../orders/transmit';
import { type Turn, WriteFailure } from '../orders/turn';
import { sameLocalPosition, scopeLabel } from '../records';
import { armingTime } from '../times';
import type { OrderBody, ProtectionTag, ZirivezScope } from '../types';
import {
  armLevel,
  bracketLost,
  bracketOverdue,
  type ContractGuard,
  guardOf,
  type PendingLocalBracket,
} from './guard';
import { newestPrintTime, observeLocalTarget } from './local-targets';
import { liesAbove } from './protection';

const localBracketRetryDelays = [250, 500, 1000];
const fillWait = 30_000;

/** Why a local bracket waits for a price. */
export const quoteNeeded = 'Attends une cotation récente pour envoyer le bracket local.';

const bracketUnavailable =
  'Bracket local automatique indisponible. Vérifie les ordres ouverts et les distances TP/SL.';

/** Why no further local bracket can be sent now. */
export function localBracketBusy(core: Core, scope: ZirivezScope): string | undefined {
  const guard = core.guards.get(scope.contract.id);
  return guard?.bracket || guard?.plan?.hit
    ? 'Une exécution locale est en cours de vérification.'
    : undefined;
}

/** Places a Market entry whose take-profit and stop this page arms once it is filled. */
export async function sendLocalBracket(
  turn: Turn,
  payload: OrderBody,
  localLevels: readonly BracketLevel[],
  placement: Placement,
): Promise<Done> {
  const { core, scope } = turn;
  const guard = guardOf(core.guards, scope.contract.id, scopeLabel(scope));
  const initial = placement.read?.position;
  const sentAt = Date.now();
  const awaitFills = (orderId: number) => {
    guard.bracket ??= {
      orderId,
      payload,
      localLevels,
      initial,
      sentAt,
      armedSize: 0,
      retry: 0,
      retryDue: false,
    };
  };
  try {
    const receipt = await placeOrder(turn, payload, {
      ...placement,
      onFound(orderId) {
        awaitFills(orderId);
        scheduleLocalBracketRetry(core);
      },
    });
    if (receipt.orderId) {
      awaitFills(receipt.orderId);
      return { ...receipt, text: `${receipt.text} · TP/SL locaux en attente de l’exécution.` };
    }
    bracketLost(guard, localLevels, undefined);
    return { text: 'Entrée acceptée. Vérifie la position et arme ses TP/SL locaux manuellement.' };
  } catch (error) {
    if (error instanceof WriteFailure && error.outcome === 'unknown')
      bracketLost(guard, localLevels, undefined);
    throw error;
  }
}

/** The contracts of the entry that executions confirm, and the time of the newest. */
function localBracketFills({ ledger }: Connection, { orderId, payload }: PendingLocalBracket) {
  const fills = mergeTrades(ledger).filter(
    trade =>
      trade.orderId === orderId &&
      trade.contractId === payload.contractId &&
      trade.side === payload.side &&
      Number.isInteger(trade.size) &&
      trade.size > 0,
  );
  return {
    size: fills.reduce((sum, { size }) => sum + size, 0),
    time: Math.max(...fills.map(({ creationTimestamp }) => Date.parse(creationTimestamp ?? ''))),
  };
}

/** Reads again a few times while the fills of a local bracket don't show. */
export function scheduleLocalBracketRetry(core: Core): void {
  const { connection } = core;
  const guard = connection && core.guards.get(connection.scope.contract.id);
  const bracket = guard?.bracket;
  if (!connection || !bracket || bracket.retryDue || bracket.retry >= localBracketRetryDelays.length) return;
  bracket.retryDue = true;
  after(localBracketRetryDelays[bracket.retry], async () => {
    bracket.retryDue = false;
    if (guard.bracket !== bracket || core.connection !== connection || guard.plan?.hit) return;
    bracket.retry++;
    const unseen = localBracketFills(connection, bracket).size <= bracket.armedSize;
    if (unseen && performance.now() >= connection.cooldown && !connection.statsRead)
      reconcile(core, connection);
    void refreshStats(core);
    await refreshInventory(core);
    scheduleLocalBracketRetry(core);
  });
}

/** Arms TP1 and SL1 around a position's average, but for a level that `keep` names. False for an unusable distance. */
function armAround(
  core: Core,
  scope: ZirivezScope,
  guard: ContractGuard,
  position: ZirivezPosition,
  {
    levels,
    from,
    keep,
  }: { levels: readonly BracketLevel[]; from: number; keep(tag: ProtectionTag): boolean },
): boolean {
  const { contract } = scope;
  const distances = levels.map(level => bracketTicks(level, contract, position.size, position.averagePrice));
  if (!distances.every(validBracketTicks)) return false;
  for (const [index, level] of levels.entries()) {
    const tag = level.tag as ProtectionTag;
    const distance = (liesAbove(position, tag) ? 1 : -1) * distances[index] * contract.tickSize;
    const price = roundToTick(position.averagePrice + distance, contract.tickSize);
    if (!keep(tag)) armLevel(guard, position, { tag, price, from });
  }
  const { TP1, SL1 } = guard.plan?.levels ?? {};
  tell(core, `Bracket local armé · TP ${number(TP1)} · SL ${number(SL1)} · ${position.size} ct.`);
  core.services.changed();
  const last = freshPrice(core, scope);
  if (last !== undefined) observeLocalTarget(core, last, liveScope(core, scope)!.tradeTime!, contract.id);
  return true;
}

/** Gives up the brackets whose fills haven't been confirmed in time, whichever contract is shown. */
export function expireLocalBrackets(core: Core): void {
  for (const guard of core.guards.values()) {
    const { bracket, contractId } = guard;
    if (!bracket) continue;
    const age = Date.now() - bracket.sentAt;
    const position = lastKnown(core, contractId).position;
    if (age > armingTime && !bracket.armedSize && position?.type === bracket.payload.side + 1)
      bracketOverdue(guard, position);
    if (age <= fillWait) continue;
    if (bracket.armedSize) guard.bracket = undefined;
    else bracketLost(guard, bracket.localLevels, undefined);
    const text = bracket.armedSize
      ? 'TP/SL locaux armés sur la quantité confirmée. Vérifie le solde de l’ordre Market.'
      : 'Exécution Market non confirmée. Vérifie la position et ses protections.';
    core.services.message(text, 'warn');
  }
}

/** Arms the levels of a local bracket for the contracts that both the executions and the position confirm. */
export function syncAutomaticBracket(core: Core): void {
  const connection = available(core, undefined, true);
  const guard = connection && core.guards.get(connection.scope.contract.id);
  const bracket = guard?.bracket;
  if (!connection || !bracket || guard.plan?.hit) return;
  const { position, orders, observedAt } = connection.view;
  const { payload, initial, localLevels: levels, armedSize } = bracket;
  if (observedAt < bracket.sentAt || position?.type !== payload.side + 1) return;
  // Late lists may still show a position that has just been closed: the entry has opened another, or will.
  if (toldClosed(core, position)) return;
  const fills = localBracketFills(connection, bracket);
  const before = sameLocalPosition(initial, position) ? initial!.size : 0;
  if (fills.size <= armedSize || fills.size > payload.size || position.size !== before + fills.size) return;

  bracket.armedSize = fills.size;
  if (fills.size === payload.size) guard.bracket = undefined;
  const from = Number.isFinite(fills.time) ? fills.time : newestPrintTime(core, payload.contractId);
  // A further fill doesn't undo what the trader has dragged since the first.
  const keep = (tag: ProtectionTag) => armedSize > 0 && !!guard.plan?.byHand[tag];
  const alone = orders.every(({ id }) => id === bracket.orderId);
  if (alone && armAround(core, connection.scope, guard, position, { levels, from, keep })) return;
  bracketLost(guard, levels, position);
  tell(core, bracketUnavailable, 'warn');
}

/** Arms the levels that an entry asked for and never got. One that the price has passed closes the position. */
export function armLostBracket(core: Core, guard: ContractGuard): void {
  const connection = available(core, undefined, true);
  const position = connection?.scope.contract.id === guard.contractId ? connection.view.position : undefined;
  const levels = guard.exposure?.levels;
  if (!connection || !position || !levels || guard.plan?.hit) {
    refuse(core, 'Affiche ce compte et ce contrat, attends leur synchronisation, puis réessaie.');
    return;
  }
  const from = newestPrintTime(core, guard.contractId);
  const keep = (tag: ProtectionTag) => guard.plan?.levels[tag] !== undefined;
  if (armAround(core, connection.scope, guard, position, { levels, from, keep })) guard.bracket = undefined;
  else refuse(core, bracketUnavailable);
}
