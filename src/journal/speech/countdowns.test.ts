/*
 * Checks which events get a spoken countdown and how its French sentence turns out, on a clock
 * fixed at 8:29:15 in New York.
 */
import { expect, test } from 'vitest';
import { createCountdowns } from './countdowns';

const now = Date.parse('2026-03-06T08:29:15-05:00');
const at = (seconds: number, title: string) => ({ time: now + seconds * 1000, title, currency: 'USD' });

// The window is 60 seconds, so 61 is too far off; 0.4 is rounded up to 1, and from 55 on it is a
// minute.
test.each([
  [45, 'Dans 45 secondes. CPI. À 8 h 30, heure de New York.'],
  [0.4, 'Dans 1 seconde. CPI. À 8 h 29, heure de New York.'],
  [55, 'Dans une minute. CPI. À 8 h 30, heure de New York.'],
  [61, undefined],
  [0, undefined],
])('an event in %s seconds', (seconds, sentence) => {
  const countdowns = createCountdowns();
  countdowns.check({ time: now, replay: false, events: [at(seconds, 'CPI')] });
  expect(countdowns.take()).toBe(sentence && `Annonce économique. ${sentence}`);
});

test('events of one time are said together, each once, and none that has come meanwhile', () => {
  const countdowns = createCountdowns();
  // PMI is past by the second check, and the CAD event only repeats a title that the set already
  // holds.
  const events = [at(45, 'CPI'), at(45, 'Core CPI'), { ...at(45, 'CPI'), currency: 'CAD' }, at(5, 'PMI')];
  const check = (time: number, replay = false) => countdowns.check({ time, replay, events });
  check(now);
  check(now + 10_000);
  expect(countdowns.take()).toBe(
    'Annonce économique. Dans 35 secondes. CPI. Core CPI. À 8 h 30, heure de New York.',
  );
  check(now + 11_000);
  expect(countdowns.waiting).toBe(false);
  // Going over to replay forgets what was announced, so the events count again: 45 - 12 = 33.
  check(now + 12_000, true);
  expect(countdowns.take()).toMatch(/^Replay\. Annonce économique\. Dans 33 secondes/);
});
