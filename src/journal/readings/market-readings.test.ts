/*
 * Checks the market readings on small synthetic bars: regime, impulse, failed swings, Fibonacci
 * levels, setups, average crossings, stretch, channel and trend lines. Each test builds bars one
 * minute apart, often through a local `read` helper that fixes the other arguments, and then moves
 * one price, time or volume across a limit. The expected values therefore mark where a reading
 * appears, changes state or disappears. Bars count time from zero unless a test needs real clock
 * times.
 */
import { expect, test } from 'vitest';
import { priceChannel } from '../../chart/indicators/chart-price-indicators';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { averageCrossingsForFrame } from './average-crossings';
import { dailyFibonacciReaction } from './daily-fibonacci';
import { failedSwingExtremes, structureFailureVote } from './failed-extremes';
import { analyzeFibonacciRetracement } from './fibonacci-retracement';
import { priceImpulse } from './price-impulse';
import { commentaryPriceLevels } from './price-levels';
import { applyRegimeBias, priceVolumeRegime } from './regime';
import { applyRegimeOutlook } from './regime-outlook';
import { marketSetupHistory, marketSetups } from './setups';
import { marketStretch } from './stretch';
import { trendLineAnalysis } from './trend-lines';

type Prices = readonly [o: number, h: number, l: number, c: number, v?: number];
/**
 * The place in the list sets the time, so a bar sliced off the front leaves the others at their
 * old times. The volume is 100 unless a row gives one.
 */
const barsOf = (prices: readonly Prices[]): Bar[] =>
  prices.map(([o, h, l, c, v = 100], index) => ({ time: index * minute, o, h, l, c, v }));

const calm = Array.from({ length: 20 }, (): Prices => [100, 101, 99, 100]);
/**
 * The volume of 200 is exactly twice that of the calm bars, and the close of 103.9 lies far above
 * their high of 101.
 */
const burst: Prices = [100, 104, 99.9, 103.9, 200];

test('a wide bar on twice the volume breaks the regime for three bars', () => {
  const read = (bars: Bar[], price: number, time = bars.length * minute, current?: Bar) =>
    priceVolumeRegime('1m', { closed: bars, current }, price, { time, tickSize: 0.25 });
  const broken = barsOf([...calm, burst]);
  expect(read(broken, 104)).toMatchObject({ phase: 'confirmed', active: true, direction: 1, level: 101 });
  // One calm bar fewer leaves 19 before the burst, which is too short a history.
  expect(read(broken.slice(1), 104)).toBeUndefined();
  // A volume of 199 misses twice the usual 100 by one.
  expect(read(barsOf([...calm, [100, 104, 99.9, 103.9, 199]]), 104)).toBeUndefined();
  // The burst opens at minute 20 and ends at 21, so minute 24 is three whole bars after its close.
  expect(read(broken, 104, 24 * minute)).toBeUndefined();
  const back = barsOf([...calm, burst, [103.9, 104, 100, 100.4]]);
  expect(read(back, 100.4)).toMatchObject({ phase: 'invalidated', active: false });
  const forming: Bar = { time: 21 * minute, o: 103, h: 104, l: 100, c: 100.4, v: 10 };
  // The same return to 100.4, below the level of 101, only tests the break while the bar forms; as
  // a closed bar it invalidated it above.
  expect(read(broken, 100.4, 21.5 * minute, forming)).toMatchObject({ phase: 'testing', active: false });
  expect(
    read(broken, 104, 21.5 * minute, { ...forming, contractCode: 'Z5', time: 22 * minute }),
  ).toBeUndefined();
  // The burst is now the current bar, half a minute old, so its break is not yet confirmed or
  // active.
  const live: Bar = { ...broken[20], time: 20 * minute };
  expect(read(broken.slice(0, 20), 104, 20.5 * minute, live)).toMatchObject({
    phase: 'forming',
    active: false,
  });

  const shift = read(broken, 104)!;
  // A confirmed rise overturns even a strong bearish score, while `rawDirection` keeps the
  // direction from before.
  expect(applyRegimeBias({ score: -0.8, direction: -1, strength: 'forte' }, shift)).toMatchObject({
    score: 0.55,
    direction: 1,
    strength: 'normale',
    rawDirection: -1,
  });
  const rows = [{ key: '1m', label: '1 min', levels: [], regimeShift: shift }];
  expect(applyRegimeOutlook({ direction: 0, label: 'Range' }, rows, { leadKey: '5m' })).toMatchObject({
    direction: 1,
    label: 'Transition haussière confirmée · 1 min',
    baseLabel: 'Range',
  });
  const plan = { direction: -1, label: 'Baissier fort' };
  // A plan led by the last hour keeps its direction and only gains a warning in its label. With
  // the two-hour key the very same object must come back, hence `toBe`.
  expect(applyRegimeOutlook(plan, rows, { leadKey: 'last-1h' }).label).toBe(
    'Baissier fort · rupture haussière contraire',
  );
  expect(applyRegimeOutlook(plan, rows, { leadKey: 'last-2h' })).toBe(plan);
});

