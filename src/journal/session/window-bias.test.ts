/*
 * Checks which session windows are active at a time, how their minutes become votes and how votes
 * become points. Most cases call assessSessionBias with made-up minutes and a New York clock time;
 * the contribution is tested with bare limits and votes. The reader gets its own cases, since it
 * must return the same object while nothing has changed and still notice a bar altered in place or
 * a minute that fails to arrive.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import { defaultSessionBias } from '../analysis/bias-weights';
import { testMinutes } from './minutes.fixture';
import type { SessionWindowReading } from './types';
import { assessSessionBias, createSessionBiasReader, sessionBiasContribution } from './window-bias';

const at = (text: string) => Date.parse(text);
/**
 * Without bars the active windows are still listed with their limits, which is all that some tests
 * need.
 */
const assess = (clock: string, closed: Bar[] = []) =>
  assessSessionBias({ closed }, at(clock), { tickSize: 0.25 });

test.each([
  ['2026-01-07T09:45-05:00', ['Open NY 09:30–10:00 NY 38']],
  // A holiday has no opening and no closing window.
  ['2026-01-19T09:45-05:00', ['NY / London 09:30–11:30 NY 20']],
  ['2026-01-19T15:55-05:00', ['NY Power Hour 15:00–16:00 NY 16']],
  ['2026-01-07T15:55-05:00', ['NY Power Hour 15:00–16:00 NY 16', 'NY MOC 15:50–16:00 NY 34']],
  ['2026-11-27T12:55-05:00', ['NY Midtime 11:30–13:00 NY 8', 'NY MOC 12:50–13:00 NY 34']],
  ['2026-11-27T15:55-05:00', ['NY Power Hour 15:00–16:00 NY 16']],
  ['2026-01-07T03:10-05:00', ['Open Europe 03:00–03:30 NY 32']],
  // New York is on summer time, London isn't yet.
  ['2026-03-11T03:10-04:00', ['Europe Session 03:00–07:00 NY 16']],
  ['2026-03-11T04:10-04:00', ['Open Europe 04:00–04:30 NY 32']],
  ['2026-01-11T18:05-05:00', ['Open Globex 18:00–18:15 NY 21']],
])('the windows at %s are %s', (clock, windows) => {
  expect(assess(clock)!.rows.map(row => `${row.label} ${row.window} ${row.limit}`)).toEqual(windows);
});

test('a rising opening that holds votes fully, once three whole minutes are known', () => {
  // Index 30 is the minute of 09:30. Before it the price is flat, then it gains 4 points a minute,
  // so three minutes make a change of 12.
  const bars = testMinutes('2026-01-07T09:00-05:00', '2026-01-07T10:00-05:00', index =>
    index < 30 ? 21_000 : 21_000 + 4 * (index - 29),
  );
  const read = (clock: string, closed = bars) => assess(`2026-01-07T${clock}-05:00`, closed)!.rows[0];
  // One second before 09:33 the third minute is still running and isn't counted.
  expect([read('09:32:59').sample, read('09:32:59').vote]).toEqual([2, undefined]);
  expect(read('09:33')).toMatchObject({ sample: 3, open: 21_000, change: 12, holding: false });
  expect(read('09:45')).toMatchObject({ holding: true, fading: false, volumeRatio: 1 });
  // Fifteen minutes of 4 points each make the move of 60 in this fraction.
  expect(read('09:45').vote).toBeCloseTo(0.9 * (0.65 + (0.35 * 60) / 61), 10);

  // Nothing after the clock counts, and a doubtful first minute voids the window.
  const past = bars.filter(({ time }) => time < at('2026-01-07T09:45-05:00'));
  expect(read('09:45', past)).toEqual(read('09:45'));
  // Index 30 opens the window; without a reliable first minute there is no open to measure from.
  const partial = bars.map((bar, index) => (index === 30 ? { ...bar, partial: true } : bar));
  expect(read('09:45', partial)).toMatchObject({ sample: 0 });
  // Lively trading never makes more than a whole vote.
  const lively = bars.map((bar, index) => ({ ...bar, l: bar.o, h: bar.c, v: index > 41 ? 900 : 100 }));
  expect(read('09:45', lively).vote).toBe(1);
});

