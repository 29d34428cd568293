/*
 * Checks which questions archivedTrades passes on, with a fake archive that notes them and stays
 * pending. Each test has its own fake, and asked trades are remembered per request function, so
 * the tests don't influence each other.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { archivedTrades, type RequestHistory } from './past-trades';
import type { TradeIdea } from './types';

const now = Date.parse('2026-03-03T10:00:05-05:00');
const idea: TradeIdea = { side: 1, entry: 100, stop: 95, target: 110, durationMs: 10 * minute };
const bars = [{ time: now - minute, o: 100, h: 101, l: 99, c: 100 }];

test('trades that differ by a few ticks share one question a minute', () => {
  const asked = new Set<string>();
  const requestHistory: RequestHistory = ({ side, entry, stop, target }, { price, time }) => {
    asked.add(JSON.stringify([side, entry, stop, target, price, time]));
    return { pending: true };
  };
  const ask = (change: Partial<TradeIdea> = {}, price = 100, asOf = now) =>
    archivedTrades({ ...idea, ...change }, { requestHistory, price, bars, frame: 1, asOf });
  // The times lie about ten seconds later, in the same minute, and the prices within 0.5, a tenth
  // of the risk of 5.
  for (const price of [100, 100.25, 100.5, 99.75]) ask({}, price, now + 100 * price);
  ask({ entry: 100.25 }, 100.25);
  expect(asked.size).toBe(1);
  // A farther target, the other side and the next minute each need a new question.
  ask({ target: 112 });
  ask({ side: -1, stop: 105, target: 90 });
  ask({}, 100, now + minute);
  expect(asked.size).toBe(4);
});

// Both changes are only 0.25, within the reach of 0.5, but make the trade harder to win.
test.each([
  ['a nearer stop', { stop: 95.25 }],
  ['a farther target', { target: 110.25 }],
])('a trade with %s never gets the wins of an easier one', (_, change) => {
  const asked: TradeIdea[] = [];
  const requestHistory: RequestHistory = sent => {
    asked.push(sent as TradeIdea);
    return { pending: true };
  };
  for (const each of [idea, { ...idea, ...change }])
    archivedTrades(each, { requestHistory, price: 100, bars, frame: 1, asOf: now });
  expect(asked[1]).toMatchObject(change);
});
