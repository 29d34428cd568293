/*
 * Checks which opening counts at a time and how its gap is measured and filled from one-minute
 * bars. The first tests call openingWindow alone. The later ones build lists of bars and hand them
 * to readJournalOpeningGap, mostly through a helper that sets the clock in minutes after the 09:30
 * opening. Expectations match parts of the result, so a field that isn't listed isn't checked.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import { minuteLength } from './minutes';
import { testMinutes } from './minutes.fixture';
import { readJournalOpeningGap } from './opening-gap';
import { openingWindow } from './regular-session';

/**
 * The texts carry their own offset, so the results don't depend on the time zone of the machine.
 * The offset of five hours fits because these dates lie outside daylight saving time.
 */
const at = (text: string) => Date.parse(text);

// A row gives the present time, the opening that counts, its start and the previous close. At
// 08:00 New York hasn't opened, so the evening's opening at 18:00 counts. At 16:30 New York has
// closed but still counts, because for futures its end isn't compared with the present.
test.each([
  ['2026-01-07T08:00-05:00', 'globex', '2026-01-06T18:00-05:00', '2026-01-06T17:00-05:00'],
  ['2026-01-07T10:00-05:00', 'ny', '2026-01-07T09:30-05:00', '2026-01-06T16:00-05:00'],
  ['2026-01-07T16:30-05:00', 'ny', '2026-01-07T09:30-05:00', '2026-01-06T16:00-05:00'],
  ['2026-01-11T19:00-05:00', 'globex', '2026-01-11T18:00-05:00', '2026-01-09T17:00-05:00'],
  // After a holiday on Monday, and after a shortened Friday.
  ['2026-01-20T10:00-05:00', 'ny', '2026-01-20T09:30-05:00', '2026-01-16T16:00-05:00'],
  ['2026-11-30T10:00-05:00', 'ny', '2026-11-30T09:30-05:00', '2026-11-27T13:00-05:00'],
  // On a holiday the night's opening counts all day.
  ['2026-01-19T10:00-05:00', 'globex', '2026-01-18T18:00-05:00', '2026-01-16T17:00-05:00'],
])('at %s the opening of %s counts', (now, opening, start, previousClose) => {
  expect(openingWindow(at(now), {})).toMatchObject({
    opening,
    start: at(start),
    previousCloseAt: at(previousClose),
  });
});

test('nothing opens in the pause, and a stock has its own hours', () => {
  expect(openingWindow(at('2026-01-07T17:30-05:00'), {})).toBeUndefined();
  expect(openingWindow(at('2026-01-07T08:00-05:00'), { equity: true })).toBeUndefined();
  // Hours are minutes after midnight in New York: the first day runs from 09:30 to 12:00, the
  // second from 10:00 to 16:00. Both the late opening and the early close must therefore come from
  // this list and not from the usual hours.
  const regularHours = { '20260106': [[570, 720]], '20260107': [[600, 960]] };
  expect(openingWindow(at('2026-01-07T10:30-05:00'), { equity: true, regularHours })).toMatchObject({
    start: at('2026-01-07T10:00-05:00'),
    previousCloseAt: at('2026-01-06T12:00-05:00'),
  });
});

/**
 * The bar that starts at 15:59 matters most: its close of 21,000 is the previous close in the
 * tests of a New York morning.
 */
const previous = testMinutes('2026-01-06T15:50-05:00', '2026-01-06T16:00-05:00', () => 21_000);
const open = at('2026-01-07T09:30-05:00');

/** The bars of a morning that opens 10 points above the close, with the lows of its minutes. */
function morning(lows: readonly number[], more: Partial<Bar> = {}): { closed: Bar[] } {
  // With an opening above the close, the fill is measured on the lows, so the constant highs have
  // no influence.
  const bars = lows.map((l, index) => ({
    time: open + index * minuteLength,
    o: 21_010,
    h: 21_012,
    l,
    c: 21_010,
    ...more,
  }));
  return { closed: [...previous, ...bars] };
}
/**
 * A fraction of a minute puts the present inside a forming bar. The quote gets the present time,
 * so it counts as live.
 */
const read = (source: Parameters<typeof readJournalOpeningGap>[0], minutes: number, price?: number) => {
  const now = open + minutes * minuteLength;
  const quote = price === undefined ? undefined : { price, time: now };
  return readJournalOpeningGap(source, now, { tickSize: 0.25, quote });
};

