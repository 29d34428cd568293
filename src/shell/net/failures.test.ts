/*
 * Checks which thrown values keep their own message, which get the French timeout text and which
 * fall back to the caller's `otherwise`, here 'Rien.'.
 */
import { expect, test } from 'vitest';
import { messageOf } from './failures';

test.each([
  [new Error('Fichier vide.'), 'Fichier vide.'],
  [new DOMException('Délai réseau dépassé.', 'TimeoutError'), 'Délai réseau dépassé.'],
  [new DOMException('signal timed out', 'TimeoutError'), 'Délai réseau dépassé.'],
  [new DOMException('The requested version (1) is less than the existing version.', 'VersionError'), 'Rien.'],
  ['text', 'Rien.'],
])('the trader reads no English of the browser: %s', (error, text) => {
  expect(messageOf(error, 'Rien.')).toBe(text);
});
