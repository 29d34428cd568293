/*
 * Checks the lines drawn over the candles for medians, channels, supports and waves, down to their
 * places and prices. The `guides` helper wraps one series of closed candles in the settings and
 * maps that `chartPriceGuides` expects, so a test states just its candles, unit, kinds and cutoff.
 * Random candles show that nothing later than the cutoff leaks in. Small handmade series then pin
 * the exact segments, labels and dots of each kind.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { medianOverlay } from '../../market-time/indicators/median';
import { elliottOverlay } from '../../market-time/indicators/wave-squeeze';
import { barEnd, minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Bar, BarSeries } from '../../market-time/types';
import { chartBars } from '../chart-data';
import { chartPriceGuides } from './chart-price-guides';
import { channelOverlay, supportResistanceOverlay } from './chart-price-indicators';

const overlays = [medianOverlay, channelOverlay, supportResistanceOverlay, elliottOverlay];
const flat = (time: number, c: number, more: Partial<Bar> = {}): Bar => ({
  time,
  o: c,
  h: c,
  l: c,
  c,
  ...more,
});

/** Regular candles of a unit from midnight on. */
const regular = (count: number, minutes: number, seed = 1): Bar[] =>
  randomBars(count, { seed }).map((bar, i) => ({ ...bar, time: i * minutes * minute }));

function guides(
  bars: Bar[],
  unit: string,
  closed: Bar[],
  kinds: string[],
  chartKey = unit,
  cutoff = Infinity,
) {
  // The same series serves as the active one and as the unit's own, so the result rests on the
  // same candles whether or not `chartKey` equals `unit`.
  const source: BarSeries = { closed, revision: 0 };
  const sources = new Map([[unit, source]]);
  // Supports and resistances need no sweep here, which lets plain swings draw a line; medians span
  // three candles.
  const settings = { [unit]: { requireSweep: false } };
  const periods = { median: { [unit]: { period: 3 } } };
  const selection = { [unit]: kinds };
  return chartPriceGuides(
    bars,
    sources,
    selection,
    source,
    chartKey,
    cutoff,
    chartBars,
    0.25,
    settings,
    periods,
  );
}

test.each(['1m', '5m', '15m', '1h'])('a %s guide knows nothing that ended after the chart’s time', unit => {
  const frame = frames.find(({ key }) => key === unit)!;
  let drawn = 0;
  for (let seed = 1; seed <= 12; seed++) {
    const closed = regular(400, frame.minutes!, seed);
    // Seven minutes after candle 300 starts, so a 15-minute or one-hour candle is still running at
    // the cutoff, while 1-minute candles have closed since.
    const cutoff = closed[300].time + 7 * minute;
    const bars = regular(Math.floor(cutoff / (5 * minute)), 5).slice(-60);
    const known = closed.filter(bar => barEnd(frame, bar) <= cutoff);
    const shown = guides(bars, unit, closed, overlays, '5m', cutoff);
    expect(shown).toEqual(guides(bars, unit, known, overlays, '5m', cutoff));
    // Adds up the distinct kinds per seed, at most five each. Without this count, two empty lists
    // would pass as equal.
    drawn += new Set(shown.map(({ kind }) => kind)).size;
  }
  expect(drawn).toBeGreaterThan(40);
});

// The medians of three are 2, 5 and 3, known at minutes 45, 60 and 75. The 5-minute candles ending
// then stand at places 8, 11 and 14, where the line starts or steps.
test('the median of another unit moves when its candles close', () => {
  const closed = [1, 5, 2, 9, 3].map((c, i) => flat(i * 15 * minute, c));
  const bars = Array.from({ length: 15 }, (_, i) => flat(i * 5 * minute, 4));
  const [median] = guides(bars, '15m', closed, [medianOverlay], '5m', 75 * minute);
  expect(median).toMatchObject({ label: 'Médiane 3 Close · 15 min', color: '#65f0ec', kind: 'median' });
  expect(median.segments).toEqual([
    [8, 2, 9, 2],
    [9, 2, 10, 2],
    [10, 2, 11, 5],
    [11, 5, 12, 5],
    [12, 5, 13, 5],
    [13, 5, 14, 3],
  ]);
});