test('a gap is filled minute by minute, and only by what is known', () => {
  const source = morning([21_008, 21_006, 21_000.25, 21_000]);
  expect(read(source, 1)).toMatchObject({ change: 10, direction: 1, covered: 2, status: 'partial' });
  // The second minute isn't over: its low is still unknown.
  expect(read(source, 1.9)).toMatchObject({ covered: 2 });
  // The low of 21,006 gives 21,010 - 21,006 = 4 points, and 6 of the 10 remain. Without a quote
  // nothing is live, so no progress is reported even right after a step.
  expect(read(source, 2)).toMatchObject({ covered: 4, remaining: 6, inProgress: false });
  expect(read(source, 3)).toMatchObject({ covered: 9.75, status: 'partial' });
  expect(read(source, 4)).toMatchObject({ covered: 10, remaining: 0, status: 'filled' });
});

test('a live price goes on filling; without a deeper one the progress ends after five minutes', () => {
  const source = morning([21_008, 21_010, 21_010, 21_010, 21_010, 21_010, 21_010]);
  // The live price lies 5 points under the opening, deeper than the 2 points of the first low, and
  // so sets a new depth.
  expect(read(source, 2, 21_005)).toMatchObject({ covered: 5, inProgress: true });
  // The last step dates from the end of the first minute. Five minutes later is still within the
  // limit, six minutes later isn't.
  expect(read(source, 6, 21_009)).toMatchObject({ covered: 2, inProgress: true });
  expect(read(source, 7, 21_009)).toMatchObject({ covered: 2, inProgress: false });
  // This quote would fill the gap, but it is two minutes old and a quote counts for one minute.
  const late = { tickSize: 0.25, quote: { price: 21_000, time: open } };
  expect(readJournalOpeningGap(source, open + 2 * minuteLength, late)).toMatchObject({ covered: 2 });
});

test('the opening price may come from the forming minute, the close only from a complete one', () => {
  const current = { time: open, o: 21_010, h: 21_011, l: 21_009, c: 21_010, lastTime: open + 15_000 };
  // A third of a minute is 20 seconds after the opening, later than the bar's last price at 15
  // seconds. After a full minute the same bar is no longer forming, and no closed bar has replaced
  // it, so the reading ends.
  expect(read({ closed: previous, current }, 1 / 3)).toMatchObject({ size: 10, covered: 1 });
  expect(read({ closed: previous, current: { ...current, partial: true } }, 1 / 3)).toBeUndefined();
  expect(read({ closed: previous, current }, 1)).toBeUndefined();
  expect(read({ closed: previous.slice(0, -1), current }, 1 / 3)).toBeUndefined();
});

test('half a tick, a roll or prices from the future make no gap', () => {
  // The bar stands at a single price, so the gap is that price less 21,000: 0.125 is under the
  // tick of 0.25, while exactly one tick counts.
  const gapOf = (price: number) => read(morning([price], { o: price, h: price, c: price }), 1)?.size;
  expect([gapOf(21_000.125), gapOf(21_000.25)]).toEqual([undefined, 0.25]);
  const coded = previous.map(bar => ({ ...bar, contractCode: 'NQH6' }));
  const { closed } = morning([21_008], { contractCode: 'NQM6' });
  // The slice drops the closes without a code that the helper puts in front, so that the two sides
  // of the gap carry different codes.
  expect(read({ closed: [...coded, ...closed.slice(previous.length)] }, 1)).toBeUndefined();
  expect(read(morning([21_008], { lastTime: open + 2 * minuteLength }), 1)).toBeUndefined();
});

test('after a holiday the gap begins at the last price before it', () => {
  // The calendar rule alone would look for a close on Friday the 25th at 17:00, where there are no
  // bars. The end of the last bar before the opening takes its place.
  const eve = testMinutes('2026-12-24T12:50-05:00', '2026-12-24T13:00-05:00', () => 21_000);
  const sunday = testMinutes('2026-12-27T18:00-05:00', '2026-12-27T18:02-05:00', () => 21_020);
  const gap = (closed: Bar[]) =>
    readJournalOpeningGap({ closed }, at('2026-12-27T18:02-05:00'), { tickSize: 0.25 });
  expect(gap([...eve, ...sunday])).toMatchObject({
    opening: 'globex',
    change: 20,
    previousCloseAt: at('2026-12-24T13:00-05:00'),
  });
  // Without the bar of 12:59 there must be no gap at all, rather than one measured from an earlier
  // close.
  expect(gap([...eve.slice(0, -1), ...sunday])).toBeUndefined();
});
