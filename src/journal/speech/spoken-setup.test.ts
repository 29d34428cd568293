/*
 * Checks when a spoken trade call is over, using a long and a short that mirror each other around
 * an entry of 100. The first test covers the levels that end a call, the second whether the
 * journal still makes the same one.
 */
import { expect, test } from 'vitest';
import type { DecisionCue } from '../types';
import { breachedLevel, decisionStillCurrent, reachedTarget } from './spoken-setup';

const long: DecisionCue = { side: 'buy', entry: 100, stop: 90, target: 120 };
const short: DecisionCue = { side: 'sell', entry: 100, stop: 110, target: 80 };
const withPremise = (call: DecisionCue, invalidationPrice: number) => ({
  ...call,
  entryPolicy: { invalidationPrice },
});

test('ends a call at its stop, at the end of its premise and at its target', () => {
  // Each row gives the call, the price and the level expected to be broken. Touching is enough:
  // the long holds at 90.25 and breaks at 90.
  const cases: [DecisionCue, number | undefined, number | undefined][] = [
    [long, 90.25, undefined],
    [long, 90, 90],
    [short, 110, 110],
    [withPremise(long, 95), 95, 95],
    [withPremise(short, 105), 105, 105],
    // The stop comes first, and a premise on the winning side is none.
    [withPremise(long, 95), 89, 90],
    [withPremise(long, 100), 99, undefined],
    [long, undefined, undefined],
    [long, Number.NaN, undefined],
  ];
  for (const [call, price, level] of cases) expect(breachedLevel(call, price)?.price).toBe(level);
  expect([119.75, 120, undefined].map(price => reachedTarget(long, price))).toEqual([false, true, false]);
  expect([80.25, 80].map(price => reachedTarget(short, price))).toEqual([false, true]);
});

test('holds a call only while the journal makes the same one', () => {
  const sized = { ...long, sizing: { suggested: 2, label: 'A', conditional: false } };
  // Each row gives the call that was said, the current one, the price and whether the first still
  // holds. An entry moved to 101 is accepted, since it lies between the old stop of 90 and target
  // of 120.
  const cases: [DecisionCue, DecisionCue | undefined, number, boolean][] = [
    [long, { ...long, entry: 101 }, 100, true],
    [long, undefined, 100, false],
    [long, short, 100, false],
    [long, long, 90, false],
    // The new entry lies beyond the old target.
    [long, { ...long, entry: 121, target: 130 }, 100, false],
    [sized, { ...sized }, 100, true],
    [sized, { ...sized, sizing: { ...sized.sizing, suggested: 1 } }, 100, false],
    [sized, { ...sized, sizing: { ...sized.sizing, conditional: true } }, 100, false],
  ];
  for (const [said, current, price, expected] of cases)
    expect(decisionStillCurrent(said, current, price)).toBe(expected);
});
