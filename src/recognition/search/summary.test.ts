/*
 * Checks the counting of analogs, the shape's scale and the choice of reference trend on small
 * inputs whose results can be worked out by hand. The analogs are made from their moves alone,
 * with one future step each, so the last close decides both category and statistics.
 */
import { expect, test } from 'vitest';
import { shapeAtr } from './shape';
import { recognitionCategory, summarizeRecognition } from './summary';
import {
  liveRecognitionReference,
  recognitionReferenceLabel,
  recognitionReferenceTrend,
  recognitionTrend,
} from './trend';

/** Analogs that moved so many ATR of 4 points from 100, newest first. */
function summarize(moves: number[], direction: 0 | 1) {
  const matches = moves.map((move, at) => {
    const c = 100 + 4 * move;
    const future = [{ offset: 5, time: 0, partial: false, o: 100, h: 110, l: 90, c }];
    // Falling starts make the list run from newest to oldest, so the hold-out has to sort it
    // itself.
    return { start: -at, future, category: recognitionCategory(move, direction) };
  });
  return summarizeRecognition(matches, direction, 100, 4);
}
/**
 * These sit on the limits: -1 is already a reversal and 0.25 already a move, while 0.24 is none.
 */
const moves = [...Array(3).fill(-1), ...Array(5).fill(-0.25), 0.24, -0.24, ...Array(20).fill(0.25)];

test('30 analogs give frequencies, and the newest ten are checked against the older twenty', () => {
  // The older twenty all end at 101. Of the newest ten, three end at 96 and give 3 × 25, five at
  // 99 give 5 × 4, and 100.96 and 99.04 give the two small squares. The three reversals are too
  // few for a path but still have a mean change of -4.
  expect(summarize(moves, 1)).toMatchObject({
    categories: [
      { key: 'continuation', frequency: 20 / 30, interval: { low: expect.closeTo(0.4878, 3) }, change: 1 },
      { key: 'correction', count: 5, path: [{ c: 99 }] },
      { key: 'reversal', count: 3, path: [], change: -4 },
      { key: 'neutral', count: 2 },
    ],
    up: 20 / 30,
    down: 8 / 30,
    flat: 2 / 30,
    validation: {
      training: 20,
      cases: 10,
      splitDate: -9,
      mse: expect.closeTo((75 + 20 + 0.04 ** 2 + 1.96 ** 2) / 10, 9),
    },
  });
});

test('29 analogs give no share, and no direction gives no frequency', () => {
  const few = summarize(moves.slice(1), 1);
  expect([few.enough, few.up, few.categories[0].frequency]).toEqual([false, undefined, undefined]);
  expect(few.validation).toEqual({ training: 0, cases: 0 });
  // Without a direction each move counts as neutral, yet the share that rose remains, as it needs
  // no reference.
  const flat = summarize(moves, 0);
  expect([flat.up, flat.categories[3].count, flat.categories[3].frequency]).toEqual([20 / 30, 30, undefined]);
  expect(recognitionCategory(1, -1)).toBe('reversal');
});

test('the scale counts gaps from the close before, but not for the first candle', () => {
  // The first range is 12 - 9 = 3. The second reaches down to the close of 11, so it is 16 - 11 =
  // 5, and the mean is 4.
  expect(
    shapeAtr([
      { o: 10, h: 12, l: 9, c: 11 },
      { o: 15, h: 16, l: 15, c: 16 },
    ]),
  ).toBe(4);
});

test('the chart’s reference is its last 20 closes; a stale one gives way to the whole shape', () => {
  // The closes climb to 100 and then fall to 81, so the last 20 fall by 1 a candle while the line
  // through all 120 rises.
  const bars = Array.from({ length: 120 }, (_, at) => ({ c: at < 100 ? at : 200 - at }));
  const { direction, slope, reference } = liveRecognitionReference(bars, { minutes: 5, asOf: 9 });
  expect([direction, slope]).toEqual([-1, -1]);
  expect(recognitionReferenceLabel({ direction, trendReference: reference })).toBe(
    'Référence graphique 5 min · baissière · 20 dernières bougies',
  );
  const stale = recognitionReferenceTrend(bars, { minutes: 5, asOf: 10, trendReference: reference });
  expect([stale.direction, stale.window, stale.reference]).toEqual([1, 120, undefined]);
  // A symmetric dip has slope 0, a single close gives 0 / 0, and NaN spreads through the sums; all
  // three end without a direction.
  for (const closes of [[3, 1, 3], [1], [1, Number.NaN]])
    expect(recognitionTrend(closes.map(c => ({ c })))).toEqual({ direction: 0, slope: 0 });
});
