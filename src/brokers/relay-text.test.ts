/*
 * Checks which relay texts may be shown: French ones come back unchanged, while English ones and a
 * missing text give undefined.
 */
import { expect, test } from 'vitest';
import { frenchText } from './relay-text';

test.each([
  ['La position IBKR a changé.', true],
  ['Compte inconnu du relais.', true],
  ['Transmission incertaine.', true],
  ['Internal Server Error', false],
  ['Order rejected - reason: no trading permission for DU4100112', false],
  [undefined, false],
])('%s is shown: %s', (text, isShown) => {
  expect(frenchText(text)).toBe(isShown ? text : undefined);
});
