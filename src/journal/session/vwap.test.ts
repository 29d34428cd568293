/*
 * Checks the volume-weighted session average and the side on which a price stands, using made-up
 * minutes. The cases move the clock over a fixed series, take a minute away or spoil one, and
 * expect either an exact average or nothing at all.
 */
import { expect, test } from 'vitest';
import { testMinutes } from './minutes.fixture';
import { journalSessionVwap, readVwapBias } from './vwap';

const at = (text: string) => Date.parse(text);
const evening = testMinutes('2026-01-06T17:58-05:00', '2026-01-06T18:10-05:00', index => 21_000 + index);
/**
 * The two minutes before 18:00 belong to no open session and are dropped, so index 0 is the first
 * minute of the session.
 */
const closed = evening.filter(({ time }) => time >= at('2026-01-06T18:00-05:00'));

test('the average holds the complete minutes of the session', () => {
  const read = (clock: string) => journalSessionVwap({ closed }, at(`2026-01-06T${clock}-05:00`));
  expect(read('18:00:59')).toBeUndefined();
  const [{ h, l, c }, second] = closed;
  const first = (h + l + c) / 3;
  expect(read('18:01:30')).toMatchObject({ price: expect.closeTo(first, 8), label: 'VWAP Globex' });
  // A plain mean of the two typical prices is enough, as the minutes carry equal volume.
  expect(read('18:02')!.price).toBeCloseTo((first + (second.h + second.l + second.c) / 3) / 2, 8);
  // The minute of 18:10 is missing: for a few seconds it may be on its way.
  expect(read('18:11:02')).toEqual(read('18:10:30'));
  expect(read('18:11:02')).toBeDefined();
  // Ten seconds after its end the minute no longer counts as late but as a hole, which voids the
  // average.
  expect(read('18:11:10')).toBeUndefined();
});

test('one missing minute voids it until it is repaired', () => {
  const now = at('2026-01-06T18:05-05:00');
  const holed = closed.filter((_, index) => index !== 2);
  expect(journalSessionVwap({ closed: holed }, now)).toBeUndefined();
  // A last trade before the minute began makes its volume doubtful, so the bar is refused like a
  // missing one.
  const doubtful = closed.map((bar, index) => (index === 2 ? { ...bar, lastTrade: bar.time - 1 } : bar));
  expect(journalSessionVwap({ closed: doubtful }, now)).toBeUndefined();
  const repaired = journalSessionVwap({ closed: holed }, now, { repairedMinutes: [closed[2]] });
  expect(repaired).toEqual(journalSessionVwap({ closed }, now));
  expect(journalSessionVwap({ closed, partial: true }, now)).toBeUndefined();
});

test('a stock has the average of its own hours', () => {
  const morning = testMinutes('2026-01-07T04:00-05:00', '2026-01-07T09:35-05:00');
  const label = (clock: string, extended: boolean) =>
    journalSessionVwap({ closed: morning }, at(`2026-01-07T${clock}-05:00`), { equity: true, extended })
      ?.label;
  // The minute before 04:00 lies outside the extended hours, and 09:00 outside the regular ones.
  expect([label('03:59', true), label('04:01', true), label('09:32', false), label('09:00', false)]).toEqual([
    undefined,
    'VWAP heures étendues',
    'VWAP séance NY',
    undefined,
  ]);
});

test('within a tick the price stands on the average', () => {
  const flat = closed.map(bar => ({ ...bar, o: 100, h: 100, l: 100, c: 100 }));
  const side = (price: number) =>
    readVwapBias({ closed: flat }, at('2026-01-06T18:05-05:00'), price, 0.25)?.direction;
  // The average is 100 and the tick 0.25: a distance of exactly one tick is still neutral, two
  // ticks give a side.
  expect([99.5, 99.75, 100.25, 100.5].map(side)).toEqual([-1, 0, 0, 1]);
});
