/*
 * Drives the archive jobs with small files in memory and the real aggregation, called directly
 * instead of in a worker. `started` gives each test its own jobs with spies for the status and the
 * refresh, and its `read` waits until a job is no longer pending. The question is asked on a
 * Saturday, so the last session is the Friday one.
 */
import { expect, test, vi } from 'vitest';
import { calendarDay, minute } from '../../market-time/time/clock';
import { aggregateIdeaArchive } from './aggregate';
import { createArchiveJobs, type HistoryFiles } from './jobs';
import { productRoot } from './product-root';

const file = (name: string, ...lines: string[]) => new File([`${lines.join('\n')}\n`], name);
const saturday = Date.parse('2025-03-22T15:00Z');
const fiveMinutes = { key: '5m', span: 5 * minute, shown: 'MNQ' as const, time: saturday };
/**
 * The rows of 10:01 and 10:00 are swapped on purpose, and 17:30 lies in the daily pause: its price
 * of 50 would stand out in any bar that took it in.
 */
const minutes: HistoryFiles = {
  type: 'minutes',
  zone: 'NY',
  files: [
    file(
      'nq_1min.txt',
      '2025-03-20 10:01:00,11,14,10,13,2',
      '2025-03-20 10:00:00,10,12,9,11,1',
      '2025-03-20 17:30:00,50,50,50,50,1',
      '2025-03-21 10:00:00,20,22,19,21,5',
    ),
  ],
};

function started() {
  const status = vi.fn();
  const refresh = vi.fn();
  const jobs = createArchiveJobs({
    // The signal is ignored here, so an aborted reading still runs to its end and the jobs
    // themselves must discard it.
    readBars: (request, _signal, progress) => aggregateIdeaArchive(request, progress),
    status,
    refresh,
  });
  async function read(...question: Parameters<typeof jobs.read>) {
    const job = jobs.read(...question)!;
    await expect.poll(() => job.pending).toBe(false);
    return job;
  }
  return { jobs, read, status, refresh };
}

test('the product is told by a whole word of the name', () => {
  // A month letter with a digit may follow the root, but not a bare digit as in NQ1, nor may a
  // letter come before it as in MYNQ.
  const names = ['NQZ24.csv', 'ENQ-2024.csv', 'MNQZ5', 'NQ1.txt', 'MYNQ.csv'];
  expect(names.map(productRoot)).toEqual(['NQ', 'NQ', 'MNQ', undefined, undefined]);
});

test('minutes make bars that end before the last session, and days that include it', async () => {
  const { jobs, read } = started();
  const job = await read(fiveMinutes, minutes);
  expect(job.label).toBe('FirstRate 1 min · NQ (référence pour MNQ)');
  // Both morning rows merge into one bar: open 10 from 10:00, close 13 from 10:01, volume 1 + 2.
  // The Friday row is too recent for this unit.
  expect(job.bars).toMatchObject([
    { time: Date.parse('2025-03-20T14:00Z'), o: 10, h: 14, l: 9, c: 13, v: 3 },
  ]);
  // A minute later the last session is still the same, so the very same job comes back.
  expect(jobs.read({ ...fiveMinutes, time: saturday + minute }, minutes)).toBe(job);
  const days = await read({ ...fiveMinutes, key: '1d', span: calendarDay }, minutes);
  expect(days.bars?.map(({ c }) => c)).toEqual([13, 21]);
});

test('ticks count only while their contract leads', async () => {
  // Both contracts trade at the same two moments, so only the choice of the leading one can
  // separate 100 from 200.
  const trades = (price: number) => ['14', '18'].map(day => `2025-03-${day} 10:00:00.100,${price},1`);
  const files = [file('NQH25.csv', ...trades(100)), file('NQM25.csv', ...trades(200))];
  const { bars } = await started().read(fiveMinutes, { type: 'ticks', zone: 'NY', files });
  expect(bars).toMatchObject([
    { c: 100, contractCode: 'NQ2025H' },
    { c: 200, contractCode: 'NQ2025M' },
  ]);
});

test('files that cannot serve say why', async () => {
  const { jobs, read, status } = started();
  expect(
    jobs.read({ ...fiveMinutes, shown: 'NQ' }, { ...minutes, files: [file('MNQ.csv')] }),
  ).toBeUndefined();
  expect(status).toHaveBeenLastCalledWith(expect.stringContaining('doit identifier NQ ou MNQ'));
  // Here the product is recognised and a job does start; it is the aggregation that fails, for
  // want of an expiry in the name.
  const { error } = await read(fiveMinutes, { ...minutes, type: 'ticks' });
  expect(error).toContain('Indique l’échéance');
});

test('a reading of files that were replaced stays silent', async () => {
  const { jobs, read, status, refresh } = started();
  const reading = read(fiveMinutes, minutes);
  jobs.clear();
  expect((await reading).bars).toBeUndefined();
  // The one status is the announcement made before the clearing; neither a result nor a refresh
  // follows it.
  expect([status.mock.calls.length, refresh.mock.calls.length]).toEqual([1, 0]);
});