test('the channel leads on by one candle at most', () => {
  const closed = Array.from({ length: 20 }, (_, i) => flat(i * minute, i, { h: i + 1, l: i - 1 }));
  // The channel's last candle is 19, but the chart goes on to 22. The line ends at price 20, one
  // candle further, and not at 22.
  const bars = [17, 18, 19, 22].map(i => flat(i * minute, i));
  const lines = guides(bars, '1m', closed, [channelOverlay]);
  expect(lines.map(({ label, kind }) => [label, kind])).toEqual([
    ['Canal haut · 1 min', 'top'],
    ['Milieu · 1 min', 'middle'],
    ['Canal bas · 1 min', 'bottom'],
  ]);
  // Rounds away the floating-point noise of the regression.
  const middle = lines[1].segments.map(segment => segment.map(value => Math.round(value * 1e6) / 1e6));
  expect(middle).toEqual([
    [0, 17, 1, 18],
    [1, 18, 2, 19],
    [2, 19, 3, 20],
  ]);
});

/** An impulse of five waves, four candles each. */
const turns = [104, 100, 110, 105, 120, 113, 130, 126];
/**
 * The first turn gives one candle and each later one four, so turn k lies at candle 4k: 100 at
 * candle 4, 110 at candle 8. The last fall to 126 follows the end of wave 5.
 */
const waves = turns.flatMap((to, i) =>
  (i ? [1, 2, 3, 4] : [4]).map(step => (turns[i - 1] ?? to) + ((to - (turns[i - 1] ?? to)) * step) / 4),
);
const impulse = waves.map((price, i) => flat(i * minute, price));

test('a wave that the chart cuts has neither label nor dot', () => {
  const whole = guides(impulse, '1m', impulse, [elliottOverlay]);
  expect(whole.map(({ label, event }) => [label, event])).toEqual(
    [1, 2, 3, 4, 5].map(wave => [`Elliott ${wave} · 1 min`, 4 * (wave + 1)]),
  );
  expect(whole[0]).toMatchObject({ color: '#bba3ff', kind: 'wave', segments: [[4, 100, 8, 110]] });

  // Shows candles 6 to 10. Wave 1 (4 to 8) ends inside and keeps its label; wave 2 (8 to 12) is
  // cut at the right edge and loses it.
  const cut = guides(impulse.slice(6, 11), '1m', impulse, [elliottOverlay]);
  expect(cut.map(({ label, segments: [[x1, , x2]] }) => [label, x1, x2])).toEqual([
    ['Elliott 1 · 1 min', 0, 2],
    [undefined, 2, 4],
  ]);
});

test('a support runs from its first swing to the right edge, with a dot at its sweep', () => {
  // Swing lows of 100 at candle 2 and 100.5 at candle 6 are two ticks apart and make one level at
  // 100. The chart starts at candle 4, so the line begins at its left edge, and the sweep of
  // candle 10 lands at place 6.
  const closed = [104, 102, 100, 102, 104, 102, 100.5, 102, 104, 103].map((c, i) => flat(i * minute, c));
  closed.push(flat(10 * minute, 101, { l: 99 }));
  const [support] = guides(closed.slice(4), '1m', closed, [supportResistanceOverlay]);
  expect(support).toMatchObject({
    label: 'Support · 1 min · 2 tests',
    color: '#87dfac',
    kind: 'bottom',
    segments: [[0, 100, 6, 100]],
    event: 6,
  });
  // A single candle has no width to draw across.
  expect(guides(closed.slice(4, 5), '1m', closed, overlays)).toEqual([]);
});
