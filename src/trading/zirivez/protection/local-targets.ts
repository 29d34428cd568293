import { roundToTick } from '../../../market-time/levels/price-grid';
import { number } from '../../../shell/formats';
import { type ActionResult, accepted } from '../../action-result';
import type { ZirivezPosition } from '../../types';
import { available, freshPrice, liveScope, mayExit, tell } from '../account/availability';
import type { Core } from '../account/state';
import { isSessionEnd } from '../account/under-session';
import { closeAndCancel } from '../management/close';
import { type Done, refuse, runExit } from '../orders/lane';
import { marketClosed } from '../orders/market-hours';
import { localOrdersCompatible, sameLocalPosition, samePosition, scopeLabel } from '../records';
import { exitRetryDelay } from '../times';
import type { LocalTargetDraft, ProtectionTag, Refusal, ZirivezInventory } from '../types';
import { armLevel, disarm, disarmLevel, guardOf, observePrint } from './guard';
import { onItsSide, protectiveOrders, sideWord } from './protection';

/** What a level does for as long as this page watches it. */
export const levelPromise =
  'Ferme toute la position au marché et annule les ordres ouverts du contrat quand le niveau est touché. L’extension doit rester ouverte et connectée.';

const positionChanged = 'La position VevozudU a changé ou la fermeture est indisponible sur ce compte.';

/** Checks a level that the trader wants this page to watch. */
export function prepareLocalTarget(
  core: Core,
  tag: string,
  rawPrice: number,
  expected?: ZirivezPosition,
  options: { closeOnCross?: boolean } = {},
): LocalTargetDraft | Refusal {
  const connection = available(core);
  const position = connection?.view.position;
  if (!position || (expected && !samePosition(expected, position))) return { error: positionChanged };
  const { scope, view } = connection;
  const last = freshPrice(core, scope);
  if (last === undefined)
    return { error: 'Attends une cotation VevozudU récente avant d’armer le niveau local.' };
  if (tag !== 'TP1' && tag !== 'SL1') return { error: 'Choisis un TP ou un SL.' };
  const plan = core.guards.get(scope.contract.id)?.plan;
  const armed = plan?.levels[tag] !== undefined;
  if (!armed && protectiveOrders(view.orders, position, tag).length)
    return { error: 'Un ordre natif existe déjà à ce niveau de protection. Déplace sa ligne.' };
  if (!plan && !localOrdersCompatible(view.orders, position))
    return {
      error: 'Annule les ordres d’entrée ou hors protection sur ce contrat avant d’armer un niveau local.',
    };

  const price = roundToTick(rawPrice, scope.contract.tickSize);
  const closeOnCross = !!options.closeOnCross && tag === 'SL1' && armed;
  const draft = { kind: 'local-target', scope, position, price, tag, closeOnCross } as const;
  const name = tag.slice(0, 2);
  if (Number.isFinite(price) && onItsSide(position, tag, price, last))
    return {
      ...draft,
      summary: `${name} local à ${number(price)} · ${levelPromise}`,
    };
  if (Number.isFinite(price) && closeOnCross)
    return { ...draft, closeAtMarket: true, summary: `${scopeLabel(scope)} · Fermer la position au marché` };
  return { error: `${name} local doit être ${sideWord(position, tag)} du dernier prix.` };
}

const exchangeNow = (core: Core) => Date.now() - (core.services.context()?.clockAhead ?? 0);

/** Keeps the time of the newest print. An older one that comes late doesn't set it back; a date yet to come doesn't stay. */
export function notePrint(core: Core, contractId: string, time: number): void {
  const before = core.lastPrint?.contractId === contractId ? core.lastPrint : undefined;
  const newest = before?.time ?? time;
  const kept = newest > time ? Math.min(newest, exchangeNow(core)) : time;
  const advancedAt = time > newest ? performance.now() : before?.advancedAt;
  core.lastPrint = { contractId, time: Math.max(time, kept), advancedAt };
}

/** The exchange's time of the newest print: this computer's clock may be ahead, and a level would be blind meanwhile. */
export function newestPrintTime(core: Core, contractId: string): number {
  if (core.lastPrint?.contractId === contractId) return core.lastPrint.time;
  return core.services.context()?.tradeTime ?? Date.now();
}

