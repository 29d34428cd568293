/*
 * Writes generated minutes to one file and times three ways in which the page takes it in: as the
 * archive, as a candle file and for the volatility. Reading alone comes first, for the anchor and
 * because it leaves the file in the input from which the archive import then takes it. The
 * searches for similar charts need that archive; their times are printed but get no row in the
 * table. The backtest measurement writes its file here too.
 */
import { createWriteStream } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { Tape } from '../../desk/market/tape';
import { nqMinutesFile } from '../../desk/samples/nq-minutes';
import { queryAt, walkMinutes } from '../../src/recognition/search/search.fixture';
import { type FileWindow, withFileWindow } from './file-window';
import { type Job, type Measuring, seconds } from './job';

/**
 * This is 10:31 in New York, the clock time that the desk is also given, so the file ends where
 * the desk's day stands.
 */
const end = Date.parse('2026-03-06T15:31Z');

/** Writes so many years of NQ minutes. Gives the path of the file. */
export async function writeMinutes(folder: string, years: number): Promise<string> {
  const { name, content } = nqMinutesFile(new Tape().withoutHoles(), end, years);
  const path = join(folder, name);
  // The path is given only once the whole file is written, and a failed write rejects instead of
  // leaving half a file to be measured.
  await pipeline(content(), createWriteStream(path));
  return path;
}

/** Searches 120 candles in the imported years. A search should take 1.5 s at 1 min and 0.3 s at 5 min, its end 50 ms. */
async function searchArchive({ page, measure }: FileWindow): Promise<void> {
  // At 5 min, 120 candles reach back at least ten hours before the query's time; the walk begins
  // 39 hours before it.
  const today = walkMinutes('2026-03-05T00:00Z', 2);
  const queryOf = (minutes: number, sameSession: boolean) =>
    JSON.stringify(queryAt(today, '2026-03-06T15:00Z', { minutes, length: 120, sameSession }));
  // The same 5 min query runs twice, so the difference between the two times is what only the
  // first search at that unit has to pay.
  for (const [name, query] of [
    ['1 min', queryOf(1, true)],
    ['1 min, all hours', queryOf(1, false)],
    ['5 min, with its frame', queryOf(5, true)],
    ['5 min', queryOf(5, true)],
    ['5 min, all hours', queryOf(5, false)],
  ])
    await measure(`Similar charts, ${name}`, () =>
      page.evaluate(`panel.nqArchive.requestChartRecognition(${query}).then(() => {})`),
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
  // The time runs from the second request, sent once a tenth of the first search is done, until
  // the first one settles, whether it resolves or rejects.
  console.log(`A search stops after ${stopped} ms`);
}

/** Reads 18 years of minutes as the archive, as a candle file and for the volatility. */
export const measureMinuteFiles = ({ pages, isSmall }: Measuring): Promise<Job[]> =>
  withFileWindow(pages, async window => {
    const { page, folder, measure, readAlone } = window;
    const years = isSmall ? 1 : 18;
    const path = await writeMinutes(folder, years);
    const alone = await readAlone(path);

    const archive = await measure('Archive', () =>
      page.evaluate(
        `panel.nqArchive.importHistoricalNq(document.getElementById('bench-file').files[0], 'NY').then(() => {})`,
      ),
    );
    // The import can resolve while these odds are still pending; waiting here keeps their work out
    // of the times of the searches.
    await page.waitForFunction(`panel.nqArchive.historicalNqArchive().sessionOdds !== 'pending'`);
    await searchArchive(window);

    await page.evaluate(`document.getElementById('chart-recognition-dialog').open = true`);
    const candles = await measure('Candle file', async () => {
      await page.setInputFiles('#recognition-file', path);
      await page.locator('#recognition-file-status', { hasText: 'bougies lues' }).waitFor();
    });

    await page.locator('#chart-open-stat-menu').dispatchEvent('click');
    await page.locator('#chart-open-volatility').dispatchEvent('click');
    await page.locator('#volatility-status', { hasText: /./ }).waitFor({ state: 'attached' });
    // A value set by code fires no change event, so one is sent by hand, bubbling so that
    // listeners further up hear it as well.
    await page.locator('#volatility-source').evaluate(source => {
      Object.assign(source, { value: 'file' }).dispatchEvent(new Event('change', { bubbles: true }));
    });
    // The file is handed over before the clock starts, so the time covers the import from its
    // click to its status.
    await page.setInputFiles('#volatility-file', path);
    const volatility = await measure('Volatility', async () => {
      await page.locator('#volatility-import').dispatchEvent('click');
      await page.locator('#volatility-import-status', { hasText: /bougies/ }).waitFor({ state: 'attached' });
    });

    const jobs = { archive, 'candle file': candles, volatility };
    return Object.entries(jobs).map(([name, ms]) => ({
      job: `Minutes of ${years} years: ${name}`,
      anchor: `reading alone: ${seconds(alone)}`,
      now: seconds(ms),
      aim: '4 s',
    }));
  });
