/*
 * Runs small candle shapes through `positionExitContext` and checks the verdict for a long
 * position and, mirrored about 100, for a short one. `judge` turns the shapes into consecutive
 * one-minute bars, takes the last close as the price and puts `now` at the end of the last bar. A
 * case can override these through `more`.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { positionExitContext } from './position-exit-context';

type Shape = [low: number, high: number, close: number];

/**
 * Sixteen bars are the fewest that let the structure be judged; a case below drops one to show it.
 */
const range: Shape[] = Array(16).fill([100, 101, 100.5]);
/**
 * Dips one tick under the range's low of 100 and closes back above it within the same bar.
 */
const wick: Shape = [99.75, 100.5, 100.25];
const rising: Shape[] = [100.5, 100.75, 101].map(close => [close - 0.5, close, close]);
const falling: Shape[] = [99.75, 99.5, 99.25].map(close => [close, close + 0.5, close]);

function judge(shapes: Shape[], side: 1 | -1, more = {}) {
  const seen = (price: number) => (side > 0 ? price : 200 - price);
  const bars = shapes.map(([low, high, close], at) => {
    // Mirroring swaps low and high: 99.75 and 100.5 become 100.25 and 99.5, so they are sorted
    // again.
    const [l, h] = [seen(low), seen(high)].sort((a, b) => a - b);
    return { time: at * minute, o: seen(close), h, l, c: seen(close), v: 1 };
  });
  const price = bars.at(-1)!.c;
  return positionExitContext({ positionSide: side, bars, price, now: bars.length * minute, ...more });
}

test.each<[string, Shape[], object, string, boolean]>([
  ['a range', range, {}, 'await-confirmation', false],
  ['a wick taken back and a rise', [...range, wick, ...rising], {}, 'reclaim-holds', false],
  ['the wick as the newest bar', [...range, wick], {}, 'await-confirmation', false],
  ['the bound lost again', [...range, wick, falling[0]], {}, 'reclaim-invalidated', false],
  ['two closes beyond it in a fall', [...range, wick, ...falling], {}, 'structure-lost', true],
  [
    'the same fall, still to come',
    [...range, wick, ...falling],
    { now: 16 * minute },
    'await-confirmation',
    false,
  ],
  ['fifteen minutes', range.slice(1), {}, 'unavailable', false],
  ['old minutes', range, { now: 19 * minute }, 'unavailable', false],
  ['the stop, without bars', range.slice(-1), { price: 100, stop: 100 }, 'stop-reached', true],
])('%s', (_, shapes, more, code, allowed) => {
  // `more` isn't mirrored, so the prices in it must suit both sides, as a price equal to the stop
  // at 100 does.
  for (const side of [1, -1] as const) expect(judge(shapes, side, more)).toMatchObject({ code, allowed });
});

test('tells the reclaimed bound and the points gained', () => {
  expect(judge([...range, wick, ...rising], 1, { average: 100.25 })).toMatchObject({
    reclaim: { level: 100, extreme: 99.75, active: true },
    profitPoints: 0.75,
  });
});
