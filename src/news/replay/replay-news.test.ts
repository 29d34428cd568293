/*
 * Checks what a replay shows at a past moment, and how its archive stores and loads news. Times
 * are minutes before a fixed now, so ago(5) is later than ago(7). The first two tests work on
 * plain lists; the last two open the archive on a memory area and poll, because writes and day
 * loads end asynchronously.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { newsChartAnchors } from '../chart/anchors';
import { liveChartNews } from '../chart/live-news';
import { marketNewsBias } from '../evidence/gather';
import { journalNews } from '../model/journal-news';
import { ago, now, story } from '../model/news.fixture';
import { rankIbkrHeadlines } from '../ranking/rank';
import type { NewsArticle } from '../types';
import { replayNewsAt } from './known-news';
import type { NewsDay } from './past-days';
import { setupReplayNews } from './replay-news';

const titles = (rows: readonly NewsArticle[]) => rows.map(({ headline }) => headline);

test('a revision and a late result appear when they came, a headline when it was published', () => {
  const rows = [
    story('Revised', 10, { id: 'a', updatedAt: ago(5) }),
    story('First', 10, { id: 'a', knownAt: ago(1) }),
    story('Result', 10, { economicRelease: true, knownAt: ago(6) }),
    story('Collected', 10, { timeBasis: 'first-seen' }),
  ];
  // At minus 7 the revision (minus 5) and the result (minus 6) are still ahead. First shows in
  // spite of its knownAt of minus 1, since a plain headline counts from its publication at minus
  // 10.
  expect(titles(replayNewsAt(rows, ago(7)))).toEqual(['First']);
  // The revision has now replaced First, which has the same id; the first-seen story stays out at
  // both moments.
  expect(titles(replayNewsAt(rows, ago(5)))).toEqual(['Revised', 'Result']);
});

test('at every moment rows, bias, banner and markers are those of a press that ends there', () => {
  const subjects = ['Nvidia beats estimates', 'Nasdaq falls', 'Apple cuts guidance', 'Nasdaq rallies'];
  // Every fifth story is updated seven minutes after its publication: number 10 appears at minus
  // 20 and is revised at minus 13.
  const press = Array.from({ length: 60 }, (_, n) =>
    story(`${subjects[n % 4]} ${n % 25}`, n * 2, {
      id: `${n}`,
      updatedAt: n % 5 ? undefined : ago(n * 2 - 7),
    }),
  );
  const bars = Array.from({ length: 130 }, (_, n) => ({ time: ago(125 - n), o: 1, h: 1, l: 1, c: 1, v: 1 }));
  const layout = { bars, frame: { key: '1m', label: '1 min', minutes: 1 }, left: 0, spacing: 5 };
  const seen = (all: NewsArticle[], time: number) => {
    const rows = replayNewsAt(all, time);
    return [
      journalNews({ replay: true, replayHeadlines: all, now: time }).rows,
      marketNewsBias({ headlines: rankIbkrHeadlines(rows, time) }, time).items,
      liveChartNews({ headlines: rows, now: time }),
      newsChartAnchors(layout, rows, time),
    ];
  };
  // Steps of about 7.2 minutes give 14 moments, which after the first fall between whole minutes.
  for (let time = ago(100); time < now; time += 433_777) {
    const known = seen(
      press.filter(row => (row.updatedAt ?? row.time!) <= time),
      time,
    );
    expect(seen(press, time)).toEqual(known);
    // Two empty lists would be equal too, so each view must have something to show.
    expect(known.every(list => list.length)).toBe(true);
  }
});

test('two windows keep each other’s headlines, and no link with a key', async () => {
  const storage = createMemoryArea({ chartReplayNewsV1: [story('Ancient', 91 * 1440), null] });
  const open = () => setupReplayNews({ storage, redraw() {}, clock: () => now });
  const link = 'https://news.example/a?token=secret';
  open().capture([story('One', 1, { id: link, link })]);
  open().capture([story('Two', 2), story('Ahead', -1)]);
  const stored = async () => (await storage.get('chartReplayNewsV1')).chartReplayNewsV1 as NewsArticle[];
  // The pair shows that the second window kept the first one's row, and that the 91-day-old story,
  // the null and the story dated a minute ahead are gone.
  await expect.poll(async () => (await stored()).map(row => row?.headline).sort()).toEqual(['One', 'Two']);
  expect(JSON.stringify(await stored())).not.toContain('secret');
});

test('past days come one at a time from the newest, and a failed one is asked again on request', async () => {
  const loadDay = vi.fn(async (date: string): Promise<NewsDay> => {
    if (date === '2026-03-05') throw new Error('down');
    return { rows: [story(date, (now - Date.parse(date)) / 60_000)], message: '' };
  });
  const news = setupReplayNews({ storage: createMemoryArea(), loadDay, redraw() {}, clock: () => now });
  const read = () => news.read(now, [], true, 10 * 1440, 'chart');
  // Both reads run before the first load can settle, so a count of 1 shows that the second started
  // nothing.
  expect([read().message, read().message, loadDay.mock.calls.length]).toEqual([
    expect.stringMatching(/^Chargement/),
    expect.any(String),
    1,
  ]);
  await expect
    .poll(() => read().message, { interval: 1 })
    .toBe('Historique EODHD indisponible pour cette date.');
  // Ten days are asked for, but a chart gets at most 7, so the list ends at 28 February.
  expect(loadDay.mock.calls.map(([date]) => date.slice(-2))).toEqual([
    '06',
    '05',
    '04',
    '03',
    '02',
    '01',
    '28',
  ]);
  expect(read().rows).toBe(read().rows);
  news.retry();
  read();
  expect(loadDay.mock.calls.slice(7).map(([date]) => date)).toEqual(['2026-03-05']);
});
