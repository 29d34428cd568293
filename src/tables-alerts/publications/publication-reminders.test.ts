/*
 * Checks the rules of publication reminders as plain functions on fixed times, with no page and no
 * real clock. Lists pass from one function to the next as they would in use, while a notice book
 * remembers what it has already given out. The cases sit on the edges: a millisecond before a
 * notice, the minute after a publication, and midnight in New York.
 */
import { expect, test } from 'vitest';
import { inNewYork, minute } from '../../market-time/time/clock';
import {
  activeReminders,
  createNoticeBook,
  earningsSubject,
  hasEnded,
  isPublicationLead,
  readReminders,
  reminderTimerText,
  scheduledTime,
  withFired,
  withReminder,
} from './publication-reminders';

/**
 * This is 08:30 in New York, so with a lead of 5 the notice falls at 08:25.
 */
const time = Date.parse('2026-03-06T13:30:00Z');
const reminder = { id: 'economic:x', title: 'USD · NFP', time, lead: 5 };

test('a notice comes once, again after another time or notice, and not once the publication is over', () => {
  const book = createNoticeBook();
  const due = (list: ReturnType<typeof readReminders>, now: number) => book.due(list, now).length;
  let list = withReminder([], reminder);
  expect(due(list, time - 5 * minute - 1)).toBe(0);
  expect(due(list, time - 3 * minute)).toBe(1);
  expect(due(list, time - 3 * minute)).toBe(0);
  list = withFired(list, time - 3 * minute);
  // Changing only the countdown keeps `fired`, since neither the time nor the notice has moved.
  expect(withReminder(list, { ...reminder, countdown: 10 })[0]).toMatchObject({ fired: true, countdown: 10 });
  list = withReminder(list, { ...reminder, lead: 2 });
  expect(list[0].fired).toBe(false);
  // The shorter lead makes a new signature, but three minutes ahead is still too early for a
  // notice at two.
  expect(due(list, time - 3 * minute)).toBe(0);
  expect(due(list, time - 2 * minute)).toBe(1);
  // Going back to a lead of 5 changes the signature again, yet a full minute after the publication
  // the notice is no longer imminent, so it is dropped.
  expect(due(withReminder(list, reminder), time + minute)).toBe(0);
});

test('a window that opens later repeats no notice; the warning ends a minute after the publication', () => {
  // Only the first entry survives: the others lack a title, exceed 1440 minutes or aren't objects.
  const stored = readReminders([{ ...reminder, fired: true }, { id: 1 }, { ...reminder, lead: 2000 }, null]);
  const book = createNoticeBook();
  // Without this step the book would give the stored notice again, as it is still imminent at
  // `time`.
  book.skipFired(stored);
  expect([stored.length, book.due(stored, time).length]).toEqual([1, 0]);
  expect([time, time + minute - 1, time + minute].map(now => activeReminders(stored, now).length)).toEqual([
    1, 1, 0,
  ]);
});

test('a release known by its date takes a New York time and lasts all that day', () => {
  const subject = earningsSubject({
    symbol: 'NVDA',
    name: 'Nvidia',
    date: '2026-03-09',
    time: 0,
    dateOnly: true,
  })!;
  expect(scheduledTime(subject, '')).toBeUndefined();
  expect(scheduledTime(subject, '16:20')).toBe(inNewYork(Date.parse('2026-03-09'), 16 * 60 + 20));
  // New York is on summer time by this date, four hours behind UTC, so 03:59Z is 23:59 on the 9th
  // and 04:00Z starts the next day.
  expect(hasEnded(subject, Date.parse('2026-03-10T03:59:00Z'))).toBe(false);
  expect(hasEnded(subject, Date.parse('2026-03-10T04:00:00Z'))).toBe(true);
});

test('a notice is up to a day ahead in whole seconds, and the countdown says when it starts', () => {
  // 0.5 minutes is 30 whole seconds; 0.001 is a fraction of a second, and the string is refused
  // although it reads as a number.
  expect([0, 0.5, 1440, 0.001, 1441, -1, Number.NaN, '5'].map(isPublicationLead)).toEqual([
    true,
    true,
    true,
    ...Array(5).fill(false),
  ]);
  // `String` stands in for the duration format, so the raw milliseconds show: 12 minutes ahead
  // less a countdown of 10 leaves 120000.
  const text = (ahead: number) =>
    reminderTimerText({ ...reminder, countdown: 10, fired: false }, time - ahead * minute, String);
  expect([12, 10, 0].map(text)).toEqual([
    'Décompte dans 120000',
    'Publication dans 600000',
    'Publication prévue passée · voir le résultat ci-dessus',
  ]);
});