test('active windows share the largest limit, less of it for a longer horizon', () => {
  const row = (limit: number, vote?: number) => ({ limit, vote }) as SessionWindowReading;
  const points = (minutes: number, ...rows: SessionWindowReading[]) =>
    sessionBiasContribution({ rows }, minutes)!.points;
  // The limits add up to 50 and the largest is 34, so each is scaled by 34 / 50 = 0.68: 10.88 +
  // 23.12 = 34.
  expect(points(15, row(16, 1), row(34, 1))).toBeCloseTo(34, 10);
  // At 120 minutes the share is 0.6, which leaves 20.4 of the 34 points.
  expect(points(120, row(16, 1), row(34, 1))).toBeCloseTo(20.4, 10);
  // A window without a vote counts with limit 0, so it takes nothing from the others: 0.5 of 16 is
  // 8.
  expect(points(15, row(16, 0.5), row(34), row(0, 1))).toBeCloseTo(8, 10);
  // No window votes, so the sum of the limits is 0 and the scale is set to 0 instead of dividing
  // by it.
  expect(sessionBiasContribution({ rows: [row(34)] })).toMatchObject({ active: false, points: 0 });
});

test('Asia and Europe are compared around the New York opening', () => {
  const bars = testMinutes('2026-01-06T20:00-05:00', '2026-01-07T09:45-05:00', index => 21_000 + index / 4);
  const sequence = (clock: string, closed = bars) => assess(`2026-01-07T${clock}-05:00`, closed)!.sequence;
  expect(sequence('08:59')).toBeUndefined();
  // At 09:30:30 the opening minute is still running, so its price is withheld until 09:31. The
  // 89.75 points are 359 steps of a quarter.
  expect(sequence('09:30:30')).toMatchObject({ side: 1, asiaChange: 89.75, open: undefined });
  const { open, level } = sequence('09:31')!;
  // Index 810 is 13 and a half hours after 20:00, the minute of 09:30. After a common rise the
  // level lies 0.1 per cent below the open.
  expect([open, level]).toEqual([bars[810].o, bars[810].o * 0.999]);
  // Without the first minute of the evening the comparison is void.
  expect(sequence('09:31', bars.slice(1))).toBeUndefined();
});

test('a reader reads again only with another minute, another bar or other settings', () => {
  const closed = testMinutes('2026-01-07T09:30-05:00', '2026-01-07T09:40-05:00', index => 21_000 + index);
  const read = createSessionBiasReader();
  const now = at('2026-01-07T09:40-05:00');
  const options = { tickSize: 0.25, settings: defaultSessionBias };
  const first = read({ closed }, now, options);
  // The source object is a new one in each call; the list of bars, its last values and the minute
  // are what count.
  expect(read({ closed }, now + 59_999, options)).toBe(first);
  // The list and its length stay the same here, so only the values of the last bar in the key can
  // reveal the change. Its close goes from 21,009 to 21,014.
  Object.assign(closed.at(-1)!, { h: 21_020, c: 21_014 });
  const second = read({ closed }, now, options);
  expect(second!.rows[0].change).toBe(first!.rows[0].change! + 5);
  expect(
    read({ closed }, now, { ...options, settings: { ...defaultSessionBias, enabled: false } }),
  ).toBeUndefined();
});

test('an archive tells its own years only', () => {
  const swings = [
    [20, 4, 1],
    [10, 10, 10],
  ] as const;
  const year = (through: string) => ({
    through,
    sessions: { 'Open NY': [0.02, 0.4, 240, [], [], '09:31', '09:44', swings] as const },
    patterns: {},
  });
  // January lies before the end of the archive, so the running year is not used: the latest year
  // allowed is 2025, and 2024 is the newest one held up to then. In July the end has passed and
  // 2026 may be read.
  const archive = { end: at('2026-06-30'), byYear: { 2024: year('2024-12-31'), 2026: year('2026-06-30') } };
  const through = (clock: string, nq = true) =>
    assessSessionBias({ closed: [] }, at(clock), { tickSize: 0.25, nq, archive })!.rows[0].history?.through;
  expect(through('2026-01-07T09:45-05:00')).toBe('2024-12-31');
  expect(through('2026-07-07T09:45-04:00')).toBe('2026-06-30');
  expect(through('2026-07-07T09:45-04:00', false)).toBeUndefined();
});

test('a window keeps its vote while the minute that has just ended is on its way, and no longer', () => {
  // The last bar is the one of 09:42, so the minute that ends at 09:44 never arrives.
  const closed = testMinutes('2026-01-07T09:00-05:00', '2026-01-07T09:43-05:00', index => 21_000 + 4 * index);
  const read = createSessionBiasReader();
  const vote = (clock: string) =>
    read({ closed }, at(`2026-01-07T${clock}-05:00`), { tickSize: 0.25 })!.rows[0].vote;
  const before = vote('09:43:59');
  expect(before).toBeGreaterThan(0);
  // Both calls fall into the same minute with the same bars. The reader reads again only because
  // its key also holds the time through which minutes are expected, which moves on once the wait
  // is over.
  expect([vote('09:44:01'), vote('09:44:10')]).toEqual([before, undefined]);
});
