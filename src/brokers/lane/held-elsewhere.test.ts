/*
 * Checks the sentence that names positions in other contracts, from none to two.
 */
import { expect, test } from 'vitest';
import { heldElsewhere } from './held-elsewhere';

const long = { conId: 1, symbol: 'MNQM6', quantity: 2 };
const short = { conId: 2, symbol: 'MESH6', quantity: -1 };

test('an exit that found nothing names what is open in other contracts', () => {
  expect(heldElsewhere('MNQH6', [])).toBeUndefined();
  expect(heldElsewhere('MNQH6', [long])).toBe(
    'Aucune position sur MNQH6 · Toujours OUVERTE : Long 2 MNQM6. Affiche son contrat pour la fermer.',
  );
  // A quantity of -1 reads as Short 1, and a second position turns the wording to the plural.
  expect(heldElsewhere('MNQH6', [long, short])).toBe(
    'Aucune position sur MNQH6 · Toujours OUVERTES : Long 2 MNQM6, Short 1 MESH6. Affiche leur contrat pour les fermer.',
  );
});