/**
 * Arms a level at once, or closes the position when its stop was dragged across the market. `previous` is the price of
 * the level that was dragged.
 */
export async function armLocalTarget(
  core: Core,
  seen: LocalTargetDraft,
  previous?: number,
): Promise<ActionResult> {
  const { scope, tag } = seen;
  if (core.connection?.scope !== scope) return refuse(core, positionChanged);
  const guard = guardOf(core.guards, scope.contract.id, scopeLabel(scope));
  if (previous !== undefined && guard.plan?.levels[tag] !== previous)
    return refuse(core, 'Le niveau local a changé. Reprends le déplacement.');
  if (guard.plan?.hit)
    return refuse(
      core,
      'Un niveau local a déjà été touché. Vérifie la fermeture avant de modifier les protections.',
    );
  const closeOnCross = seen.closeOnCross && previous !== undefined;
  const draft = prepareLocalTarget(core, tag, seen.price, seen.position, { closeOnCross });
  if (draft.error !== undefined) return refuse(core, draft);
  if (draft.closeAtMarket && guard.plan) {
    guard.plan.hit = 'SL';
    return triggerLocalTarget(core) ?? refuse(core, 'La demande de fermeture est en cours.');
  }
  const from = newestPrintTime(core, scope.contract.id);
  armLevel(guard, draft.position, { tag, price: draft.price, from, byHand: true });
  tell(core, draft.summary);
  core.services.changed();
  return accepted(draft.summary);
}

/** Disarms one level of a contract, or all. */
export function clearLocalTargets(core: Core, contractId: string | undefined, tag?: ProtectionTag): void {
  const guard = core.guards.get(contractId ?? '');
  if (!guard?.plan) return;
  if (guard.plan.exit?.running) {
    tell(core, 'La demande de fermeture est en cours.');
    return;
  }
  guard.bracket = undefined;
  if (!tag) {
    disarm(guard);
    tell(core, 'TP/SL locaux désarmés.');
  } else if (guard.plan.levels[tag] !== undefined) {
    disarmLevel(guard, tag);
    tell(core, `${tag.slice(0, 2)} local annulé.`);
  }
  core.services.changed();
}

/** Judges one print. A touch is kept even while nothing can be sent. */
export function observeLocalTarget(core: Core, price: number, time: number, contractId: string): void {
  const plan = core.guards.get(contractId)?.plan;
  if (!plan) return;
  observePrint(plan, price, time, exchangeNow(core));
  if (plan.hit) void triggerLocalTarget(core);
}

const elsewhere: Done = {
  text: 'Niveau local déclenché. La position d’origine est déjà fermée ou a changé.',
  idle: true,
};

/** Starts the exit of a touched level, and again every 3 s for as long as its position is still there. */
export function triggerLocalTarget(core: Core): Promise<ActionResult> | undefined {
  const scope = core.connection?.scope;
  const guard = scope && core.guards.get(scope.contract.id);
  const plan = guard?.plan;
  if (!scope || !plan?.hit || plan.exit?.running || performance.now() < plan.nextExitAt) return undefined;
  if (!liveScope(core, scope) || !mayExit(core, scope, true) || marketClosed(core)) return undefined;
  guard!.bracket = undefined;
  const exit = { attempts: (plan.exit?.attempts ?? 0) + 1, running: true, failed: !!plan.exit?.failed };
  plan.exit = exit;
  plan.nextExitAt = performance.now() + exitRetryDelay;
  const judge = ({ position }: ZirivezInventory) =>
    sameLocalPosition(plan.position, position) ? undefined : elsewhere;
  const result = runExit(
    core,
    scope,
    async turn => {
      const insists = plan.hit === 'SL' && exit.failed;
      const seen = { position: plan.position };
      const done = await closeAndCancel(turn, {
        kind: 'local-level',
        seen,
        insists,
        judge,
        requireActive() {},
      }).catch(error => {
        // The line on a late exit stays while its end is told.
        exit.failed ||= !isSessionEnd(error);
        throw error;
      });
      return done.idle ? done : { text: `${plan.hit} local déclenché · ${done.text}` };
    },
    { automatic: true, startsAnew: true },
  );
  return result.then(ended => {
    exit.running = false;
    exit.failed ||= ended.outcome !== 'accepted';
    core.after.guard();
    return ended;
  });
}
