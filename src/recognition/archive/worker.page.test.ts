/*
 * Runs the archive worker on the page itself, with real files and the browser stores, and checks
 * the replies it posts. `start` makes a worker and gathers its replies; `ask` sends a request and
 * takes the last reply, `hear` waits for one of a given type. Starting another worker in the same
 * test stands for opening the page again, since the stores outlive it. The tests follow an archive
 * from import to restart, then replacement by another file, then the questions asked of it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ArchiveReply, ArchiveRequest, ReadyReply } from './protocol';
import { saveHistoricalNq, statisticsHistoryChannel, storedHistoricalNq } from './storage/store';
import type { OutcomeQuery } from './types';
import { checkCoverage, createArchiveWorker } from './worker';

// The stored file outlives a test, so it is forgotten before the next one. The prepared copy
// stays, but its identity includes `savedAt` and won't match a later import.
beforeEach(() => saveHistoricalNq().then(() => {}));

/** Two days of minutes from 18:00 New York on; `skip` leaves out the first ones. */
function minuteFile(name: string, { skip = 0, count = 2000, offset = '-05:00' } = {}): File {
  const lines = ['DateTime,Open,High,Low,Close,Volume'];
  // The Z serves just to write out the clock time: it is cut off with the milliseconds, and
  // `offset` takes its place. With −05:00 the first row is 23:00 UTC; with an empty offset the
  // zone of the import decides.
  const start = Date.parse('2025-01-14T18:00Z');
  for (let index = skip; index < count; index++) {
    const stamp = new Date(start + index * 60_000).toISOString().slice(0, 19);
    // Opens climb from 20,000 to 20,049 and then start over, so prices repeat every 50 minutes.
    const o = 20_000 + (index % 50);
    lines.push(`${stamp}${offset},${o},${o + 2},${o - 2},${o + 1},5`);
  }
  return new File([lines.join('\n')], name);
}

/** A worker on this page, with what it said. */
function start(isReleaseDate = (_date: string) => false) {
  const said: ArchiveReply[] = [];
  const answer = createArchiveWorker({ post: reply => said.push(reply), isReleaseDate });
  const hear = <Type extends ArchiveReply['type']>(type: Type) =>
    vi.waitFor(() => {
      // The newest reply of the type counts, and it may have come before the call. A test that
      // needs a later one has to wait for its content too.
      const reply = said.findLast(each => each.type === type);
      expect(reply, type).toBeDefined();
      return reply as Extract<ArchiveReply, { type: Type }>;
    });
  const ask = async (request: ArchiveRequest) => {
    // The last reply is taken once the worker has finished with the request. It need not belong to
    // that request if something else posts meanwhile.
    await answer(request);
    return said.at(-1);
  };
  return { said, ask, hear };
}

const importing = (id: number, file: File): ArchiveRequest => ({
  type: 'import-archive',
  id,
  file,
  zone: 'NY',
});
const from = Date.parse('2025-01-15T15:00:00Z');
/**
 * Two minutes with the end left out: the rows at 15:00 and 15:01 UTC.
 */
const window: ArchiveRequest = { type: 'minute-window', id: 7, query: { from, end: from + 120_000 } };

test('an imported file is there again at the next start', async () => {
  const first = start();
  // With nothing stored, a start ends in this message. Other tests wait for it too, so that their
  // import doesn't run into the start.
  expect(await first.hear('error')).toEqual({
    type: 'error',
    text: 'Importe un fichier CSV ou TXT pour ajouter un historique NQ.',
  });
  expect(await first.ask(window)).toMatchObject({ type: 'minute-window-error', id: 7 });

  const changed = vi.fn();
  const channel = new BroadcastChannel(statisticsHistoryChannel);
  channel.onmessage = ({ data }) => changed(data);
  // Both requests go out before either is awaited, so the second meets an import that is still
  // running and is turned down.
  const [, second] = await Promise.all([
    first.ask(importing(1, minuteFile('nq.csv'))),
    first.ask(importing(2, minuteFile('nq.csv'))),
  ]);
  expect(first.said).toContainEqual({
    type: 'archive-update-error',
    id: 2,
    text: 'Une mise à jour de l’historique est déjà en cours.',
  });
  expect(second).toBeDefined();
  await first.hear('archive-update-done');
  const { count, dailyBars, name } = (await first.hear('ready')) as ReadyReply;
  // 2000 minutes are 33 h 20 min from 18:00 New York, enough for one closed day; the second day is
  // still open and gives no bar.
  expect([count, dailyBars.length, name]).toEqual([2000, 1, 'nq.csv']);
  await first.hear('session-odds');
  // One message for one saved file: the refused import sends none, and neither does adding the
  // hourly rows to the record.
  await vi.waitFor(() => expect(changed).toHaveBeenCalledExactlyOnceWith('nq-changed'));
  channel.close();
  expect((await storedHistoricalNq())?.rows).toHaveLength(2);

  // The second start finds the archive prepared, a third one has to read the file again.
  for (const isPrepared of [true, false]) {
    // The deletion needs no await: IndexedDB handles requests for one database name in order, so a
    // later open finds it empty.
    if (!isPrepared) indexedDB.deleteDatabase('quorvantelis-nq-prepared');
    const next = start();
    await next.hear('ready');
    expect(next.said.some(({ type }) => type === 'error')).toBe(false);
    // A text that begins with "Lecture" tells that the file itself was read, which a prepared
    // archive makes needless.
    expect(next.said.some(reply => 'text' in reply && reply.text.startsWith('Lecture'))).toBe(!isPrepared);
    expect(await next.ask(window)).toMatchObject({ id: 7, bars: [{ time: from }, { time: from + 60_000 }] });
  }
});

