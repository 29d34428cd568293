/*
 * Checks how a list of rules becomes one decision: the joining from left to right, the moments at
 * which events and states count, and the sharing of readings. Most cases supply the readings
 * themselves, so that no rule is evaluated and only the joining and the timing are tested.
 */
import { expect, test } from 'vitest';
import type { TestRule, Verdict } from '../tables-alerts/conditions/types';
import { combine } from './combine';

const rule = (type: string, frame: string, more: Partial<TestRule> = {}): TestRule => ({
  type,
  frame,
  bar: 'next',
  direction: 1,
  join: 'and',
  family: 'SMA',
  otherFamily: 'SMA',
  length: 20,
  second: 50,
  threshold: 1,
  signal: 'new-high',
  measure: 'points',
  comparison: 'minimum',
  level: 'middle',
  structure: 'HH',
  ...more,
});

/** Joins rules whose readings are known already. */
function decide(rules: [TestRule, Verdict][], changed: string[], fired: TestRule[] = []): Verdict {
  // There are no series, so a rule's verdict can come only from the map, which finds it by the
  // rule object itself.
  const list = rules.map(([one]) => one);
  return combine(list, new Map(), new Map(rules), new Set(changed), new Set(fired));
}

test.each<[string, Verdict]>([
  ['yes and ?', undefined],
  ['yes or ?', true],
  ['? or yes', true],
  ['no and ?', false],
  ['no or ?', undefined],
  ['yes and yes', true],
  ['no or no', false],
  // From left to right, without precedence.
  ['yes or yes and no', false],
  ['no and yes or yes', true],
  ['? and yes or no', undefined],
])('%s', (text, expected) => {
  const words = text.split(' ');
  const verdicts: Record<string, Verdict> = { yes: true, no: false };
  // Even words are verdicts, odd ones the join of the rule after them. A `?` isn't in the table
  // and so reads as undefined. The first rule's join is never used.
  const rules = words.flatMap((word, i): [TestRule, Verdict][] =>
    i % 2
      ? []
      : [[rule('regression', '1m', { join: (words[i - 1] ?? 'or') as TestRule['join'] }), verdicts[word]]],
  );
  expect(decide(rules, ['1m'])).toBe(expected);
});

test('an event counts at the close of its bar only, a state until the next one', () => {
  const event = rule('rsi', '5m');
  const state = rule('regression', '1m');
  // The 5m bar hasn't closed, so the event reads as no despite its stored yes.
  expect(
    decide(
      [
        [event, true],
        [state, true],
      ],
      ['1m'],
    ),
  ).toBe(false);
  expect(
    decide(
      [
        [event, true],
        [state, true],
      ],
      ['1m', '5m'],
    ),
  ).toBe(true);
  expect(
    decide(
      [
        [rule('regression', '5m'), true],
        [state, true],
      ],
      ['1m'],
    ),
  ).toBe(true);
  expect(decide([[state, true]], ['5m'])).toBe(false);
  // An empty list has nothing new and ends before its first rule would be read.
  expect(decide([], ['1m'])).toBe(false);
});

test('a rule on the forming bar decides when it fires, and leaves the events as they are', () => {
  const live = rule('open', '1m', { bar: 'current' });
  const event = rule('rsi', '5m');
  // One rule on the forming bar lifts the limit on events: the stored yes counts though no 5m bar
  // closed.
  expect(
    decide(
      [
        [live, true],
        [event, true],
      ],
      [],
      [live],
    ),
  ).toBe(true);
  expect(
    decide(
      [
        [live, true],
        [event, true],
      ],
      [],
    ),
  ).toBe(false);
});

test('a reading is made once and shared', () => {
  const change = rule('bar-change', '1m');
  const results = new Map<TestRule, Verdict>();
  const states = new Map([['1m', { closed: [{ time: 0, o: 1, h: 3, l: 1, c: 3 }] }]]);
  expect(combine([change], states, results, new Set(['1m']), new Set())).toBe(true);
  expect(results.get(change)).toBe(true);
  // The series are gone, so this yes can only be the stored one.
  expect(combine([change], new Map(), results, new Set(['1m']), new Set())).toBe(true);
  // Another rule object has no stored reading, and without a 5m series it stays undecided.
  expect(combine([rule('bar-change', '5m')], states, results, new Set(['5m']), new Set())).toBeUndefined();
});
