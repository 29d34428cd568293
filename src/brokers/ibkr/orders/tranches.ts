import { isPositive } from '../../../trading/risk/limits/limits';
import type { PricedBracket } from '../../venue/types';
import { ibkrProtectedAddLevelsValid } from '../account/readiness';
import type { PlainOrder } from '../types';
import { isCount } from './post';

/** Whether a price lies on the grid of the index futures. */
export const isOnGrid = (price: number | null | undefined): price is number =>
  isPositive(price ?? undefined) && Number.isInteger(price! * 4);

/** How many exit orders a tranche has. */
export const exitCount = ({ stop, target }: PricedBracket): number =>
  Number(stop !== null) + Number(target !== null);

/** Whether tranches are whole, each has an exit on the grid, and together they make a quantity. */
export const coverQuantity = (tranches: readonly PricedBracket[], quantity: number): boolean =>
  tranches.every(
    tranche =>
      isCount(tranche.quantity) &&
      exitCount(tranche) > 0 &&
      [tranche.stop, tranche.target].every(level => level === null || isOnGrid(level)),
  ) && tranches.reduce((sum, tranche) => sum + tranche.quantity, 0) === quantity;

/** Whether the targets, and the stops, are absent or cover every contract at no more than three prices. */
export const haveEvenLevels = (tranches: readonly PricedBracket[]): boolean =>
  (['stop', 'target'] as const).every(side => {
    const prices = new Set(tranches.map(tranche => tranche[side]));
    return prices.size <= (prices.has(null) ? 1 : 3);
  });

/** Whether every exit lies on its side of a price. */
export const lieAround = (tranches: readonly PricedBracket[], price: number, direction: number): boolean =>
  tranches.every(({ stop, target }) => ibkrProtectedAddLevelsValid(stop, target, price, direction));

/** The number of orders in each of the relay's brackets: it makes one a contract. */
export const bracketSizes = (tranches: readonly PricedBracket[]): number[] =>
  tranches.flatMap(tranche => Array(tranche.quantity).fill(exitCount(tranche) + 1));

/** Why an entry can't leave with its exits. `isPlain` tells that it opens a future on one account. */
export function entryBracketError(
  { side, type, quantity, price }: PlainOrder,
  tranches: readonly PricedBracket[],
  isPlain: boolean,
): string | undefined {
  if (quantity > 16) return 'L’entrée protégée IBKR accepte jusqu’à 16 contrats par envoi.';
  const isPriced = ['LMT', 'STP'].includes(type) && isOnGrid(price);
  const isValid =
    isPlain &&
    isCount(quantity) &&
    coverQuantity(tranches, quantity) &&
    (type === 'MKT' || (isPriced && lieAround(tranches, price, side === 'BUY' ? 1 : -1)));
  if (!isValid) return 'Vérifie le sens, le prix, la quantité et les niveaux TP/SL de l’entrée IBKR.';
  if (!haveEvenLevels(tranches))
    return 'Le TP et le SL, lorsqu’ils sont activés, doivent chacun couvrir tous les contrats sur trois niveaux au maximum.';
  if (quantity * exitCount(tranches[0]) > 20)
    return 'La répartition dépasse 20 ordres de sortie IBKR sur l’échéance. Réduis la quantité.';
  return undefined;
}

/** The exits that there are, in a word. */
export const exitsLabel = ({ stop, target }: Pick<PricedBracket, 'stop' | 'target'>): string =>
  stop === null ? 'TP' : target === null ? 'SL' : 'TP/SL';
