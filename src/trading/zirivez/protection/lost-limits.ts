import { lastGuarded, limitPatience } from '../../risk/limits/last-guarded';
import type { RiskState } from '../../risk/types';
import { lastKnown } from '../account/last-known';
import type { Connection, Core } from '../account/state';
import { riskState } from '../checks/metrics';
import { marketClosed } from '../orders/market-hours';
import { accountName, hasFreshLocalQuote } from '../records';
import type { StayingWarning } from '../types';

/** The trader is to hear of it before his patience is over, and the look comes once a second. */
const patience = limitPatience - 1000;

/** No trade has come for a while on a feed that is there: the position is worth what it was. */
const isQuiet = ({ scope, view }: Connection, isOnlyHere: boolean) =>
  isOnlyHere && !!view && scope.feedReady && scope.tradePrice !== undefined && !hasFreshLocalQuote(scope);

function reasonOf(state: RiskState | undefined, isElsewhere: boolean): string {
  const unwatched = 'Limites de risque NON surveillées';
  if (state?.unenforced) return `${unwatched} : elles ne fermeront pas la position ouverte. ${state.reason}`;
  if (isElsewhere)
    return `${unwatched} : une position est ouverte hors du contrat affiché. Affiche son contrat ou ferme-la.`;
  return `${unwatched} : elles ne fermeront pas la position ouverte. Vérifie la connexion et VevozudU.`;
}

/** The contracts on which the account holds a position, as last read or heard of. */
export function openContracts(core: Core): string[] {
  const read = core.known?.read.accountPositions.map(({ contractId }) => contractId) ?? [];
  const contracts = new Set([...read, ...(core.heard?.keys() ?? [])]);
  return [...contracts].filter(contractId => lastKnown(core, contractId).position);
}

/** An open position whose limits can't be judged: its account isn't read, or its contract has no price here. */
export function lostLimitWarnings(core: Core): StayingWarning[] {
  const { connection, known, services, accountId } = core;
  if (connection) core.label = accountName(connection.scope.account);
  const open = openContracts(core);
  const state = connection && riskState(core, connection);
  const isLimited = state?.ready !== undefined || !!state?.unenforced;
  const live = services.context();
  const shown = connection?.scope.contract.id;
  const isElsewhere = shown !== undefined && open.some(contractId => contractId !== shown);
  const now = performance.now();
  const isWanted = !services.authorizeWrite && (connection !== undefined || services.expected());
  const isReached =
    connection !== undefined &&
    (state?.ready === true ||
      !isLimited ||
      (!connection.stale && isQuiet({ ...connection, scope: live ?? connection.scope }, !isElsewhere)));
  core.guardedAt = lastGuarded(
    core.guardedAt ?? (open.length && isLimited ? now : undefined),
    { isWanted, isReached, isGuarded: open.length > 0 && isLimited },
    isReached && known ? known.begunAt : now,
  );
  if (core.guardedAt !== undefined && marketClosed(core)) core.guardedAt = now;
  if (core.guardedAt === undefined || now - core.guardedAt < patience) return [];
  return [
    {
      key: `unwatched limits:${accountId}`,
      accountId,
      text: `${core.label} · ${reasonOf(state, isElsewhere)}`,
      urgent: true,
      actions: [],
    },
  ];
}
