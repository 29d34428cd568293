/*
 * Checks the grades of a bias and how often they came true in past bars. The history tests use an
 * artificial market that rises one point a minute, so its outcomes can be counted by hand. Results
 * are remembered by list of closed bars, which is why one test copies that list and another lets
 * it grow.
 */
import { expect, test } from 'vitest';
import type { TrendReading } from '../../market-time/indicators/average-trend';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { completeWindow, gradeBias, historicalResults } from './trade-report';

const trend = (direction: TrendReading['direction'], strength: TrendReading['strength'] = 'Strong') => ({
  direction,
  strength,
});

// A position of 20 still counts as extreme, while 41 just misses the bearish limit of 40. An
// opposing structure turns the grade into a range; a mixed one only weakens it.
test.each([
  [trend('Bull'), trend('Range'), 95, 'Bull', 'Range'],
  [trend('Bull'), trend('Bull'), 65, 'Mixte', 'Haussier · Faible'],
  [trend('Bull'), trend('Bull'), 85, 'Bull', 'Haussier · Fort'],
  [trend('Bull'), trend('Bull', 'Normal'), 85, 'Bull', 'Haussier · Modéré'],
  [trend('Bull'), trend('Bull'), 85, 'Bear', 'Range'],
  [trend('Bear'), trend('Bear'), 20, 'Bear', 'Baissier · Fort'],
  [trend('Bear'), trend('Bear'), 41, 'Bear', 'Range'],
  [trend('Bear'), null, 20, 'Bear', undefined],
] as const)('grade %#', (sma, ema, position, structure, grade) => {
  expect(gradeBias(sma, ema, position, structure)).toBe(grade);
});

/** Minutes that rise by a point each, with the five-minute bars over them. */
function risingMarket(count: number) {
  const minutes: Bar[] = Array.from({ length: count }, (_, i) => {
    const o = 1000 + i;
    return { time: i * minute, o, h: o + 1, l: o, c: o + 1 };
  });
  const closed: Bar[] = [];
  // Only full groups of five become bars. As prices only rise, the last close is also the high and
  // the first low the low.
  for (let i = 0; i + 5 <= count; i += 5) {
    const c = minutes[i + 4].c;
    closed.push({ time: minutes[i].time, o: minutes[i].o, h: c, l: minutes[i].l, c });
  }
  return { minutes, closed };
}
const horizon = { minutes: 15, interval: 5 };

test('observations never overlap and need every minute on both sides', () => {
  const { minutes, closed } = risingMarket(600);
  // Bars 54 to 116 have a known future of 15 minutes: every third one is observed.
  expect([...historicalResults(closed, minutes, horizon)]).toEqual([
    ['Haussier · Faible', { n: 21, successes: 21 }],
  ]);
  // Without minute 400 the observation starting at 395 fails, and so do the next ones until 420,
  // whose past begins at 405. That leaves 8 before the gap and 12 after it.
  const gap = minutes.filter(({ time }) => time !== 400 * minute);
  expect(historicalResults([...closed], gap, horizon).get('Haussier · Faible')?.n).toBeLessThan(21);
  // Ten entries from index 395 now span ten minutes instead of nine, which reveals the gap.
  expect(completeWindow(gap, 395, 10)).toBeUndefined();
  expect(completeWindow(minutes, 395, 10)).toEqual({ h: 1405, l: 1395, c: 1405 });
  expect(completeWindow(minutes, 595, 10)).toBeUndefined();
});

test('a history that grows in place gives the same as one read at once', () => {
  const whole = risingMarket(600);
  const minutes: Bar[] = [];
  const closed: Bar[] = [];
  for (const bar of whole.minutes) {
    minutes.push(bar);
    // Reuses the bar objects and adds each one after its fifth minute, since a walk resumes only
    // if its last known bars are still the same objects.
    if (minutes.length % 5 === 0) closed.push(whole.closed[closed.length]);
    historicalResults(closed, minutes, horizon);
  }
  const grown = historicalResults(closed, minutes, horizon);
  // The whole lists have no earlier walk, so they are read from the start.
  expect([...grown]).toEqual([...historicalResults(whole.closed, whole.minutes, horizon)]);
});
