/*
 * Two archives with separate feeds share one memory area here, as two windows would. Each restores
 * while the area is still empty, so the second can keep the first one's headline only by reading
 * the area again when it saves.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { type CalendarNewsRecord, createNewsArchive } from './news-archive';

test('headlines that only one of two windows has collected stay, and the other shows them', async () => {
  const area = createMemoryArea();
  const time = Date.now() - 60_000;
  function openWindow() {
    const feed: CalendarNewsRecord[] = [];
    return { feed, archive: createNewsArchive(area, () => feed) };
  }
  const [a, b] = [openWindow(), openWindow()];
  await Promise.all([a.archive.restore(), b.archive.restore()]);
  const stored = async () => {
    const list = (await area.get('marketCalendarNewsArchive')).marketCalendarNewsArchive ?? [];
    return (list as CalendarNewsRecord[]).map(({ headline }) => headline).sort();
  };
  // Storing follows a collection by 800 ms, so the loop waits until one headline is in the area
  // before the other window collects.
  for (const [window, headline] of [[a, 'A'] as const, [b, 'B'] as const]) {
    window.feed.push({ headline, time });
    await window.archive.collect();
    await vi.waitFor(async () => expect(await stored()).toContain(headline));
  }
  expect(await stored()).toEqual(['A', 'B']);
  await a.archive.restore();
  expect(a.archive.records).toHaveLength(2);
});