test('the outcomes of past bars are counted once for each import', async () => {
  // The worker asks this while it counts, so calls to it show whether the counts were made or read
  // from the store.
  const isReleaseDate = vi.fn(() => false);
  const first = start(isReleaseDate);
  await first.ask(importing(1, minuteFile('nq.csv')));
  const { counts } = await first.hear('session-odds');
  expect(isReleaseDate).toHaveBeenCalled();

  // The counts may be posted before they are kept. Each try therefore clears the spy and starts a
  // new worker, until one gets the same counts without counting.
  const next = await vi.waitFor(async () => {
    isReleaseDate.mockClear();
    const again = start(isReleaseDate);
    expect((await again.hear('session-odds')).counts).toEqual(counts);
    expect(isReleaseDate).not.toHaveBeenCalled();
    return again;
  });
  await next.ask(importing(1, minuteFile('longer.csv', { count: 3000 })));
  // `hear` may still find the reply for the old import, so the wait goes on until the counts
  // differ.
  await vi.waitFor(async () => expect((await next.hear('session-odds')).counts).not.toEqual(counts));
});

test('a file that holds less than the kept one changes nothing', async () => {
  const { ask, hear } = start();
  await hear('error');
  await ask(importing(1, minuteFile('nq.csv')));
  // Skipping 300 minutes keeps the end but starts five hours later, with 1700 rows against 2000.
  expect(await ask(importing(2, minuteFile('short.csv', { skip: 300 })))).toMatchObject({
    text: expect.stringMatching(/^Le fichier écourte l’historique conservé/),
  });
  // One row fewer at the end: this file stops a minute before the kept one.
  expect(await ask(importing(3, minuteFile('old.csv', { count: 1999 })))).toMatchObject({
    text: expect.stringMatching(/^Le fichier se termine avant l’archive active/),
  });
  expect((await storedHistoricalNq())?.file.name).toBe('nq.csv');
});

test('an archive that ends later than now gives way to any sound file', () => {
  const sound = { start: '2020-01-02T15:00:00Z', end: '2026-01-02T15:00:00Z', count: 10, sourceZone: 'UTC' };
  const kept = { ...sound, start: '2008-01-02T15:00:00Z', end: '2062-01-02T15:00:00Z', count: 10_000 };
  // The kept archive starts earlier and has more rows, yet its end lies in the future, so its
  // coverage doesn't count. With a past end the same comparison refuses the file.
  expect(() => checkCoverage(sound, kept)).not.toThrow();
  expect(() => checkCoverage(sound, { ...kept, end: sound.end })).toThrow('écourte');
});

test('a file that was read in the wrong zone can be imported again', async () => {
  const { ask, hear } = start();
  await hear('error');
  const file = minuteFile('nq.csv', { offset: '' });
  // Read as New York time, the first row is 23:00 UTC. Read as UTC it is 18:00, so the second
  // import ends five hours before the kept one and must still be accepted.
  await ask(importing(1, file));
  await ask({ type: 'import-archive', id: 2, file, zone: 'UTC' });
  expect((await storedHistoricalNq())?.start).toBe('2025-01-14T18:00:00.000Z');
});

test('questions are answered from the active archive', async () => {
  const { ask, hear } = start();
  await hear('error');
  await ask(importing(1, minuteFile('nq.csv', { count: 4000 })));
  const asOf = Date.parse('2025-02-01T00:00Z');
  const horizonMs = 30 * 60_000;
  // The file has no gaps, so 4000 minutes give 133 windows of 30 and ten minutes over. The date in
  // the reply is the end of the last row, as the one asked for lies beyond it.
  expect(await ask({ type: 'position-var', key: 'v', query: { asOf, horizonMs } })).toMatchObject({
    type: 'position-var-result',
    key: 'v',
    summary: { n: 133, asOf: Date.parse('2025-01-17T17:40Z') },
  });
  expect(
    await ask({ type: 'fast-average-baseline', key: 'b', query: { minutes: 5, phase: 0, asOf } }),
  ).toMatchObject({
    key: 'b',
    reading: { source: 'nq.csv', long: { samples: 500 } },
  });
  const query: OutcomeQuery = {
    side: 1,
    riskAtr: 1,
    rewardAtr: 1,
    offsetAtr: 0,
    direction: 0,
    band: 0,
    slot: 20,
    durationMs: 60_000,
    frame: 30,
    asOf,
  };
  // A request without a `type` is a question about outcomes; its reply carries the same key.
  expect(await ask({ key: 's', query })).toMatchObject({
    type: 'result',
    key: 's',
    sample: { fullArchive: true },
  });
  // A unit that isn't supported comes back as a reply, so `ask` resolves and doesn't reject.
  expect(await ask({ key: 'u', query: { ...query, frame: 45 } })).toMatchObject({
    type: 'query-error',
    text: 'Unité statistique non prise en charge par l’archive intraday.',
  });
});