test('an impulse needs every minute of one session', () => {
  const start = Date.UTC(2025, 2, 3, 15);
  // Fifteen bars of 16 points each make 240 points, or 1.2 % of 20,000. No earlier minutes exist
  // to compare with, so the fixed limits apply: 1 % for strong and 2 % for extreme.
  const minutes = barsOf(
    Array.from(
      { length: 15 },
      (_, i): Prices => [20_000 + 16 * i, 20_016 + 16 * i, 20_000 + 16 * i, 20_016 + 16 * i],
    ),
  ).map(bar => ({ ...bar, time: start + bar.time }));
  const now = start + 15 * minute;
  expect(priceImpulse(minutes, { now })).toMatchObject({ direction: 1, strength: 'strong', points: 240 });
  // The window opens one millisecond before the session, which is enough to refuse it.
  expect(priceImpulse(minutes, { now, sessionStart: start + 1 })).toBeUndefined();
  // One missing minute breaks the path, although the prices at both ends are unchanged. The next
  // case supplies that minute through the repaired list and gets the 240 points back.
  expect(priceImpulse(minutes.toSpliced(7, 1), { now })).toBeUndefined();
  expect(priceImpulse(minutes.toSpliced(7, 1), { now, repairedMinutes: [minutes[7]] })?.points).toBe(240);
});

/** Flat bars in which some highs and lows stand out. */
function swings(
  count: number,
  highs: Record<number, number>,
  lows: Record<number, number>,
  close = 105,
): Bar[] {
  return Array.from({ length: count }, (_, i) => {
    const last = i === count - 1;
    const c = last ? close : 104.5;
    // The low never lies above the close, so a last close of 103.75 still makes a sound bar.
    return { time: i * minute, o: 104.5, h: highs[i] ?? 104.75, l: Math.min(lows[i] ?? 104.25, c), c, v: 1 };
  });
}

// The base shape has a high of 108 at bar 6, a low of 104 at bar 8 and a high of 107 at bar 10. A
// close of 103.75 goes through that low and votes -1; a close of 104 only touches it and votes
// -0.5. The `changes` replace or add highs by their place.
test.each<[string, Record<number, number>, number, number | undefined]>([
  ['a lower high, closed through', {}, 103.75, -1],
  ['a lower high, not closed through', {}, 104, -0.5],
  ['an equal high', { 10: 108 }, 104, -0.5],
  ['a higher high', { 10: 108.25 }, 104, undefined],
  ['passed later by a tick', { 13: 108.25 }, 104, undefined],
  ['reached later within a tick', { 13: 108.2 }, 104, -0.5],
])('a failed swing: %s', (_, changes, close, vote) => {
  const bars = swings(15, { 2: 105, 6: 108, 10: 107, ...changes }, { 8: 104 }, close);
  const found = failedSwingExtremes(bars).filter(({ field }) => field === 'h');
  expect(found.map(signal => signal.vote)).toEqual(vote === undefined ? [] : [vote]);
  if (!vote) return;
  // An upward structure vote of 1 is halved by the weaker signal and reversed by the full one. At
  // 108.25, a quarter point above the failed high, it is left as it was.
  expect(structureFailureVote(1, found, 108.2)).toBe(vote === -1 ? -1 : 0.5);
  expect(structureFailureVote(1, found, 108.25)).toBe(1);
});

