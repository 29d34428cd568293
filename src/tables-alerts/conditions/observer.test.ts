/*
 * Drives the evaluator with a hand-made market and checks which alerts and ends it reports.
 * `market` closes flat bars at chosen prices and records the callbacks as short strings, so one
 * expected list shows the order, the time, the side and the units that changed. A test closes bars
 * first and then calls `observe`, since the evaluator reads a condition again only when its unit
 * has a new last bar.
 */
import { expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import { createCompositeAlertEvaluator } from './observer';
import type { AlertCondition, ObservedRule } from './types';

/**
 * True for a close of 11 and false for one of 9 in these tests. `more` replaces single fields or
 * turns it into another type.
 */
const above = (frame: string, more: Partial<AlertCondition> = {}): AlertCondition => ({
  join: 'and',
  type: 'price-level',
  frame,
  threshold: 10,
  direction: 1,
  ...more,
});
const ruleOf = (...conditions: AlertCondition[]): ObservedRule => ({
  enabled: true,
  mode: 'both',
  conditions,
});

/** A market whose units close bars at given prices, and a record of what the evaluator says about it. */
function market(frames: string[], replayTime?: number) {
  const series = new Map(frames.map(key => [key, { closed: [] as Bar[], revision: 0 }]));
  // Holds just what the tests need of a market. Without `replayTime` it counts as live.
  const state = { series, replayTime, contract: { tickSize: 0.25 } } as unknown as MarketState;
  const said: string[] = [];
  const observe = createCompositeAlertEvaluator<ObservedRule, string>(
    (_state, _rule, time, direction, changed) => {
      // For example "4 bull 1m": the time of the look, the agreed side and the units whose new bar
      // was read in that look.
      said.push(`${time} ${direction} ${changed.map(({ frame }) => frame)}`);
      // The returned token comes back in the end callback, which ties an end to its alert.
      return `alert ${time}`;
    },
    (_state, token, time) => said.push(`${token} ends ${time}`),
  );
  let now = 0;
  return {
    state,
    said,
    observe,
    // The counter moves only when no time is given, so bars get the times 1, 2, 3 and differ by
    // default.
    close(frame: string, c: number, time = ++now) {
      const { closed } = series.get(frame)!;
      closed.push({ time, o: c, h: c, l: c, c });
      series.get(frame)!.revision++;
    },
  };
}

// Look 1 finds no bars. Look 2 finds both conditions true but is the first with data, so it only
// notes that. Look 3 turns false without an alert to end. Look 4 alerts, naming 1m alone because
// 5m has no new bar. Look 5 has nothing new, look 6 stays true, and look 7 ends the alert of look
// 4.
test('a rule alerts when it turns true, never at the first look, and ends when it turns false', () => {
  const { state, said, observe, close } = market(['1m', '5m']);
  const rules = [ruleOf(above('1m'), above('5m'))];
  observe(state, rules, 1);
  close('1m', 11);
  close('5m', 11);
  observe(state, rules, 2);
  expect(said).toEqual([]);
  close('1m', 9);
  observe(state, rules, 3);
  close('1m', 12);
  observe(state, rules, 4);
  observe(state, rules, 5);
  close('1m', 13);
  observe(state, rules, 6);
  close('5m', 9);
  observe(state, rules, 7);
  expect(said).toEqual(['4 bull 1m', 'alert 4 ends 7']);
});

test('what cannot be known neither alerts nor ends anything', () => {
  const { state, said, observe, close } = market(['1m']);
  const average = { type: 'price-average', length: 2, family: 'SMA', threshold: undefined };
  const rules = [ruleOf(above('1m', { type: 'change', measure: 'percent', threshold: 0 }))];
  const flat = [ruleOf(above('1m', average))];
  // Both rules are looked at with the same bars; their memories stay apart because they are
  // separate objects. An unknown answer leaves the last certain one in place, so the first rule
  // goes from true to true and stays silent.
  for (const [i, price] of [9, 0, 11].entries()) {
    close('1m', price);
    observe(state, rules, i);
    observe(state, flat, i);
  }
  // True, unknown, true for the first; unknown, unknown, true for the second, which had seen bars before.
  expect(said).toEqual(['2 bull 1m']);
});

test('a rule keeps to its markets, and priming only notes how it stands', () => {
  const replay = market(['1m'], 5);
  const rules = [ruleOf(above('1m')), { ...ruleOf(above('1m')), mode: 'live' as const }];
  // The price also serves as the time of the look, so "13 bull 1m" is the alert at price 13.
  const step = (price: number, prime = false) => {
    replay.close('1m', price);
    replay.observe(replay.state, rules, price, prime);
  };
  // 9 is noted as false, and the primed 11 as true without an alert. Hence 12 is no change, and 8
  // has no alert to end. At 13 the first rule alerts; the second is for live markets and is
  // skipped in a replay.
  step(9);
  step(11, true);
  step(12);
  step(8);
  step(13);
  expect(replay.said).toEqual(['13 bull 1m']);
});

test('every 100-tick bar counts, also two of the same millisecond', () => {
  const { state, said, observe, close } = market(['tick']);
  const rules = [ruleOf(above('tick'))];
  // Both bars carry the time 7. For ticks the evaluator compares the bar objects; comparing times
  // would skip the second bar and miss the alert.
  close('tick', 9, 7);
  observe(state, rules, 1);
  close('tick', 11, 7);
  observe(state, rules, 2);
  expect(said).toEqual(['2 bull tick']);
});

test('a condition that fails silences no other rule', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { state, said, observe, close } = market(['1m']);
  const broken = above('1m', { type: 'signal', signal: 'new-high' });
  Object.defineProperty(broken, 'length', {
    get() {
      throw new Error('broken');
    },
  });
  // The broken rule stands first, so an error that escaped from it would stop the loop before the
  // second rule is reached.
  const rules = [ruleOf(broken), ruleOf(above('1m'))];
  close('1m', 9);
  observe(state, rules, 1);
  close('1m', 11);
  observe(state, rules, 2);
  expect(said).toEqual(['2 bull 1m']);
});
