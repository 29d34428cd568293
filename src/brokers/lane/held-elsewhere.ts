import { type HeldPosition, sizeText } from '../../trading/dangers/contract-holding';

/** What the trader must know before a position leaves the screen with its relay. */
export const lastSight = (about: string, { symbol, quantity }: HeldPosition): string =>
  `${about} · ${symbol} · Position ouverte, ${sizeText(quantity)} : elle ne sera plus affichée ici.`;

/**
 * What an exit answers that has found nothing in its contract, though the account isn't flat: `others` are its positions
 * in other contracts. Nothing without any.
 */
export function heldElsewhere(contract: string, others: readonly HeldPosition[]): string | undefined {
  const held = others.map(({ symbol, quantity }) => `${sizeText(quantity)} ${symbol}`).join(', ');
  if (!held) return undefined;
  return `Aucune position sur ${contract} · Toujours OUVERTE : ${held}. Affiche son contrat pour la fermer.`;
}