/** A rise from 100 to 200 whose top is confirmed at the 12th bar, then the given closes. */
function retracement(...closes: number[]): Bar[] {
  const rise = [110, 104, 101, 110, 130, 150, 170, 185, 198, 185, 180];
  let before = 112;
  // Each bar opens at the previous close. The extremes are set by hand at bars 2 and 8, so the
  // swing is exactly 100 to 200 whatever closes follow.
  return [...rise, ...closes].map((c, index) => {
    const o = before;
    before = c;
    const h = index === 8 ? 200 : Math.max(o, c) + 0.5;
    const l = index === 2 ? 100 : Math.min(o, c) - 0.5;
    return { time: index * minute, o, h, l, c, v: 1 };
  });
}

// Down from 200, the 38.2 % level is 200 - 38.2 = 161.8. A close of 165 is therefore above it and
// 158 below: one close below is pending, a second makes the loss, and a return to 165 votes
// upwards in either case.
test.each<[string, number[], string, number]>([
  ['crossed on the last bar', [179, 165, 158], 'pending', 0],
  ['held below for two closes', [179, 165, 158, 158], 'lost-support', -0.8],
  ['came back at once', [179, 165, 158, 165], 'failed-cross', 0.65],
  ['lost after two closes', [179, 165, 158, 158, 165], 'failed-hold', 0.75],
])('the 38.2 % level: %s', (_, closes, state, vote) => {
  const options = { tickSize: 0.25, intervalMs: minute, direction: 1 };
  const level = analyzeFibonacciRetracement(retracement(...closes), options).levels?.[1];
  expect(level).toMatchObject({ ratio: 0.382, label: 'Fibo 38,2 %', state });
  expect(level?.vote).toBeCloseTo(vote);
});

test('a gap in the reactions or an unknown end leaves no Fibonacci vote', () => {
  const bars = retracement(179, 165, 158, 158);
  // Every bar from place 13 on moves one minute later, which opens a hole just before the last two
  // closes.
  const gap = bars.map((bar, index) => (index > 12 ? { ...bar, time: bar.time + minute } : bar));
  const read = (list: Bar[], options = {}) =>
    analyzeFibonacciRetracement(list, { intervalMs: minute, ...options });
  expect(read(gap)).toMatchObject({ available: false, reasons: [expect.stringContaining('interruption')] });
  expect(read(gap).vote).toBeUndefined();
  // These bars carry no end time, and an interval of 0 cannot supply one, so nothing shows what
  // was known at the reading time.
  expect(read(bars, { intervalMs: 0, asOf: 1e12 }).available).toBe(false);
  expect(read(bars.slice(0, 8)).available).toBe(false);
});

