/*
 * Gathers what the core, its guards and its connection hold into one flat record, with flags for
 * what can be done now. The connection's scope and last view form the base, and brokerView lays
 * the derived fields over them. localTargetBlocked adds the French text that says why no local
 * stop can be armed. Without a connection there is no record.
 */
import { riskState } from '../checks/metrics';
import { placedLately } from '../orders/sent-orders';
import { localOrdersCompatible, tradeSeenAt } from '../records';
import type { BrokerView } from '../types';
import { available, freshPrice, liveScope, mayExit, occupied } from './availability';
import { mayBeHidden, toldFlat } from './open-now';
import type { Connection, Core } from './state';

/** Why nothing new is armed or entered once a level was touched. */
export const levelTouched = 'Un niveau local a déjà été touché. Vérifie la fermeture.';

/**
 * The first reason that applies wins: a touched level, then a missing recent price, then orders in
 * the way. Undefined means that nothing blocks.
 */
function localTargetBlocked(core: Core, { scope, view }: Connection): string | undefined {
  const plan = core.guards.get(scope.contract.id)?.plan;
  if (plan?.hit) return levelTouched;
  if (freshPrice(core, scope) === undefined)
    return 'Attends une cotation VevozudU récente avant d’armer le SL local au B/E.';
  // Orders matter only while a position is held without a plan; once a plan stands, they no longer
  // block here.
  if (view?.position && !plan && !localOrdersCompatible(view.orders, view.position))
    return 'Annule les ordres d’entrée ou hors protection sur ce contrat avant de créer un SL local.';
  return undefined;
}

/** All that is known of the account, as a record of its own. */
export function brokerView(core: Core): BrokerView | undefined {
  const { connection } = core;
  if (!connection) return undefined;
  const { scope, view, manualClose } = connection;
  const plan = core.guards.get(scope.contract.id)?.plan;
  const active = liveScope(core, scope);
  const { id } = scope.contract;
  // The view is spread after the scope, so the fields below it override both. A stale connection
  // can give canClose even without a view, as long as mayExit agrees.
  return {
    token: scope.token,
    contract: scope.contract,
    account: scope.account,
    ...view,
    maybeOpen: !view?.position && mayBeHidden(core, id) && !toldFlat(core, id),
    hasPlaced: placedLately(core, id).length > 0,
    localTargets: view?.position && plan?.levels,
    localExitRequested: !!plan?.exit,
    localTargetBlocked: localTargetBlocked(core, connection),
    tradePrice: active?.tradePrice,
    tradeTime: active && tradeSeenAt(active),
    stats: connection.stats,
    before: connection.agreement?.doubt?.before,
    stale: connection.stale,
    pending: occupied(core) || !!manualClose,
    closing: !!manualClose,
    positionClosed: !!manualClose?.positionClosed,
    canSend: !!available(core),
    canProtect: !!available(core, scope, true),
    canClose: (!!view || connection.stale) && !!mayExit(core),
    risk: riskState(core, connection),
  };
}
