/*
 * Runs the squeeze risk on made-up one-minute bars, long enough to be calibrated or too short, and
 * checks which refusal each unusable input gets. The Wilson interval behind the frequency is
 * checked on its own at its extremes.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../types';
import { squeezeRisk, wilsonInterval } from './squeeze-risk';

const start = Date.UTC(2025, 2, 3, 17);

/** A calm market that jumps by 20 points for one minute in every hour. */
function calmMinutes(count: number): Bar[] {
  return Array.from({ length: count }, (_, index) => {
    const c = 100 + (index % 2);
    return { time: start + index * 60_000, o: c, h: index % 60 === 59 ? c + 20 : c + 2, l: c - 2, c };
  });
}

test('the frequency counts past moments that do not overlap, from the same part of the day', () => {
  // The 50 extra minutes put the last jump 50 bars before the end, so the 40 bars behind the
  // current reading are calm.
  const bars = calmMinutes(60 * 24 * 9 + 50);
  const reading = squeezeRisk(bars, 10, 2);
  if (!reading.ready || !reading.calibrated) throw new Error(reading.text);
  // The slot of two hours a day has room for eleven windows of eleven minutes.
  expect(reading.n).toBeLessThanOrEqual(10 * 11);
  expect(reading.hits).toBeGreaterThan(0);
  expect(reading.frequency).toBe(reading.hits / reading.n);
  expect(reading.interval.low).toBeLessThan(reading.frequency);
  expect(reading.text).toMatch(
    /^Calme avant la tempête · horizon 10 min · compression forte · seuil de mouvement [\d,]+ pts \(2 ATR 20\) · seuil atteint dans \d+,\d\d % des \d+ cas/,
  );
});

test('what can not be measured is said', () => {
  // At most five windows of eleven minutes start between bar 39 and bar 89, far below the 30 cases
  // that a frequency needs.
  const bars = calmMinutes(100);
  expect(squeezeRisk(bars)).toMatchObject({ ready: true, calibrated: false, compression: 'forte' });
  expect(squeezeRisk(bars, 0.5).text).toContain('sous la minute');
  for (const [horizon, multiple] of [[10_081], [1.5], [Number.NaN], [10, 0.4]])
    expect(squeezeRisk(bars, horizon, multiple).text).toContain('Horizon automatique indisponible');
  // The 19 bars after the gap form a run of 18 steps, and 39 are required.
  const gap = bars.toSpliced(80, 1);
  expect(squeezeRisk(gap).text).toContain('continues requises');
  expect(squeezeRisk([]).ready).toBe(false);
  // Without any range the average range is zero, and moves could not be expressed in multiples of
  // it.
  const flat = bars.map(({ time }) => ({ time, o: 1, h: 1, l: 1, c: 1 }));
  expect(squeezeRisk(flat).text).toBe('Compression non mesurable sur les données disponibles.');
});

test('the Wilson interval reaches the ends exactly', () => {
  expect(wilsonInterval(0, 30)?.low).toBe(0);
  expect(wilsonInterval(30, 30)?.high).toBe(1);
  // When every case is a win the formula shrinks to n / (n + z²), here 25 / 28.8416.
  expect(wilsonInterval(25, 25)?.low).toBeCloseTo(0.8668, 4);
  expect(wilsonInterval(0, 0)).toBeUndefined();
});