test('the daily level is held, broken or out of reach', () => {
  const day: Bar = { time: 0, o: 40, h: 161.8, l: 0, c: 150, hTime: 0, lTime: 0 };
  // Measured down from the high, the level is 161.8 - 99.9924 = 61.8076.
  const level = 161.8 - 161.8 * 0.618;
  const now = 22 * minute;
  const read = (closes: number[], price: number) => {
    let before = level + 2;
    const closed = closes.map((c, index) => {
      const o = before;
      before = c;
      // Counting back from `now` makes the last closed bar end exactly at the reading time,
      // whatever the number of closes.
      const time = now - (closes.length - index) * minute;
      return { time, endTime: time + minute, o, h: Math.max(o, c) + 0.25, l: Math.min(o, c) - 0.25, c, v: 1 };
    });
    return dailyFibonacciReaction(day, { closed }, { now, price, tickSize: 0.25 });
  };
  // One point above the level is still near enough; the next case, at 1.25 points, is not.
  expect(read([level + 2, level + 2], level + 1)).toMatchObject({ status: 'approaching', side: -1 });
  expect(read([level + 2, level + 2], level + 1.25)).toBeUndefined();
  // Two closes below confirm the break, whereas one close below followed by one above counts as
  // held.
  expect(read([level + 2, level - 1, level - 1], level - 0.5)).toMatchObject({
    status: 'broken',
    confirmed: true,
  });
  expect(read([level + 2, level - 1, level + 1], level + 0.5)).toMatchObject({ status: 'held', side: -1 });
  // Without closed bars the price alone can only test the level, and that reading lasts one
  // minute.
  expect(read([], level)).toMatchObject({ status: 'testing', expiresAt: now + minute });
});

test('a broken swing is retested once and forgotten after twelve bars', () => {
  // The third bar, with its high of 105, stands above two bars on either side and is the swing to
  // break.
  const before: Prices[] = [100, 101, 105, 101, 100].map(h => [h - 2, h, h - 3, h - 1]);
  const read = (...after: Prices[]) => marketSetupHistory(barsOf([...before, ...after])).breakout;
  const through: Prices = [100, 107, 99, 106];
  const beyond: Prices = [106, 108, 105.5, 107];
  // A close at 105 equals the level and does not break it, although the high reached 106.
  expect(read([100, 106, 99, 105])).toBeUndefined();
  expect(read(through)).toMatchObject({ direction: 1, level: 105, breakIndex: 5 });
  // All three retests dip to 104 and differ in their close: 105 is not yet a retest, 106 is one,
  // and 104.75 falls back under the level and ends the breakout.
  expect(read(through, [106, 107, 104, 105])?.retestIndex).toBeUndefined();
  expect(read(through, [106, 107, 104, 106])).toMatchObject({ retestIndex: 6 });
  expect(read(through, [106, 107, 104, 104.75])).toBeUndefined();
  // Twelve bars after the break it still stands; the thirteenth removes it.
  expect(read(through, ...Array(12).fill(beyond))).toBeDefined();
  expect(read(through, ...Array(13).fill(beyond))).toBeUndefined();
});

test('the newer of two equally close gaps is read, and the forming bar fills gaps', () => {
  const history = marketSetupHistory([]);
  const gap = { index: 1, time: 1, low: 100, high: 102, bullish: true };
  // At a price of 104 both gaps are 2 points away, 102 below and 106 above, so only their times
  // can decide.
  const both = { ...history, fvg: [gap, { ...gap, time: 2, low: 106, high: 108 }] };
  expect(marketSetups(both, undefined, 104).fvg?.time).toBe(2);
  // This bar spans 106 to 109 and so covers the whole upper gap, which leaves the older one
  // although the price is far from it.
  const current: Bar = { time: 3, o: 107, h: 109, l: 106, c: 107 };
  expect(marketSetups(both, current, 107).fvg?.time).toBe(1);
});

test('averages cross only beyond their rounding and with enough bars', () => {
  const closed = barsOf(Array.from({ length: 20 }, (): Prices => [100, 101, 99, 100]));
  const sma = (length: number, price: number) => ({
    family: 'SMA' as const,
    label: '',
    price,
    length,
    field: 'c' as const,
  });
  const analysis = { smas: [sma(10, 100), sma(20, 100)], emas: new Map(), previousEmas: new Map() };
  // With a last close of 101, the mean of 10 closes is 100.1 and that of 20 is 100.05, so the
  // short one is above. An excess of 1e-7 parts them by only 5e-9, which must not count.
  const read = (close: number, time: number) => {
    const current: Bar = { time: 20 * minute, o: 100, h: 200, l: 50, c: close };
    return averageCrossingsForFrame('1m', { closed, current }, analysis, time).map(
      ({ direction }) => direction,
    );
  };
  expect(read(101, 20 * minute)).toEqual([1]);
  expect(read(100 + 1e-7, 20 * minute)).toEqual([]);
  // Minute 21 is the end of the current bar, and at that time it no longer gives a crossing.
  expect(read(101, 21 * minute)).toEqual([]);
});

