import { stillOpen } from '../../trading/accounts/still-open';
import { type HeldPosition, sizeText } from '../../trading/dangers/contract-holding';

/** What the trader must know before a position leaves the screen with its relay. */
export const lastSight = (about: string, { symbol, quantity }: HeldPosition): string =>
  `${about} · ${symbol} · Position ouverte, ${sizeText(quantity)} : elle ne sera plus affichée ici.`;

/**
 * What an exit answers that has found nothing in its contract, though the account isn't flat: `others` are its positions
 * in other contracts. Nothing without any.
 */
export function heldElsewhere(contract: string, others: readonly HeldPosition[]): string | undefined {
  if (!others.length) return undefined;
  const held = others.map(({ symbol, quantity }) => `${sizeText(quantity)} ${symbol}`);
  return `Aucune position sur ${contract} · ${stillOpen(held)}`;
}
