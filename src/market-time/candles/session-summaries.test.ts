/*
 * Checks the session table and the archive on bars that rise by 1, so that open, high and close
 * show which bars were folded in. The first test builds summaries from closed minutes and lays the
 * forming one over them at read time. The second feeds five-minute bars of two days to the
 * archive, where one lost bar rules a session out.
 */
import { expect, test } from 'vitest';
import { minute } from '../time/clock';
import type { Bar } from '../types';
import { sessionArchive, sessionSnapshot, summarizeSessions } from './session-summaries';

const at = (text: string) => Date.parse(text);

/** Bars of a length that rise by 1, from a New York time on. */
function rising(from: string, count: number, length = minute): Bar[] {
  return Array.from({ length: count }, (_, index) => ({
    time: at(from) + index * length,
    o: index,
    h: index + 1,
    l: index,
    c: index + 1,
    v: 2,
  }));
}

test('the session under way holds the forming minute and tells when a minute is missing', () => {
  const minutes = rising('2024-03-08T09:30-05:00', 16);
  const forming = minutes.pop()!;
  const now = forming.time + 20_000;
  const summaries = summarizeSessions(minutes);
  const rows = sessionSnapshot(summaries, forming, now);
  expect(rows[2]).toMatchObject({ active: true, partial: false });
  // 09:30 is minute 570. At 09:45 the session expects 585 - 570 + 1 = 16 minutes: 15 closed and
  // the forming one.
  expect(rows[2].summary).toMatchObject({ o: 0, h: 16, l: 0, c: 16, v: 32, minutes: 16, firstMinute: 570 });
  // The snapshot folds the forming minute into a copy, so the summary still counts 15.
  expect(summaries[2]?.minutes).toBe(15);

  const gap = summarizeSessions(minutes.filter((_, index) => index !== 10));
  expect(sessionSnapshot(gap, forming, now)[2].partial).toBe(true);
  // The same hour of the next day: yesterday's summary is not today's.
  expect(sessionSnapshot(summaries, undefined, now + 24 * 60 * minute)[2]).toMatchObject({
    active: true,
    summary: undefined,
  });
});

test('the archive keeps complete sessions only', () => {
  const friday = rising('2024-03-08T15:00-05:00', 12, 5 * minute);
  const thursday = rising('2024-03-07T15:00-05:00', 12, 5 * minute);
  thursday.splice(10, 1);
  const archive = sessionArchive([...thursday, ...friday], at('2024-03-08T16:00-05:00'));
  expect(archive[5].map(({ date, minutes }) => [date, minutes])).toEqual([['2024-03-08', 12]]);
  // Here `minutes` counts five-minute bars: those of 15:50 and 15:55.
  expect(archive[6]).toMatchObject([{ date: '2024-03-08', minutes: 2, o: 10, c: 12 }]);
  // The 15:55 bar ends after this cutoff, which leaves one bar of two.
  expect(sessionArchive(friday, at('2024-03-08T15:59-05:00'))[6]).toEqual([]);
});
