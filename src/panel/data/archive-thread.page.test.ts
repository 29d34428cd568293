/*
 * Imports a made-up file of minutes into a real archive worker and asks it the same question
 * twice, once for each direction of the daily bias. As the days of the file only rise, one answer
 * must hold trades and the other none. The import has to finish before the first query.
 */
import { expect, test } from 'vitest';
import { calendarDay as day } from '../../market-time/time/clock';
import type { ArchiveReply, ArchiveRequest } from '../../recognition/archive/protocol';
import type { OutcomeQuery } from '../../recognition/archive/types';

const from = Date.parse('2025-03-10T14:00:00Z');

/** Two hours of minutes on each of many days that all close higher than the one before. */
function risingFile(days: number): File {
  const lines = ['DateTime,Open,High,Low,Close,Volume'];
  // Each day takes 120 indexes, one per minute from 14:00 UTC. Index 250 is day 2, minute 10, so
  // 14:10 on 12 March.
  for (let index = 0; index < days * 120; index++) {
    const minute = index % 120;
    const time = from + Math.floor(index / 120) * day + minute * 60_000;
    // Sunday is 0 and Saturday is 6, so the remainder is zero on the weekend only.
    if (new Date(time).getUTCDay() % 6 === 0) continue;
    // The slope adds 30 points a day, while the remainder makes waves of up to 6 points within it.
    // The last minute, 119, has remainder 0, so the first day closes at 20,030.75 and the second
    // at 20,060.75.
    const o = 20_000 + index / 4 + (minute % 7);
    lines.push(`${new Date(time).toISOString()},${o},${o + 3},${o - 2},${o + 1},5`);
  }
  return new File([lines.join('\n')], 'nq.csv');
}

test('the archive compares trades by the bias that the journal gives to its days', async () => {
  // A database of its own: other tests have an archive, too.
  const worker = new Worker(new URL('./archive-thread.ts', import.meta.url), {
    type: 'module',
    name: 'archive-thread-test',
  });
  const ask = (request: ArchiveRequest, type: ArchiveReply['type']) =>
    new Promise<ArchiveReply>(resolve => {
      worker.addEventListener('message', function hear({ data }: MessageEvent<ArchiveReply>) {
        // An error reply ends the wait too; without that a failed request would hang until the
        // test times out.
        if (data.type !== type && !data.type.endsWith('-error')) return;
        worker.removeEventListener('message', hear);
        resolve(data);
      });
      worker.postMessage(request);
    });
  await ask({ type: 'import-archive', id: 1, file: risingFile(160), zone: 'UTC' }, 'archive-update-done');

  const query: OutcomeQuery = {
    side: 1,
    riskAtr: 1,
    rewardAtr: 1,
    offsetAtr: 0,
    durationMs: 900_000,
    frame: 1,
    direction: 1,
    band: 0,
    slot: 21,
    asOf: from + 160 * day,
    biasFrame: '1d',
  };
  const total = async (biasDirection: 1 | -1) => {
    const reply = await ask({ key: `${biasDirection}`, query: { ...query, biasDirection } }, 'result');
    // An error comes back whole, so that the failed expectation shows it.
    return reply.type === 'result' ? reply.sample.total : reply;
  };
  expect(await total(1)).toBeGreaterThan(10);
  expect(await total(-1)).toBe(0);
  worker.terminate();
});
