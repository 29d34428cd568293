/*
 * Checks where splitSpeechText cuts a long text at its default maximum: after a sentence, else
 * after a comma, else between words.
 */
import { expect, test } from 'vitest';
import { splitSpeechText } from './split-text';

/**
 * With their blanks, 55 of these words take 219 characters, so a 56th would pass the maximum of
 * 220.
 */
const words = (count: number) => Array(count).fill('mot').join(' ');

test.each([
  ['after its last sentence', [`${words(20)}. ${words(20)}.`, `${words(30)} de 30 jours.`]],
  ['after a comma in a long sentence', [`${words(20)}, ${words(20)},`, `${words(30)}.`]],
  ['between words where it holds no pause', [words(55), words(10)]],
  ['before a word that is too long', [words(2), 'm'.repeat(300), words(2)]],
])('a long text is cut %s', (_where, pieces) => {
  expect(splitSpeechText(pieces.join(' '))).toEqual(pieces);
});
