import { sameIbkrFuture } from '../../../feeds/relays/ibkr-contracts';
import type { Contract } from '../../../feeds/types';
import { roundToTick } from '../../../market-time/levels/price-grid';
import { isPositive } from '../../../trading/risk/limits/limits';
import type { IbkrRelaySnapshot, RelayPosition } from '../snapshot';
import { ibkrAge, isWithin } from '../times';
import { holdingsOf, isFuture } from './holdings';
import type { IbkrAccountValues } from './values';

/** The price at which the chart's position would use up the futures cushion, or why that isn't known. */
export interface MarginProjection {
  position?: RelayPosition;
  message?: string;
  price?: number;
  markTime?: number;
}

/** Estimates the margin call of the position in the chart's contract. */
export function ibkrMarginProjection(
  snapshot: IbkrRelaySnapshot | undefined,
  account: string,
  contract: Pick<Contract, 'name' | 'tickSize'> | undefined,
  future: { conId: number } | undefined,
  { portfolio, cushion, usdRate }: IbkrAccountValues,
  now: number,
): MarginProjection {
  if (!snapshot?.positionsReady || !contract?.name) return {};
  const futures = holdingsOf(snapshot, account).positions.filter(isFuture);
  const position =
    futures.find(row => row.conId === future?.conId) ??
    futures.find(row => sameIbkrFuture(contract.name, row));
  if (!position) return {};
  const mark = portfolio?.[position.conId];
  const isMark =
    mark?.quantity === position.quantity &&
    isWithin(mark.time, ibkrAge.accountValue, now) &&
    isPositive(mark.price) &&
    isPositive(mark.multiplier) &&
    mark.currency === 'USD';
  if (!isMark) return { position, message: 'Cours de référence IBKR de la position en attente.' };
  if (!cushion || !isWithin(cushion.time, ibkrAge.markGap, mark.time))
    return { position, message: 'Coussin futures IBKR et cours de référence à synchroniser.' };
  if (!isPositive(usdRate)) return { position, message: 'Taux USD vers la devise du compte en attente.' };
  const threshold = mark.price - cushion.value / (position.quantity * mark.multiplier * usdRate);
  if (!isPositive(threshold))
    return { position, message: 'Le seuil estimé est hors de la plage des prix positifs.' };
  return { position, price: roundToTick(threshold, contract.tickSize), markTime: mark.time };
}
