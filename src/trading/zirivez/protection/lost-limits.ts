import { steady } from '../../../shell/steady-clock';
import { zirivezKey } from '../../accounts/account-key';
import { unwatchedText } from '../../dangers/lost-limits';
import { lastGuarded, limitPatience } from '../../risk/limits/last-guarded';
import type { RiskState } from '../../risk/types';
import { isDeaf, isReadLate, lastKnown, mayHideOpen } from '../account/open-now';
import type { Core } from '../account/state';
import { riskState } from '../checks/metrics';
import { marketClosed } from '../orders/market-hours';
import { accountName, hasFreshLocalQuote, remainingSize } from '../records';

/** The trader is to hear of it before his patience is over, and the look comes once a second. */
const patience = limitPatience - 1000;

/** A position is open on a contract whose price isn't shown here. */
const isElsewhere = ({ connection }: Core, open: readonly string[]) =>
  connection !== undefined && open.some(contractId => contractId !== connection.scope.contract.id);

/** The account's readings can be held against its limits. */
function isJudged(core: Core, state: RiskState | undefined, open: readonly string[]): boolean {
  const { connection, services } = core;
  if (!connection || state?.ready) return connection !== undefined;
  // No trade has come for a while on a feed that is there: the position is worth what it was.
  const scope = services.context() ?? connection.scope;
  const isQuiet = scope.feedReady && scope.tradePrice !== undefined && !hasFreshLocalQuote(scope);
  return isQuiet && !!connection.view && !connection.stale && !isElsewhere(core, open);
}

function reasonOf(core: Core, state: RiskState | undefined, open: readonly string[]): string {
  if (!state?.unenforced && isElsewhere(core, open))
    return 'Limites de risque NON surveillées : une position est ouverte hors du contrat affiché. Affiche son contrat ou ferme-la.';
  const advice = core.connection
    ? 'Vérifie la connexion et VevozudU.'
    : 'Reviens au marché en direct et vérifie la connexion.';
  return unwatchedText(open.length > 0, (state?.unenforced && state.reason) || advice);
}

/** The contracts on which the account holds a position, as last read or heard of. */
export function openContracts(core: Core): string[] {
  const read = core.known?.read.accountPositions.map(({ contractId }) => contractId) ?? [];
  const contracts = new Set([...read, ...(core.heard?.keys() ?? [])]);
  return [...contracts].filter(contractId => lastKnown(core, contractId).position);
}

/** An order has left since the last read, perhaps from another window, and no hub tells what came of it. */
const hasUnheardOrder = (core: Core) =>
  isDeaf(core) &&
  core.known !== undefined &&
  core.services.sentOrders.isSince(zirivezKey(core.accountId), steady(core.known.completeAt));

/** No read comes back, and an order that worked in the last one may have filled since. VevozudU may have told its end. */
const hasUnwatchedOrder = (core: Core) =>
  isReadLate(core) &&
  !!core.known?.read.accountOrders.some(order => remainingSize(order) > 0 && !core.ended.has(order.id));

/** What to tell of an open position whose limits can't be judged: its account isn't read, or its contract has no price here. */
export function lostLimits(core: Core): string | undefined {
  const { connection, known, services } = core;
  if (connection) core.label = accountName(connection.scope.account);
  const open = openContracts(core);
  const state = connection && riskState(core, connection);
  if (connection) core.isLimited = state?.ready !== undefined || !!state?.unenforced;
  const { isLimited = false } = core;
  // VevozudU may have said that all is closed though its lists can't be read: then nothing is left to guard.
  const mayHaveFilled = hasUnwatchedOrder(core);
  const mayHold = open.length > 0 || mayHaveFilled || hasUnheardOrder(core) || mayHideOpen(core);
  const isGuarded = mayHold && isLimited;
  const isNeedless = !mayHold || (connection !== undefined && !isLimited);
  const isRead = isJudged(core, state, open);
  const now = performance.now();
  core.guardedAt = lastGuarded(
    core.guardedAt ?? (isGuarded ? (mayHaveFilled ? known!.completeAt : now) : undefined),
    {
      isWanted:
        !services.authorizeWrite && (connection ? connection.scope.role !== 'read' : services.expected()),
      isReached: isNeedless || isRead,
      isGuarded,
    },
    isRead && known ? known.completeAt : now,
  );
  // Who has signed out was told what stays open, and counts on his limits again in the next session.
  if (core.guardedAt !== undefined && (marketClosed(core) || services.isSignedOut())) core.guardedAt = now;
  const isLost = core.guardedAt !== undefined && now - core.guardedAt >= patience;
  return isLost ? `${core.label} · ${reasonOf(core, state, open)}` : undefined;
}
