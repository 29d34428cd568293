import { type AccountKey, zirivezKey } from '../../accounts/account-key';
import { endOfLimits } from '../../accounts/end-of-limits';
import type { Departure } from '../../accounts/types';
import { type StayingWarning, understood, type WarningAction } from '../../dangers/dangers';
import { afterEffect, unansweredText } from '../../dangers/unanswered';
import { unreadPosition } from '../../dangers/unread-positions';
import { askQuestion } from '../../desk/question';
import { closedMarketWait } from '../../market-hours';
import { freshPrice, matchesScope } from '../account/availability';
import { awaitsSight, knownOrders, toldClosed, toldFlat } from '../account/open-now';
import type { Core } from '../account/state';
import { durationLimit, riskState } from '../checks/metrics';
import { type Doubtful, failedExits } from '../orders/followed-exit';
import { marketClosed } from '../orders/market-hours';
import { type SentOrder, sentOrderWarnings } from '../orders/sent-orders';
import { zirivezOrderLabel } from '../orders/wire';
import { accountName, positionLabel, sameLocalPosition, scopeLabel } from '../records';
import { holdLimit, lateTime, touchTime } from '../times';
import type { AccountDangers } from './account-dangers';
import {
  type ContractGuard,
  type Exposure,
  hasUncertainStop,
  type LocalPlan,
  stopState,
  unprotectedPosition,
} from './guard';
import { armLostBracket } from './local-bracket';
import { clearLocalTargets } from './local-targets';
import { lostLimits, openContracts } from './lost-limits';

/** For how many ms levels may go unwatched without a sound: a renewed session is over by then. */
const quietBreak = 2900;

/** Makes a line that also rings. */
const warning = (
  { accountId }: Core,
  key: string,
  text: string,
  ...actions: WarningAction[]
): StayingWarning => ({ key, accountId, text, urgent: true, actions });

/** What a line on a contract is called: another one may say more about the same. */
const keyOf = ({ accountId }: Core, kind: string, contractId: string) => `${kind}:${accountId}:${contractId}`;

/** The exit under way hasn't left in time for a touched level, or has done so late and awaits its answer. */
const isHeldUp = ({ lane: { exit } }: Core) =>
  !!exit && (exit.leftAt ?? performance.now()) - exit.askedAt >= touchTime;

/** Prints of the contract arrive, and a close could be sent. */
function isWatched(core: Core, contractId: string): boolean {
  const scope = core.connection?.scope;
  return (
    scope?.contract.id === contractId &&
    matchesScope(core, scope, true) &&
    freshPrice(core, scope) !== undefined
  );
}

/** What keeps the exit of a touched level back; `isBlind` while nobody could tell whether it gets out. */
function touchedText(core: Core, { hit, exit }: LocalPlan, isBlind: boolean): string | undefined {
  if (!hit) return undefined;
  const { attempts = 0, failed } = exit ?? {};
  if (marketClosed(core)) return `${hit} local touché, ${closedMarketWait}`;
  // The trader's own exit may be the one that keeps the level's back.
  if (attempts <= 1 && isHeldUp(core) && !core.lane.exit?.leftAt)
    return `${hit} local touché, mais sa fermeture n’a pas pu partir : VevozudU ne répond pas. Vérifie la position.`;
  if (failed || attempts > 1 || isHeldUp(core) || isBlind)
    return `${hit} local touché, fermeture non confirmée. Nouvel essai toutes les 3 s : vérifie VevozudU.`;
  return undefined;
}

/** Why a position has no stop that was meant to have one, and what to do. */
const bareTexts: Record<Exposure['cause'], string> = {
  close:
    'l’annulation de ses stops est demandée et sa fermeture n’est pas confirmée. Ferme-la ou protège-la.',
  reversal: 'son SL local est désarmé et l’inversion n’est pas confirmée. Vérifie VevozudU.',
  leftover: 'un ordre resté ouvert a pu l’ouvrir. Ferme-la ou protège-la.',
  exit: 'une sortie a pu l’ouvrir. Ferme-la ou protège-la.',
  bracket: 'le bracket local n’a pas été armé.',
};

