/*
 * Checks which closed candle's average each displayed bar shows, and that averages kept between
 * calls equal those worked out from the whole list. The kept values belong to the `closed` array
 * itself, so the tests change that array in place and ask again. The first call fills them; later
 * calls extend them or start over, depending on what changed.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { emaSeries, smaSeries } from '../../market-time/indicators/averages';
import { minute } from '../../market-time/time/clock';
import type { Bar, BarSeries } from '../../market-time/types';
import { chartAverages } from './chart-averages';

/** Regular bars from midnight on. */
const regular = (count: number, minutes: number): Bar[] =>
  randomBars(count).map((bar, i) => ({ ...bar, time: i * minutes * minute }));

/**
 * Without a `chartKey` the chart is on the source's own unit, where places are found by opening
 * time; another key takes the way by ended candles.
 */
function lines(bars: Bar[], unit: string, source: BarSeries, families = ['SMA'], chartKey = unit) {
  return chartAverages(bars, new Map([[unit, source]]), { [unit]: families }, chartKey);
}

test('on its own unit a candle shows the average that was known when it opened', () => {
  const closed = regular(60, 1);
  const current = { ...closed[59], time: 60 * minute };
  const older = { ...closed[0], time: -minute };
  const [ten] = lines([older, ...closed, current], '1m', { closed, current, revision: 0 });
  // The older bar isn't in the source and the first closed one has none before it: two nulls. From
  // then on each bar shows the value of the candle before it.
  expect(ten.points).toEqual([null, null, ...smaSeries(closed, 10)]);
  expect(ten.price).toBe(smaSeries(closed, 10).at(-1));
});

test('another unit counts from the end of its candle', () => {
  const hours = regular(12, 60);
  const bars = regular(48, 15);
  const [ten] = lines(bars, '1h', { closed: hours, revision: 0 }, ['SMA'], '15m');
  const sma = smaSeries(hours, 10);
  // The tenth hour ends at minute 600, when bar 40 opens; four quarter-hours later the eleventh
  // has ended too.
  expect(ten.points.slice(38)).toEqual([
    null,
    null,
    sma[9],
    sma[9],
    sma[9],
    sma[9],
    sma[10],
    sma[10],
    sma[10],
    sma[10],
  ]);
  expect(lines(bars.slice(0, 40), '1h', { closed: hours, revision: 0 }, ['SMA'], '15m')).toEqual([]);
});

test('averages that grow with their list are those of the whole list', () => {
  const history = regular(900, 1);
  const source: BarSeries = { closed: history.slice(0, 400), revision: 0 };
  const last = () => {
    const bars = [...source.closed.slice(-2), { ...history[0], time: 1000 * minute }];
    // The spread copies the object but keeps the same `closed` array, without which nothing would
    // be reused.
    const found = lines(bars, '1m', { ...source, current: bars[2] }, ['EMA', 'SMA']);
    return found.map(({ price }) => price);
  };
  const expected = () =>
    [emaSeries, smaSeries].flatMap(series =>
      ([[10], [20], [35], [50], [100], [200, 'h'], [200], [200, 'l']] as const).map(([length, field]) =>
        series(source.closed, length, field).at(-1),
      ),
    );
  expect(last()).toEqual(expected());
  for (const next of history.slice(400, 500)) source.closed.push(next);
  expect(last()).toEqual(expected());
  source.closed.push(history[500]);
  // The length is 500 again, as at the last call, but the first candle differs, so the averages
  // start over.
  source.closed.shift();
  expect(last()).toEqual(expected());
  source.closed[100] = { ...source.closed[100], c: 1 };
  source.closed[450] = { ...source.closed[450], c: 1 };
  // Both ends and the length are unchanged, so only the revision tells of the replaced candles.
  // Number 450 is the oldest of the last 50 and so counts in the SMA 50.
  source.revision++;
  expect(last()).toEqual(expected());
});

test('names and styles', () => {
  const closed = regular(300, 60);
  const all = lines(closed, '1h', { closed, revision: 0 }, ['EMA', 'High / Low', 'SMA']);
  // Two families of eight averages each; 'High / Low' is no average family and is passed over.
  expect(all).toHaveLength(16);
  expect(all[1]).toMatchObject({
    label: 'EMA 20 · 1 h',
    tag: 'EMA20 1h',
    dash: [4, 3],
    averageKey: '1h:EMA:20:c',
  });
  expect(all[13]).toMatchObject({ label: 'SMA 200 High · 1 h', tag: 'SMA200H 1h', color: '#f07e90' });
  expect(all[13].dash).toBeUndefined();
  const spoken = chartAverages(closed, new Map([['1h', { closed }]]), { '1h': ['EMA', 'SMA'] }, '1h', {
    SMA: new Set([50, 200]),
  });
  // EMA has no spoken periods and drops out, as do the 200 averages of high and low.
  expect(spoken.map(({ averageKey }) => averageKey)).toEqual(['1h:SMA:50:c', '1h:SMA:200:c']);
});
