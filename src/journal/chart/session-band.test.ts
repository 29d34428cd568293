/*
 * Checks how a session is cut to the displayed candles, by time alone and without a canvas. The
 * fixtures use quarter-hour candles and a session that starts inside the first one.
 */
import { expect, test } from 'vitest';
import { candles } from '../../chart/layers/drawn-layers.fixture';
import { minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import { sessionFocusGeometry } from './session-band';

const start = Date.parse('2026-03-06T09:25-05:00');
const unit = frames.find(({ key }) => key === '15m')!;
const bars = candles(start, [100, 102, 99, 104], 15);
const focus = { label: 'NY', start: start + 5 * minute, end: start + 30 * minute, asOf: start + 60 * minute };
/**
 * Takes the current time in minutes after the first candle opens, with optional changes to the
 * session.
 */
const at = (minutes: number, more = {}) =>
  sessionFocusGeometry(bars, { ...focus, ...more }, { unit, now: start + minutes * minute });

test('a session takes its part of the candles, and all of their heights', () => {
  const { status, items, high, low, partial, viewportPartial } = at(60);
  expect({ status, high, low, partial, viewportPartial }).toEqual({
    status: 'visible',
    high: 102,
    low: 100,
    partial: true,
    viewportPartial: false,
  });
  // The session starts 5 minutes into the first candle, hence 5 / 15 = 1/3, and ends exactly where
  // the second one closes.
  expect(items.map(({ index, leftFraction, rightFraction }) => [index, leftFraction, rightFraction])).toEqual(
    [
      [0, 1 / 3, 1],
      [1, 0, 1],
    ],
  );
});

test('nothing later than now or than the reading is known', () => {
  // Candle 1 opens at minute 15, so at minute 18 it is known for 3 / 15 = 0.2. An `asOf` of minute
  // 18 cuts it in the same way.
  expect(at(18).items.at(-1)).toMatchObject({ index: 1, rightFraction: 0.2 });
  expect(at(60, { asOf: start + 18 * minute }).items.at(-1)).toMatchObject({ index: 1, rightFraction: 0.2 });
  expect(at(5).status).toBe('not-started');
});

// An empty session is invalid, and one that ends as the first candle opens touches none. The last
// begins an hour before the candles, so only part of it can be shown.
test.each([
  ['invalid', { end: focus.start }],
  ['out-of-view', { start: start - 60 * minute, end: start }],
  ['visible', { start: start - 60 * minute }],
])('%s', (status, more) => {
  expect(at(60, more)).toMatchObject({ status, viewportPartial: status === 'visible' });
});
