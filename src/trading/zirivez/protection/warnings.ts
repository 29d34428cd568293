import type { Departure } from '../../accounts/types';
import type { StayingWarning } from '../../dangers/dangers';
import { unreadPosition } from '../../dangers/unread-positions';
import { closedMarketWait } from '../../market-hours';
import type { RiskLiquidation } from '../../risk/types';
import { freshPrice, matchesScope } from '../account/availability';
import { toldClosed } from '../account/heard';
import type { Core } from '../account/state';
import { durationLimit, riskState } from '../checks/metrics';
import { marketClosed } from '../orders/market-hours';
import { sentOrderWarnings } from '../orders/sent-orders';
import { accountName, positionLabel } from '../records';
import { lateTime, touchTime } from '../times';
import type { AccountDangers } from './account-dangers';
import { exitWarnings, unansweredWarnings } from './exit-warnings';
import { type ContractGuard, type Exposure, type LocalPlan, stopState, unprotectedPosition } from './guard';
import { armLostBracket } from './local-bracket';
import { clearLocalTargets } from './local-targets';
import { lostLimitWarnings, openContracts } from './lost-limits';
import { reopenedWarnings } from './reopened';

/** For how many ms levels may go unwatched without a sound: a renewed session is over by then. */
const quietBreak = 2900;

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

function guardWarnings(core: Core, guard: ContractGuard): StayingWarning[] {
  const { contractId, label, plan, exposure, leftovers } = guard;
  const warnings: StayingWarning[] = [];
  const warn = (kind: string, urgent: boolean, text: string, ...actions: StayingWarning['actions']) =>
    warnings.push({
      key: `${kind}:${core.accountId}:${contractId}`,
      accountId: core.accountId,
      text: `${label} · ${text}`,
      urgent,
      actions,
    });

  const disarm = { label: 'Désarmer', disarms: true, run: () => clearLocalTargets(core, contractId) };
  const watched = isWatched(core, contractId);
  const { silentSince = performance.now() } = core.services.context() ?? {};
  guard.unwatchedSince =
    plan && !watched ? Math.min(guard.unwatchedSince ?? Infinity, silentSince) : undefined;
  const lasting = performance.now() - (guard.unwatchedSince ?? Infinity) > quietBreak;
  // An exit that the end of the session has cut off waits for the next one.
  const touched = plan && touchedText(core, plan, !watched && (lasting || !plan.exit));
  if (touched) warn('touched', true, touched, disarm);
  else if (plan && !watched && !marketClosed(core))
    warn(
      lasting ? 'abandoned' : 'unwatched',
      lasting,
      'TP/SL locaux NON surveillés : ils ne fermeront pas la position.',
      disarm,
    );
  else if (plan && core.connection?.scope.role !== 'chart')
    warn('hidden', false, 'TP/SL locaux toujours armés sur ce compte, hors du graphique.', disarm);

  if (leftovers)
    warn(
      'leftovers',
      true,
      `Ordre(s) ${leftovers.map(id => `#${id}`).join(', ')} NON annulé(s) à la fermeture : une position peut se rouvrir. Annule sur VevozudU.`,
    );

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

/** The limit that is reached while nothing can be sold. */
export function waitingLimit(core: Core): RiskLiquidation | undefined {
  const { connection } = core;
  const isWaiting = connection?.view?.accountPositions.length && marketClosed(core);
  return isWaiting ? riskState(core, connection).liquidation : undefined;
}

/** The dangers of an account that stay on the screen until they have passed. */
export function stayingWarnings(core: Core, dangers: Pick<AccountDangers, 'warnings'>): StayingWarning[] {
  const guarded = [...core.guards.values()].flatMap(guard => guardWarnings(core, guard));
  const reopened = reopenedWarnings(core);
  const exits = exitWarnings(core, guarded);
  // Another line on a position says more than that it can't be read. One on its orders doesn't tell that it is open.
  const positions = [...guarded, ...reopened, ...exits].filter(({ key }) => !key.startsWith('leftovers:'));
  const told = openContracts(core)
    .filter(id => positions.some(({ key }) => key.endsWith(`:${core.accountId}:${id}`)))
    .map(id => `${unreadPosition(id)}:${core.accountId}`);
  return [
    ...guarded,
    ...dangers.warnings(core.accountId).filter(({ key }) => !told.includes(key)),
    ...reopened,
    ...exits,
    ...lostLimitWarnings(core),
    ...unansweredWarnings(core),
    ...sentOrderWarnings(core),
  ];
}

/** What this page would stop watching of an account. */
export function unwatchedBy(core: Core, departure: Departure): string[] {
  const { connection } = core;
  const role = connection?.scope.role;
  const accountStays =
    departure === 'relay' ||
    role === 'read' ||
    (departure === 'account' && role !== 'chart') ||
    (departure === 'group' && role !== 'linked');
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
  // The limits can't judge a position whose contract isn't shown: then there is nothing to lose, and a way back.
  if (!connection?.view?.position || core.services.authorizeWrite) return lines;
  const name = accountName(connection.scope.account);
  if (riskState(core, connection).active && !(marketStays && guards.length))
    lines.push(`${name} : les limites de risque ne liquideront plus la position ouverte.`);
  if (durationLimit(core) > 0) lines.push(`${name} : la durée maximale ne fermera plus la position ouverte.`);
  return lines;
}
