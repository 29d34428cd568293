/*
 * Checks how long loss limits stay valid and how stored records and polls interact. A fake clock
 * and an in-memory storage area stand behind the readings, and a stub replaces the read of the
 * pages. A poll first loads the stored records, then asks the stub, and what it keeps is judged by
 * age, account and trading day.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createReadings, type ReadingsContext } from './readings';

const account = { id: 1, name: 'EVAL-1' };
const linked = { id: 2, name: 'EVAL-2' };
/**
 * The trading day that contains the faked 10:00 opened at 18:00 the evening before.
 */
const session = newYorkTime('2026-03-03T18:00');

beforeEach(() => void vi.useFakeTimers({ now: newYorkTime('2026-03-04T10:00') }));
afterEach(() => void vi.useRealTimers());

function open(local = createMemoryArea()) {
  const readPages = vi.fn<ReadingsContext['readPages']>(async () => ({
    snapshot: { mll: 48_000 },
    reason: 'hidden',
  }));
  const context = {
    local,
    accounts: () => [account, linked],
    shownAccount: () => account,
    readPages,
    changed() {},
  };
  return { ...createReadings(context), readPages };
}

test('what a page showed expires after 4 s; a typed MLL holds for its day without any poll', async () => {
  const readings = open(
    createMemoryArea({ 'zirivezEnteredMll:1': { name: 'EVAL-1', session, value: 47_800 } }),
  );
  await readings.pollZirivezRisk();
  const typed = { enteredMll: 47_800, enteredMllSession: session };
  expect(readings.currentZirivezRisk(account)).toEqual({ mll: 48_000, ...typed });
  expect(readings.currentZirivezRisk({ id: 1, name: 'renamed' })).toBeUndefined();
  // The age is compared strictly, so at 4,000 ms the page's figure is already gone.
  vi.advanceTimersByTime(4000);
  expect(readings.currentZirivezRisk(account)).toEqual(typed);
  // A new trading day starts at 18:00, so the record's session no longer matches.
  vi.setSystemTime(newYorkTime('2026-03-04T18:00'));
  expect(readings.currentZirivezRisk(account)).toBeUndefined();
});

test('an MLL typed in one window counts in the other, and a failed read is repeated', async () => {
  const local = createMemoryArea({ 'zirivezEnteredMll:2': { name: 'EVAL-2', session, value: 97_000 } });
  // Only the first read fails; its keys stay unknown, so the second poll asks for them again.
  vi.spyOn(local, 'get').mockRejectedValueOnce(new Error('busy'));
  const [first, second] = [open(local), open(local)];
  await first.pollZirivezRisk();
  await first.pollZirivezRisk();
  expect(first.currentZirivezRisk(linked)?.enteredMll).toBe(97_000);
  await second.saveEnteredMll(2, { name: 'EVAL-2', session, value: 98_000 });
  // No poll of the first window is needed: the storage change event updates its copy.
  expect(first.currentZirivezRisk(linked)?.enteredMll).toBe(98_000);
});

test('a poll that began before the link changed is dropped', async () => {
  const readings = open();
  readings.readPages.mockImplementationOnce(async () => {
    // Saving mid-poll raises the revision that the poll noted at its start, so its result is
    // discarded. The poll that saving itself starts returns at once, as one is still pending.
    await readings.saveLink(1, { name: 'EVAL-1', dashboardId: '9' });
    return { snapshot: { dashboardMll: 1 }, reason: 'tab' };
  });
  await readings.pollZirivezRisk();
  expect(readings.currentZirivezRisk(account)).toBeUndefined();
  await readings.pollZirivezRisk();
  expect(readings.readPages.mock.lastCall?.[2]).toBe('9');
  expect(readings.dashboardId({ id: 1, name: 'renamed' })).toBeUndefined();
});
