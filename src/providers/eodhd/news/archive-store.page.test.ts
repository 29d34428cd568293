/*
 * Checks that `archiveDatabase` reads entries from both the settings area and its database, and
 * that writing a company moves it to the latter.
 */
import { expect, test } from 'vitest';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { archiveDatabase, eodhdJournalArchivePrefix } from './archive-store';

test('sound news that an earlier version kept among the settings are found, and leave them when written again', async () => {
  const local = createMemoryArea();
  const [from, to] = ['2025-03-06', '2026-03-06'];
  const entry = { symbol: 'AAPL', days: 365, from, to, fetchedAt: 1, news: [], complete: true };
  // The `null` must be filtered out, and MSFT, which has no entry, must not disturb the match of
  // AAPL.
  await local.set({ [`${eodhdJournalArchivePrefix}AAPL`]: { ...entry, news: [null] } });
  const store = archiveDatabase(local);
  expect(await store.read(['MSFT', 'AAPL'])).toEqual([entry]);
  await store.write({ ...entry, fetchedAt: 2 });
  expect(await local.get(null)).toEqual({});
  expect(await store.read(['AAPL'])).toMatchObject([{ fetchedAt: 2 }]);
});
