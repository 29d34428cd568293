/** What follows a sentence that calls one contract flat, as long as the account holds positions in others. */
export function stillOpen(positions: readonly string[]): string {
  const held = positions.join(', ');
  return positions.length > 1
    ? `Toujours OUVERTES : ${held}. Affiche leur contrat pour les fermer.`
    : `Toujours OUVERTE : ${held}. Affiche son contrat pour la fermer.`;
}