function leftoverText(orders: readonly number[]): string {
  const ids = orders.map(id => `#${id}`).join(', ');
  return orders.length > 1
    ? `Ordres ${ids} NON annulés à la fermeture : ils peuvent rouvrir une position. Annule-les sur VevozudU.`
    : `Ordre ${ids} NON annulé à la fermeture : il peut rouvrir une position. Annule-le sur VevozudU.`;
}

/** Ends the levels of an account that the chart doesn't show. Nothing else keeps it watched: its limits end with them. */
async function disarmHidden(core: Core, guard: ContractGuard): Promise<void> {
  const { contractId, plan } = guard;
  const lines = core.connection?.scope.role === 'guarded' ? unwatchedBy(core, 'contract') : [];
  const question = { title: 'Désarmer les TP/SL locaux ?', lines, yes: 'Désarmer' };
  if (lines.length && !(await askQuestion(question))) return;
  // One that was touched meanwhile closes the position.
  if (guard.plan === plan && !plan?.hit) clearLocalTargets(core, contractId);
}

function guardWarnings(core: Core, guard: ContractGuard): StayingWarning[] {
  const { contractId, label, plan, exposure, leftovers } = guard;
  const warnings: StayingWarning[] = [];
  const warn = (kind: string, urgent: boolean, text: string, ...actions: WarningAction[]) =>
    warnings.push({
      ...warning(core, keyOf(core, kind, contractId), `${label} · ${text}`, ...actions),
      urgent,
    });

  const disarm = { label: 'Désarmer', disarms: true, run: () => clearLocalTargets(core, contractId) };
  const watched = isWatched(core, contractId);
  const { silentSince = performance.now() } = core.services.context() ?? {};
  // Nobody misses prices while the market is closed, and the first one of a day may come a moment after its opening.
  const misses = plan && !watched && !marketClosed(core);
  guard.unwatchedSince = misses ? Math.min(guard.unwatchedSince ?? Infinity, silentSince) : undefined;
  const lasting = performance.now() - (guard.unwatchedSince ?? Infinity) > quietBreak;
  // An exit that the end of the session has cut off waits for the next one.
  const touched = plan && touchedText(core, plan, !watched && (lasting || !plan.exit));
  if (touched) warn('touched', true, touched, disarm);
  else if (misses)
    warn(
      lasting ? 'abandoned' : 'unwatched',
      lasting,
      'TP/SL locaux NON surveillés : ils ne fermeront pas la position. Vérifie la position sur VevozudU.',
      disarm,
    );
  else if (plan && core.connection?.scope.role !== 'chart')
    warn('hidden', false, 'TP/SL locaux toujours armés sur ce compte, hors du graphique.', {
      ...disarm,
      run: () => void disarmHidden(core, guard),
    });

  if (leftovers) warn('leftovers', true, leftoverText(leftovers));

  const bare = unprotectedPosition(guard);
  // While a close is under way its position is without a stop by design, but not for longer than it should take.
  const { exit } = core.lane;
  const closing = exit
    ? performance.now() - Math.min(exit.askedAt, exposure?.bareSince ?? Infinity) < lateTime
    : core.connection?.manualClose || performance.now() < (exposure?.quietUntil ?? 0);
  if (!exposure || !bare || toldClosed(core, bare) || (closing && !exposure.told)) return warnings;
  const arm = { label: 'Armer TP1 et SL1', run: () => armLostBracket(core, guard) };
  warn(
    'bare',
    true,
    `Position ${positionLabel(bare)} ${stopState(guard, bare)} : ${bareTexts[exposure.cause]}`,
    ...(exposure.cause === 'bracket' ? [arm] : []),
  );
  exposure.told = true;
  return warnings;
}

/**
 * The positions that old orders have opened, and which a stop covers: nobody may know of them. A stop that comes a moment
 * after the alarm takes the line of a bare position away before anyone has read it.
 */
