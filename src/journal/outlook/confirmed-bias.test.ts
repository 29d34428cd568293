/*
 * Checks that the confirmed bias rests on closed bars alone and holds still between closes. Seeded
 * random series for three units feed the reader, which keeps its analysis of a unit from one call
 * to the next. Some tests therefore reuse one reader on purpose, to show that what it remembers
 * doesn't leak into a later or earlier reading.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { defaultBiasWeights } from '../analysis/bias-weights';
import { createConfirmedTradeBiasReader } from './confirmed-bias';

const start = Date.UTC(2025, 2, 4, 15);
const settings = { ...defaultBiasWeights, tickSize: 0.25 };

/** Bars without gaps of some minutes each. */
function series(minutes: number, seed: number): Bar[] {
  const length = minutes * minute;
  return randomBars(200, { seed }).map((bar, place) => ({ ...bar, time: start + place * length }));
}
const units: Record<string, Bar[]> = { '1m': series(1, 1), '5m': series(5, 2), '15m': series(15, 3) };

test('reads the same bias whether or not later bars are known', () => {
  const read = createConfirmedTradeBiasReader(settings);
  for (let at = 60; at < 200; at += 7) {
    const time = start + at * minute + 30_000;
    // A fresh reader that gets only the ended bars must agree with the reused one that is handed
    // the whole series.
    const past = createConfirmedTradeBiasReader(settings);
    const ended = (key: string) => {
      const length = Number.parseInt(key, 10) * minute;
      return (units[key] ?? []).filter(bar => bar.time + length <= time);
    };
    const bias = read(key => units[key] ?? [], time)('5m');
    expect(bias).toEqual(past(ended, time)('5m'));
    // The 1m unit closes last: at minute 67 its newest bar ends at 67, the 5m one at 65 and the
    // 15m one at 60.
    expect(bias!.confirmedAt).toBe(start + at * minute);
  }
});

test('changes its stamp only when a unit closes another bar', () => {
  const read = createConfirmedTradeBiasReader(settings);
  const closed = units['1m'].slice(0, 60);
  const end = start + 60 * minute;
  const stampAt = (time: number, bars = closed) =>
    read(key => (key === '1m' ? bars : []), time)('1m')!.closedStamp;
  expect(stampAt(end)).toBe(`1m:${end}`);
  expect(stampAt(end + 45_000)).toBe(`1m:${end}`);
  expect(stampAt(end - 1)).toBe(`1m:${end - minute}`);
  const last = { ...units['1m'][60], forming: true };
  expect(stampAt(end + 2 * minute, [...closed, last])).toBe(`1m:${end}`);
  // The bar's minute ends at 60 s, so a high stamped 61 s comes from later and the bar is passed
  // over.
  expect(stampAt(end + 2 * minute, [...closed, { ...last, forming: false, hTime: end + 61_000 }])).toBe(
    `1m:${end}`,
  );
});

test('a horizon without bars has no direction, one that no trade is made on no bias', () => {
  const horizons = createConfirmedTradeBiasReader(settings)(() => [], start);
  expect(horizons('4h')).toMatchObject({ label: 'Historique insuffisant', closedStamp: '' });
  // One check covers both fields: the expression is undefined only if neither has a value.
  expect(horizons('4h')!.direction ?? horizons('4h')!.confirmedAt).toBeUndefined();
  expect(horizons('last-24h')).toBeUndefined();
});
