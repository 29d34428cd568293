/*
 * Checks which bars variationWindow places in a session, where and how wide, and which session it
 * picks for a moment. Positions are compared in five-minute slots, so an hour is 12, and the
 * expected points are close minus open.
 */
import { expect, test } from 'vitest';
import { hour } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { slotWidth, variationWindow } from './variation-window';

/** Thursday 18:00 in New York. */
const open = Date.UTC(2026, 2, 5, 23);
const close = open + 23 * hour;
const bar = (time: number, extra: Partial<Bar> = {}): Bar => ({
  time,
  o: 100,
  h: 103,
  l: 99,
  c: 102,
  ...extra,
});
const cells = (key: string, closed: Bar[], current: Bar | undefined, reference: number, replay = false) => {
  const { rows } = variationWindow(new Map([[key, { closed, current }]]), reference, replay);
  return rows
    .find(({ frame }) => frame.key === key)!
    .cells.map(({ left, width, points }) => [left / slotWidth, width / slotWidth, points]);
};

test('bars stand where they traded, up to the slot that is running', () => {
  const closed = [bar(open - hour), bar(open), bar(open + hour, { o: 0 }), bar(open + 2 * hour)];
  const now = open + 3 * hour + 60_000;
  // The bar before the session and the one with a zero open are left out, the latter leaving slots
  // 12 to 24 empty. One minute into its hour, the forming bar fills a single slot.
  expect(cells('1h', closed, bar(open + 3 * hour), now)).toEqual([
    [0, 12, 2],
    [24, 12, 2],
    [36, 1, 2],
  ]);
  // The forming bar replaces a closed copy of itself.
  expect(cells('1h', [bar(open)], bar(open, { c: 101 }), now)).toEqual([[0, 12, 1]]);
});

test('a bar that began before the session shows only while nothing followed it', () => {
  const before = bar(open - 2 * hour);
  expect(cells('4h', [before], undefined, open + 60_000)).toEqual([[0, 1, 2]]);
  expect(cells('4h', [before, bar(open)], undefined, open + 60_000)).toEqual([[0, 1, 2]]);
  // Only the two hours inside the session count for the first bar, 24 slots. The second runs from
  // slot 24 through slot 36, which has just begun: 13.
  expect(cells('4h', [before], bar(open + 2 * hour), open + 3 * hour)).toEqual([
    [0, 24, 2],
    [24, 13, 2],
  ]);
});

test('a replay shows no closed bar before its end', () => {
  const closed = [bar(open), bar(open + hour)];
  const at = open + 1.5 * hour;
  // The second bar ends at two hours, past the replay's hour and a half.
  expect(cells('1h', closed, undefined, at, true)).toEqual([[0, 12, 2]]);
  expect(cells('1h', closed, undefined, at)).toHaveLength(2);
});

test('the session that ended stays through the break and the weekend', () => {
  for (const reference of [close, close + 30 * 60_000, close + 24 * hour]) {
    const view = variationWindow(new Map(), reference);
    expect([view.start, view.end, view.filledUntil]).toEqual([open, close, close]);
  }
  // The daily bar is cut at the close: 23 hours of 12 slots make 276.
  expect(cells('1d', [], bar(open), close + hour)).toEqual([[0, 276, 2]]);
});