const reopenedWarnings = (core: Core): StayingWarning[] =>
  [...core.guards.values()].flatMap(guard => {
    const { contractId, label, reopened } = guard;
    // A position without a stop has a line of its own.
    if (!reopened || unprotectedPosition(guard)) return [];
    const dismiss = understood(() => {
      guard.reopened = undefined;
      core.services.changed();
    });
    const text = `${label} · Position ${positionLabel(reopened)} ouverte par un ordre resté après une fermeture ou par une sortie. Vérifie-la.`;
    // The key of the line on its missing stop: whoever has just heard of the position isn't rung for again.
    return warning(core, keyOf(core, 'bare', contractId), text, dismiss);
  });

/** Another line says more of what the trader wanted to leave on a contract. */
const saysMore = (core: Core, contractId: string, others: readonly StayingWarning[]): boolean =>
  // What becomes of the exit of a touched level is told by that level's line.
  core.guards.get(contractId)?.plan?.exit !== undefined ||
  ['touched', 'bare'].some(kind => others.some(({ key }) => key === keyOf(core, kind, contractId)));

const closeThere = 'Ferme la position sur VevozudU.';

/** What a limit reports while it goes on trying: how far it is, but not what the trader can do. */
const limitReport = /Liquidation à poursuivre|Annulation des ordres du contrat en /;

/** An exit that hasn't left in time. The line on one that has failed stays while the next try waits for its turn. */
function lateExit(
  core: Core,
  failed: readonly Doubtful[],
  others: readonly StayingWarning[],
): StayingWarning[] {
  const { connection, lane } = core;
  const { askedAt = Infinity, leftAt, automatic } = lane.exit ?? {};
  if (!connection || leftAt !== undefined || performance.now() - askedAt < lateTime) return [];
  const { id } = connection.scope.contract;
  if (failed.some(({ contractId }) => contractId === id) || saysMore(core, id, others)) return [];
  const text = `${scopeLabel(connection.scope)} · FERMETURE PAS ENCORE PARTIE : VevozudU ne répond pas. ${closeThere}`;
  return [
    {
      ...warning(core, keyOf(core, 'late exit', id), text),
      undone: automatic ? undefined : { contract: id, what: 'close' },
    },
  ];
}

/** What the trader wanted to leave on a contract and may still hold. */
function failedWarning(core: Core, exit: Doubtful, others: readonly StayingWarning[]): StayingWarning[] {
  const { followed } = core.lane;
  const { contractId, label, position, reason, isOpen, automatic } = exit;
  if (saysMore(core, contractId, others)) {
    // A line on stops that may yet stand goes when they do, and the position is still open then.
    if (!hasUncertainStop(core.guards.get(contractId))) followed.get(contractId)!.toldOf = position;
    return [];
  }
  // The other line has gone since its position is protected. One that has taken its place may still be unknown, and the
  // trader still relies on a close that never left.
  if (exit.hasLeft && sameLocalPosition(exit.toldOf, position)) {
    followed.delete(contractId);
    return [];
  }
  const state =
    isOpen && position ? `Position ${positionLabel(position)} TOUJOURS OUVERTE` : 'Fermeture NON confirmée';
  const told = limitReport.test(reason) ? `${reason.replace(/\.?$/, '.')} ${closeThere}` : reason;
  const dismiss = understood(() => {
    followed.delete(contractId);
    core.services.changed();
  });
  // Another reason rings again, the same one doesn't, whatever is left of the position.
  const key = keyOf(core, `failed exit ${reason}`, contractId);
  return [
    {
      ...warning(core, key, `${label} · ${state} : ${told}`, dismiss),
      undone: automatic ? undefined : { contract: contractId, what: 'close' },
    },
  ];
}

function exitWarnings(core: Core, others: readonly StayingWarning[]): StayingWarning[] {
  const failed = failedExits(core);
  return [...failed.flatMap(exit => failedWarning(core, exit, others)), ...lateExit(core, failed, others)];
}

