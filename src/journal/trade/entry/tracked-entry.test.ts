/*
 * Follows one long limit entry through tracking: how it is adopted, kept, retired or dropped, and
 * which tag the chart shows for it. The tests start from a shared entry adopted at a live price of
 * 106, and the step helper overrides single conditions of that moment.
 */
import { expect, test } from 'vitest';
import type { EntryProposal } from '../../grades/types';
import { journalChartEntryMarker } from '../entry-marker-layer';
import { journalEntryInvalidated, type TrackingStep, trackJournalChartEntry } from './tracked-entry';

const now = Date.parse('2026-03-03T10:00-05:00');
const long: EntryProposal = {
  side: 1,
  entry: 105,
  stop: 100,
  target: 115,
  durationMs: 1_800_000,
  orderType: 'limit',
  reference: { kind: 'support', price: 105, time: now },
  confirmed: true,
};
const step = (change: Partial<TrackingStep> = {}): TrackingStep => ({
  scope: 'MNQ',
  now,
  live: true,
  price: 106,
  direction: 1,
  ...change,
});
const entry = trackJournalChartEntry(undefined, step({ candidate: long }))!;
const tagAt = (tracked = entry, later = 0, price = 106) =>
  journalChartEntryMarker(tracked, { now: now + later, price, live: true })?.tag;

test('an entry ends on its levels, its structure or its time', () => {
  const short = { side: -1, stop: 110, target: 95, invalidationPrice: 108 } as const;
  // Levels count as reached on touch, so 100 ends the long while 100.25 leaves it open.
  expect(journalEntryInvalidated(entry, 100, now)).toBe('stop');
  expect(journalEntryInvalidated(entry, 115, now)).toBe('target');
  expect(journalEntryInvalidated(entry, 100.25, now)).toBeUndefined();
  // The structure price of 108 lies before the short's stop at 110 and therefore ends it first.
  expect(journalEntryInvalidated(short, 108, now)).toBe('structure');
  expect(journalEntryInvalidated(short, 107.75, now)).toBeUndefined();
  // Time alone ends an entry: no price is given, and the full 1,800,000 ms have just passed.
  expect(journalEntryInvalidated(entry, undefined, now + 1_800_000)).toBe('expired');
});

test('the first levels of a signal stay, and the limit is only called so while it is confirmed', () => {
  expect(tagAt()).toBe('Limite LONG');
  // Just over 15 seconds without a new confirmation is enough to lose the limit wording.
  expect(tagAt(entry, 15_001)).toBe('Entrée LONG · suivi');
  const moved = trackJournalChartEntry(entry, step({ candidate: { ...long, entry: 104 } }))!;
  // The new candidate at 104 doesn't move the tracked entry; it only takes away its confirmation.
  expect(moved).toMatchObject({ entry: 105, confirmed: false });
  expect(tagAt(moved)).toBe('Entrée LONG · suivi');
  expect(tagAt(entry, 0, 100)).toBeUndefined();
});

// A neutral bias keeps the entry, whereas an opposite one retires it. The last case shows that a
// stale feed doesn't shield an entry from its stop.
test.each<[string, Partial<TrackingStep>, boolean]>([
  ['the bias turns neutral', { direction: 0 }, false],
  ['the bias turns', { direction: -1 }, true],
  ['the side loses its premise', { invalidatedSide: 1 }, true],
  ['the stop is reached while the feed is old', { live: false, price: 99 }, true],
])('%s', (_, change, retired) => {
  const next = trackJournalChartEntry(entry, step(change))!;
  expect(next.retired).toBe(retired);
  // The same signal is never taken twice.
  if (retired) expect(trackJournalChartEntry(next, step({ candidate: long }))?.retired).toBe(true);
});

test('an entry isn’t adopted when it is over, invalid, old or of other settings', () => {
  const adopt = (candidate: EntryProposal, change?: Partial<TrackingStep>) =>
    trackJournalChartEntry(undefined, step({ candidate, ...change }));
  expect(adopt(long, { price: 99 })).toBeUndefined();
  expect(adopt(long, { live: false })).toBeUndefined();
  expect(adopt(long, { direction: -1 })).toBeUndefined();
  // A stop equal to the entry leaves no distance to risk.
  expect(adopt({ ...long, stop: 105 })).toBeUndefined();
  // A change of scope drops the entry altogether instead of keeping it as retired.
  expect(trackJournalChartEntry(entry, step({ scope: 'NQ' }))).toBeUndefined();
});