test('the stretch has a threshold from the 520th bar on and is read once a bar', () => {
  const bars = randomBars(640, { seed: 5 });
  expect(marketStretch({ closed: bars.slice(0, 19) })).toEqual({ samples: 0 });
  // A score needs 20 bars, and the samples are the scores before the newest one: 519 bars give
  // 499, and 520 give the 500 that the threshold requires.
  expect(marketStretch({ closed: bars.slice(0, 519) })).toMatchObject({ samples: 499, threshold: undefined });
  const source = { closed: bars.slice(0, 520) };
  const reading = marketStretch(source);
  expect(reading.samples).toBe(500);
  // Identity, not equality: a second call on an unchanged source must return the stored object.
  expect(marketStretch(source)).toBe(reading);

  // The 5th percentile by plain sorting.
  const scores = Array.from(
    { length: 500 },
    (_, i) => marketStretch({ closed: bars.slice(0, 20 + i) }).score!,
  );
  // Place 24 is the 25th smallest of 500 scores, which is 5 %.
  expect(reading.threshold).toBe(scores.sort((a, b) => a - b)[24]);
  // The array grows in place, so the stored reading must give way when the last bar changes.
  source.closed.push(bars[520]);
  expect(marketStretch(source).bar).toBe(bars[520]);
});

test('after a weekend the channel goes on by whole candles', () => {
  // The two offsets differ because the clocks changed over that weekend.
  const sunday = Date.parse('2026-03-08T18:00-04:00');
  const friday = Date.parse('2026-03-06T17:00-05:00');
  const bars = Array.from({ length: 20 }, (_, index): Bar => {
    const c = 100 + index;
    return { time: index < 19 ? friday - (19 - index) * minute : sunday, o: c, h: c + 1, l: c - 1, c };
  });
  // Counted in clock minutes, the weekend would carry the rising channel far beyond the last close
  // of 119; the expected middles stay beside it.
  const middleAt = (time: number) => commentaryPriceLevels(priceChannel(bars), [], 120, time).channel?.middle;
  expect(middleAt(sunday + minute / 2)).toBeCloseTo(119.5, 9);
  expect(middleAt(sunday + 1.5 * minute)).toBeCloseTo(120, 9);
});

test('a price within half a tick is on its trend line', () => {
  const [first, second] = barsOf([
    [100, 101, 99, 100],
    [100, 101, 99, 100],
  ]);
  const line = (field: 'h' | 'l', price: number) => ({
    field,
    first,
    second,
    direction: 0,
    // These stubs ignore the time they are asked for, so each line is simply a constant price.
    wayTo: () => 1,
    priceAt: () => price,
  });
  const read = (high: number, low: number, price: number) =>
    trendLineAnalysis([line('h', high), line('l', low)], price, 2 * minute, 0.25);
  // With a tick of 0.25, a price 0.125 above the line is still on it, while a full tick above is
  // outside.
  expect(read(110, 100, 110.125)).toMatchObject({
    outside: 0,
    position: 'Prix à hauteur de la ligne des sommets',
  });
  expect(read(110, 100, 110.25)).toMatchObject({ outside: 1 });
  expect(read(110, 100, 105)?.position).toBe('Prix entre les deux lignes');
  // The line of highs lies under the line of lows here, so no side can be outside and the result
  // is `false`, not a number.
  expect(read(100, 110, 105)).toMatchObject({ outside: false, heading: 'Lignes de tendance croisées' });
});