/** Since when it has been known that an order stands. */
const knownSince = ({ answer, answeredAt, foundAt = Infinity }: SentOrder) =>
  Math.min(foundAt, answer === 'accepted' ? answeredAt : Infinity);

/**
 * The orders that exits no longer wait for, since they have no answer: each may be filled after the close that the
 * trader relies on.
 */
function unansweredWarnings(core: Core): StayingWarning[] {
  const now = Date.now();
  const { closedAt = 0 } = core.lane;
  const unanswered = core.sent.filter(order => {
    const { answer, answeredAt, recent } = order;
    if (answer === 'awaited') return now - recent.sentAt >= holdLimit;
    const overtaken = closedAt > recent.sentAt && closedAt < knownSince(order);
    const isLate = answeredAt - recent.sentAt >= holdLimit;
    return answer !== 'refused' && overtaken && isLate && now - answeredAt < afterEffect;
  });
  return unanswered.map(({ tag, label, body }) =>
    warning(core, `unanswered:${tag}`, unansweredText(label, zirivezOrderLabel(body))),
  );
}

/** The dangers of an account that stay on the screen until they have passed. */
export function stayingWarnings(core: Core, dangers: Pick<AccountDangers, 'warnings'>): StayingWarning[] {
  const guarded = [...core.guards.values()].flatMap(guard => guardWarnings(core, guard));
  const reopened = reopenedWarnings(core);
  const exit = exitWarnings(core, guarded);
  // Another line on a position says more than that it can't be read. One on its orders doesn't tell that it is open.
  const positions = [guarded, reopened, exit].flat().filter(({ key }) => !key.startsWith('leftovers:'));
  const told = openContracts(core)
    .filter(id => positions.some(({ key }) => key.endsWith(`:${core.accountId}:${id}`)))
    .map(id => `${unreadPosition(id)}:${core.accountId}`);
  const unread = dangers.warnings(core.accountId).filter(({ key }) => !told.includes(key));
  const limits = lostLimits(core);
  return [
    guarded,
    unread,
    reopened,
    exit,
    limits === undefined ? [] : warning(core, `unwatched limits:${core.accountId}`, limits),
    unansweredWarnings(core),
    sentOrderWarnings(core),
  ].flat();
}

/** What this page would stop watching of an account. Those in `kept` remain on the chart or in a group. */
export function unwatchedBy(core: Core, departure: Departure, kept: readonly AccountKey[] = []): string[] {
  const { connection } = core;
  const role = connection?.scope.role;
  const isKept = kept.includes(zirivezKey(core.accountId));
  const accountStays =
    departure === 'relay' ||
    role === 'read' ||
    (departure === 'account' && role !== 'chart') ||
    (departure === 'group' && (role !== 'linked' || isKept));
  if (accountStays) return [];
  const marketStays = departure === 'account' || departure === 'group';
  const guards = [...core.guards.values()].filter(
    ({ plan, bracket, contractId }) =>
      (plan || bracket) && (departure === 'window' || contractId === connection?.scope.contract.id),
  );
  const lines = guards.map(({ label }) =>
    marketStays
      ? `${label} : les TP/SL locaux resteront armés, mais ne seront plus affichés sur le graphique.`
      : `${label} : les TP/SL locaux ne seront plus surveillés et ne fermeront pas la position.`,
  );
  if (!connection?.view || core.services.authorizeWrite) return lines;
  const name = accountName(connection.scope.account);
  const { id } = connection.scope.contract;
  // The limits can't judge a position whose contract isn't shown: then there is nothing to lose, and a way back.
  const isOpen = connection.view.position !== undefined;
  const mayOpen = knownOrders(core, id).length > 0 || (awaitsSight(core, id) && !toldFlat(core, id));
  if (!isKept && !(marketStays && guards.length))
    lines.push(...endOfLimits(departure, { name, risk: riskState(core, connection), isOpen, mayOpen }));
  if (isOpen && durationLimit(core) > 0)
    lines.push(`${name} : la durée maximale ne fermera plus la position ouverte.`);
  return lines;
}
