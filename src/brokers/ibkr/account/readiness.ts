import { isPositive } from '../../../trading/risk/limits/limits';
import type { IbkrRelaySnapshot, TwsMode } from '../snapshot';

const modeOf = (account: string): TwsMode => (account.startsWith('DU') ? 'paper' : 'live');

/** Why nothing is known of an account that was there before. */
export const awayText = 'TWS ne liste plus ce compte.';

/** Why an account can't trade yet; empty when it can. */
export function ibkrTradingMessage(
  snapshot: IbkrRelaySnapshot | undefined,
  account: string | undefined,
  online: boolean,
): string {
  if (!online || !snapshot?.connected) return 'Relais IBKR ou TWS hors ligne.';
  if (!snapshot.ordersEnabled)
    return snapshot.mode === 'live'
      ? 'Relais en lecture seule. Arrête-le et relance-le avec --orders --mode live.'
      : 'Relais en lecture seule. Ferme-le et lance Demarrer-IBKR-Paper.cmd pour le compte Paper.';
  if (snapshot.twsReadOnly)
    return 'API TWS en lecture seule. Décoche « Read-Only API » dans TWS, puis relance le relais.';
  if (account && modeOf(account) !== snapshot.mode)
    return 'Le mode du relais diffère de celui du compte sélectionné.';
  if (account && snapshot.away?.has(account)) return awayText;
  if (!snapshot.positionsReady || !snapshot.ordersReady)
    return 'Positions et ordres en cours de synchronisation avec TWS.';
  return '';
}

/** How the relay adds to a protected position: around the new average price, or on paper at the prices that stand. */
export function ibkrProtectedAddCapability(
  snapshot: IbkrRelaySnapshot | undefined,
  account: string | undefined,
): 'rebase' | 'paper-legacy' | undefined {
  if (!account || snapshot?.protectedAdd !== true || !Array.isArray(snapshot.protectedPositions))
    return undefined;
  const { mode, protectedAddRebase: rebases, protectedAddAdjustments: adjustments } = snapshot;
  if (modeOf(account) !== mode) return undefined;
  if (rebases === true) return Array.isArray(adjustments) ? 'rebase' : undefined;
  const isLegacy = mode === 'paper' && !rebases && (adjustments === undefined || Array.isArray(adjustments));
  return isLegacy ? 'paper-legacy' : undefined;
}

/** Whether a stop and a target lie on their sides of a price. A side that isn't used must be null. */
export function ibkrProtectedAddLevelsValid(
  stop: number | null | undefined,
  target: number | null | undefined,
  reference: number | undefined,
  direction: number,
): boolean {
  if (Math.abs(direction) !== 1 || !isPositive(reference) || (stop === null && target === null)) return false;
  const isBeyond = (level: number | null | undefined, way: number) =>
    level === null || (isPositive(level) && (level - reference) * way > 0);
  return isBeyond(stop, -direction) && isBeyond(target, direction);
}
