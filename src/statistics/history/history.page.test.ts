/*
 * Checks which history counts as current and how far it reaches, with two history objects standing
 * for two windows. They share only storage and a broadcast channel, so whatever the second one
 * learns has passed through these. The first test moves the clock by hand to order the saves; the
 * second makes storage fail and checks that neither route carries the history on.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  saveHistoricalNq,
  statisticsHistoryChannel,
  storedHistoricalNq,
} from '../../recognition/archive/storage/store';
import { createStatisticsHistory } from './history';

afterEach(async () => {
  vi.useRealTimers();
  await saveHistoricalNq();
});

const line = '2024-01-08,09:30,10,11,9,10';
const file = (name: string) => new File([line], name);
/**
 * The row is what `line` parses to: the date, the hour 9, then open, high, low and close.
 */
const imported = (name: string) => ({
  name,
  rows: [['2024-01-08', 9, 10, 11, 9, 10]] as const,
  valid: 1,
  ignored: 0,
  file: file(name),
  zone: 'NY',
});
/**
 * The count of 2 differs from the single line in the file, which shows whether `valid` comes from
 * the archive's own count.
 */
const archive = (name: string) => ({
  file: file(name),
  zone: 'NY' as const,
  start: '2024-01-08T14:30:00.000Z',
  end: '2024-01-08T14:31:00.000Z',
  count: 2,
});

test('the newer history is the current one, in every window', async () => {
  // Only `Date` is faked; the waiting below needs real timers.
  vi.useFakeTimers({ toFake: ['Date'] });
  const history = createStatisticsHistory();
  const other = createStatisticsHistory();
  const changed = vi.fn();
  other.statisticsHistoryEvents.addEventListener('change', changed);
  const names = async (windows = [history, other]) =>
    Promise.all(
      windows.flatMap(({ statisticsHistory }) =>
        [undefined, 'nq'].map(async source => (await statisticsHistory({ source }))?.name),
      ),
    );

  vi.setSystemTime(1000);
  expect(await history.saveStatisticsHistory(imported('file.csv'))).toBe(true);
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(1));
  // Each window gives two names: the current history, then the archive alone, which doesn't exist
  // yet.
  expect(await names()).toEqual(['file.csv', undefined, 'file.csv', undefined]);

  // The same moment gives the archive the first place.
  await saveHistoricalNq(archive('archive.csv'));
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(2));
  expect(await names()).toEqual(['archive.csv', 'archive.csv', 'archive.csv', 'archive.csv']);
  const record = await history.statisticsHistory();
  // `end` is 14:31 UTC in seconds, not milliseconds.
  expect(record).toMatchObject({ source: 'nq', valid: 2, end: 1_704_724_260, rows: imported('').rows });
  // The parsed rows are stored without being awaited by the read, so they may arrive after its
  // answer.
  await vi.waitFor(async () => expect((await storedHistoricalNq())?.rows).toHaveLength(1));

  vi.setSystemTime(2000);
  await history.saveStatisticsHistory(imported('newer.csv'));
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(3));
  // A newer file takes the first place, but asking for `nq` still gives the archive.
  expect(await names()).toEqual(['newer.csv', 'archive.csv', 'newer.csv', 'archive.csv']);
});

test('a history that cannot be kept serves this window only', async () => {
  const history = createStatisticsHistory();
  const told = vi.fn();
  const channel = new BroadcastChannel(statisticsHistoryChannel);
  channel.onmessage = told;
  const broken = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('refused');
  });
  expect(await history.saveStatisticsHistory(imported('here.csv'))).toBe(false);
  // Storage is still broken here, so the answer comes from the copy in memory.
  expect((await history.statisticsHistory())?.name).toBe('here.csv');
  broken.mockRestore();
  expect((await createStatisticsHistory().statisticsHistory())?.name).not.toBe('here.csv');
  // A channel hears other channel objects of its name even in the same window, so a message would
  // have arrived here.
  expect(told).not.toHaveBeenCalled();
  channel.close();
});
