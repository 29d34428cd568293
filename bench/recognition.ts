/*
 * Serves the pages from a local desk and times, in a real browser, the import of a long CSV, five
 * chart searches, the stop of a replaced search and the reading of the same CSV as a candle file.
 * The import has to come before the searches, which go to the same archive. Page code is passed as
 * strings and shares the global `tasks` list, which `measure` empties before each run.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { buildPages } from '../desk/build';
import { describeNqMinutes } from '../desk/samples/nq-minutes';
import { createDesk } from '../desk/server';
import { launchOptions } from '../scripts/chromium.mjs';
import { queryAt, walkMinutes } from '../src/recognition/search/search.fixture';

// Searches 120 candles in 18 years of minutes, and reads the same file as a candle file. The aims: under 1.5 s at
// 1 min and 0.3 s at 5 min, a cancel taken within 50 ms, and no task over 50 ms on the page.

const folder = mkdtempSync(join(tmpdir(), 'recognition-'));
const path = join(folder, 'NQ.csv');
const pages = process.env.PAGES ?? (await buildPages('bench-recognition'));
const desk = await createDesk({ port: 0, pages, at: '2026-03-06T10:31', signedIn: false });
// A profile on disk, as a trader has one: a private window's store would refuse the file.
const browser = await chromium.launchPersistentContext(join(folder, 'profile'), launchOptions);
try {
  const { name } = describeNqMinutes(Date.parse('2026-03-06T15:31Z'), 18);
  // The response body is a stream, so the samples go to disk as they arrive.
  await writeFile(path, (await fetch(new URL(`/desk/samples/${name}`, desk.url))).body!);
  const page = await browser.newPage();
  page.setDefaultTimeout(300_000);
  await page.goto(desk.url);
  // The optional chaining gives undefined until the panel exists, so the poll goes on instead of
  // throwing.
  await page.waitForFunction('globalThis.panel?.chartRecognition !== undefined', undefined, {
    timeout: 30_000,
  });
  // An element's id is also a global name in the page, which is how the import below reaches this
  // input as `years`.
  await page.evaluate(`globalThis.tasks = [];
    new PerformanceObserver(list => tasks.push(...list.getEntries())).observe({ type: 'longtask' });
    document.body.append(Object.assign(document.createElement('input'), { type: 'file', id: 'years' }));`);

  async function measure(name: string, run: () => Promise<unknown>): Promise<void> {
    await page.evaluate('tasks.length = 0');
    const begin = performance.now();
    const told = await run();
    const ms = Math.round(performance.now() - begin);
    // The 0 stands in when no long task was noted; Math.max without arguments would give
    // -Infinity.
    const longest = await page.evaluate('Math.max(0, ...tasks.map(task => task.duration))');
    console.log(`${name}: ${ms} ms, longest task over 50 ms: ${longest} · ${told}`);
  }

  await page.setInputFiles('#years', path);
  await measure('import', () =>
    page.evaluate(`panel.nqArchive.importHistoricalNq(years.files[0], 'NY').then(state => state.count)`),
  );
  // The import can settle while the odds are still pending. Waiting here keeps that work out of
  // the search times.
  await page.waitForFunction(`panel.nqArchive.historicalNqArchive().sessionOdds !== 'pending'`);

  const today = walkMinutes('2026-03-05T00:00Z', 2);
  const queryOf = (minutes: number, sameSession: boolean) =>
    JSON.stringify(queryAt(today, '2026-03-06T15:00Z', { minutes, length: 120, sameSession }));
  // The 5 min query runs twice unchanged, so the difference shows what only the first run had to
  // prepare.
  for (const [name, query] of [
    ['1 min', queryOf(1, true)],
    ['1 min, all hours', queryOf(1, false)],
    ['5 min, with its frame', queryOf(5, true)],
    ['5 min', queryOf(5, true)],
    ['5 min, all hours', queryOf(5, false)],
  ])
    await measure(name, () =>
      page.evaluate(
        `panel.nqArchive.requestChartRecognition(${query}).then(({ n, scanned }) => n + ' of ' + scanned)`,
      ),
    );

  // A replaced search is answered when it stops, which is also when a cancelled one would.
  const stopped = await page.evaluate(`(async query => {
    let begin;
    await panel.nqArchive.requestChartRecognition(query, done => {
      if (done < 0.1 || begin) return;
      begin = performance.now();
      panel.nqArchive.requestChartRecognition({ ...query, horizon: 1 }).catch(() => {});
    }).catch(() => {});
    return Math.round(performance.now() - begin);
  })(${queryOf(1, false)})`);
  // Counts from the replacing request, sent once at the first progress of 0.1 or more, until the
  // replaced one settles.
  console.log(`a search stops after ${stopped} ms`);

  await page.evaluate(`document.getElementById('chart-recognition-dialog').open = true`);
  await measure('candle file', async () => {
    await page.setInputFiles('#recognition-file', path);
    return page.locator('#recognition-file-status', { hasText: 'bougies lues' }).textContent();
  });
} finally {
  // The browser goes first, as its profile lies in the folder that is removed last.
  await browser.close();
  await desk.close();
  rmSync(folder, { recursive: true });
}
