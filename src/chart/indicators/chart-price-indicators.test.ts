/*
 * Checks the channel and the support and resistance search on handmade candles, without any chart.
 * `path` draws prices from turn to turn, which fixes where the swings lie and at what price. One
 * table of cases varies the settings and the candles that follow the same three lows, and the
 * resistance is tested by mirroring those candles.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { priceChannel, supportResistance } from './chart-price-indicators';

const bar = (index: number, c: number, more: Partial<Bar> = {}): Bar => ({
  time: index * 5 * minute,
  o: c,
  h: c,
  l: c,
  c,
  ...more,
});

/** Candles that go from turn to turn in four steps. */
function path(...turns: number[]): Bar[] {
  // Turn k lies at candle 4k, far enough from its neighbours for the two candles that a swing
  // needs on each side.
  const prices = turns
    .slice(1)
    .flatMap((to, i) => [1, 2, 3, 4].map(step => turns[i] + ((to - turns[i]) * step) / 4));
  return [turns[0], ...prices].map((price, index) => bar(index, price));
}

test('the channel holds the candles of its regression', () => {
  // The last 20 candles start at close 2. The farthest high is 3 above the line and each low 5
  // below, giving 5 and -3 with 1 between them.
  const closed = Array.from({ length: 21 }, (_, i) =>
    bar(i, 2 * i, { h: 2 * i + (i === 4 ? 3 : 1), l: 2 * i - 5 }),
  );
  expect(priceChannel(closed)).toMatchObject({
    slope: 2,
    top: 5,
    middle: 1,
    bottom: -3,
    bars: closed.slice(1),
  });
  // Nineteen candles are one too few.
  expect(priceChannel(closed.slice(2))).toBeNull();
});

// Lows at 100, 100.25 and 102.5: the last one is exactly ten ticks away.
const lows = path(110, 100, 111, 100.25, 112, 102.5, 108);
/**
 * `lows` has 25 candles, so the added ones carry on at index 25 without a gap in time.
 */
const next = lows.length;
const sweep = bar(next, 101, { l: 99.5 });

// Ten ticks of 0.25 reach from 102.5 down to 100, so all three lows count. Nine reach 2.25, just
// to 100.25, and leave two. The close of 113 fails because it tops the 112 reached since the first
// low.
test.each([
  { name: 'three lows within ten ticks', support: { price: 100, count: 3 } },
  {
    name: 'nine ticks leave the first low out',
    settings: { ticks: 9 },
    support: { price: 100.25, count: 2 },
  },
  { name: 'too few touches', settings: { touches: 4 } },
  { name: 'no sweep where one is needed', settings: { requireSweep: true } },
  { name: 'a sweep', later: [sweep], settings: { requireSweep: true }, support: { price: 100, sweep } },
  { name: 'a sweep without an extreme RSI', later: [sweep], settings: { useRsi: true, oversold: 5 } },
  {
    name: 'a sweep with an extreme RSI',
    later: [sweep],
    settings: { useRsi: true, oversold: 60 },
    support: { price: 100, sweep },
  },
  {
    name: 'a return that closes above all since the first low',
    later: [bar(next, 113, { l: 99.5 })],
    settings: { requireSweep: true },
  },
  { name: 'a close on the level', later: [bar(next, 100)], support: { price: 100 } },
  { name: 'a broken level', later: [bar(next, 99.75), bar(next + 1, 104)] },
])('support: $name', ({ settings, support, later = [] }) => {
  // Sweeps are optional unless a case asks for them, the reverse of the default.
  const levels = supportResistance([...lows, ...later], 0.25, { requireSweep: false, ...settings });
  const found = levels.find(({ field }) => field === 'l');
  if (support) expect(found).toMatchObject(support);
  else expect(found).toBeUndefined();
});

test('a resistance is a support upside down', () => {
  // Negates the prices and swaps high with low, so each low becomes a high at the opposite price.
  const mirror = [...lows, sweep].map(({ time, h, l, c }) => ({ time, o: -c, h: -l, l: -h, c: -c }));
  const [support] = supportResistance([...lows, sweep], 0.25);
  expect(supportResistance(mirror, 0.25)).toMatchObject([
    { field: 'h', price: -support.price, count: support.count, sweep: { time: sweep.time } },
  ]);
  // A tick size of 0 ends the search before any swing is looked for.
  expect(supportResistance(lows, 0)).toEqual([]);
});
