/*
 * Checks which signal the chart shows and how its caption reads. The choice and the caption are
 * tested together first, then captions of marks made by hand, and last the breaking of lines.
 */
import { expect, test } from 'vitest';
import type { DecisionCue } from '../types';
import { chosenSignal, signalCaption, wrapWords } from './signal-marks';
import type { SignalMark } from './types';

const decision: DecisionCue = { side: 'buy', entry: 21_000, stop: 20_990, target: 21_020 };
const statistic: SignalMark = { side: 'sell', time: 1, entry: 21_005 };
/**
 * Holds back buys, as 1 stands for the buying side.
 */
const blocked = new Set([1]);
/**
 * Evens out the spaces and the decimals of formatted prices, so that the expected texts can be
 * typed plainly.
 */
const plain = (text: string) => text.replace(/\s/g, ' ').replaceAll(',00', '');
const caption = (...question: Parameters<typeof chosenSignal>) => {
  const shown = chosenSignal(...question);
  return shown && plain(signalCaption(shown));
};

test('the trade call that is read stands before the statistics, unless its card holds it back', () => {
  expect(caption({ decision }, statistic, undefined)).toBe('BUY · Long · 21 000');
  expect(caption({ decision }, statistic, blocked)).toBe('SELL · Stat · 21 005');
  expect(caption(undefined, { ...decision, audio: true }, blocked)).toBeUndefined();
  // Even an empty list of protection levels silences the statistics, but not when the call beside
  // it is held back.
  expect(caption({ protectionLevels: [] }, statistic, undefined)).toBeUndefined();
  expect(caption({ protectionLevels: [], decision }, statistic, blocked)).toBe('SELL · Stat · 21 005');
});

test.each<[string, Partial<SignalMark>]>([
  ['SELL · 21 005', {}],
  ['Short the Pullback', { setupOnly: true, setupLabel: 'Short the Pullback', entry: undefined }],
  [
    'SELL / Short proposé · 21 005 · Qté 2 · TP 20 990 · 30 min',
    { quantity: 2, target: 20_990, horizon: 30 },
  ],
  ['SELL · Fermeture Long · 21 005 · Qté 1', { quantity: 1, action: 'close' }],
])('%s', (text, change) => {
  // The change is spread last so that an undefined entry can remove the one of the statistic.
  const mark = { ...statistic, proposal: change.quantity !== undefined, ...change };
  expect(plain(signalCaption(mark))).toBe(text);
});

test('a caption is broken between words', () => {
  // The first line has exactly 10 characters, so even the next dot no longer fits and starts the
  // second.
  expect(wrapWords('BUY · Long · proposé', line => line.length <= 10)).toEqual(['BUY · Long', '· proposé']);
});
