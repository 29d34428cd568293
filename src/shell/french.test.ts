/*
 * Checks the French plural, which starts at two and marks each word, and the elision of "de"
 * before a vowel, capital or accented.
 */
import { expect, test } from 'vitest';
import { counted, of } from './french';

test.each([
  [0, 'contrat', '0 contrat'],
  [1, 'bougie clôturée', '1 bougie clôturée'],
  [2, 'bougie clôturée', '2 bougies clôturées'],
  [18_920, 'cas comparable', '18 920 cas comparables'],
])('%d × "%s" is written "%s"', (count, words, text) => {
  expect(counted(count, words).replace(/\s/g, ' ')).toBe(text);
});

test.each([
  ['avril 2026', 'd’avril 2026'],
  ['mars 2026', 'de mars 2026'],
  ['ADOBE INC.', 'd’ADOBE INC.'],
  ['Électricité', 'd’Électricité'],
  ['NVIDIA', 'de NVIDIA'],
])('"de" before "%s"', (name, text) => {
  expect(of(name)).toBe(text);
});
