/*
 * Checks how events become buttons, marks, rows and fills on one-minute bars. The helpers build
 * bars and events from minutes after a common start, and shape reduces the groups to their
 * position and the number of events in each mark.
 */
import { expect, test } from 'vitest';
import { minute } from '../../../market-time/time/clock';
import { frames } from '../../../market-time/time/frames';
import type { Bar } from '../../../market-time/types';
import type { TimedEvent } from '../types';
import { calendarMarkers, markerFill, markRows, readableMarks } from './markers';

/**
 * This is 8:30 in New York.
 */
const open = Date.parse('2026-03-05T13:30:00Z');
const unit = frames.find(({ key }) => key === '1m')!;
const bars = (minutes: number[]): Bar[] =>
  minutes.map(at => ({ time: open + at * minute, o: 1, h: 1, l: 1, c: 1 }));
const event = (at: number, kind = 'High', more = {}) =>
  ({ time: open + at * minute, kind, ...more }) as TimedEvent;
/**
 * At 10 px a bar, an event's x is ten times its minute wherever the bars have no gap.
 */
const shape = (events: TimedEvent[], minutes: number[]) =>
  calendarMarkers(events, bars(minutes), unit, { left: 0, spacing: 10 }).map(({ x, marks }) => [
    x,
    marks.map(mark => mark.events.length),
  ]);

test('close releases share a button, and those of one moment a mark', () => {
  const events = [event(0), event(0), event(0, 'Speech'), event(2), event(15)];
  const minutes = Array.from({ length: 20 }, (_, index) => index);
  // Minute 2 lies at 20 px, under the 24 px that open a new button; minute 15 lies at 150.
  expect(shape(events, minutes)).toEqual([
    [0, [3, 1]],
    [150, [1]],
  ]);
  const [{ marks }] = calendarMarkers(events, bars(minutes), unit, { left: 0, spacing: 10 });
  expect(markRows(marks)).toEqual([0, 1]);
  expect(markerFill(marks[0].events)).toBe(
    'linear-gradient(135deg, var(--event-high) 0% 50%, var(--event-speech) 50% 100%)',
  );

  const drawn = (spacing: number) =>
    readableMarks(calendarMarkers(events, bars(minutes), unit, { left: 0, spacing })[0]);
  // Two marks cannot crowd, as they take a row each. At 0.5 px the marks lie at 0, 1 and 7.5: the
  // third is under 9 px from the first, so one mark stands midway at 3.75.
  expect(drawn(10)).toEqual(marks);
  // Half a pixel a minute: the third mark would lie on the first.
  expect(drawn(0.5)).toEqual([{ x: 3.75, events }]);
});

test('a gap within the day leads to the next bar; what no bar of its day follows stays out', () => {
  // Minute -1 precedes the first bar and minute 30 follows the last. Minute 5.5 falls in the gap
  // and moves to the third bar, at 20 px.
  expect(shape([event(-1), event(5.5), event(30)], [0, 1, 10])).toEqual([[20, [1]]]);
  expect(shape([event(0, 'High', { cancelled: true }), event(0, 'High', { allDay: true })], [0])).toEqual([]);
  const nextDay = 10 * 60;
  // The event is at 17:06 New York time and the next bar at 18:30, in the following trading day.
  expect(shape([event(8.6 * 60)], [0, nextDay])).toEqual([]);
});
