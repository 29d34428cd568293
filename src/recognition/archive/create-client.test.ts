/*
 * Exercises the page's side of the archive without a real worker. The client gets a factory whose
 * fake workers store each request in a list, and the tests play the worker by calling the handler
 * that the client installed. Requests are therefore answered by hand, with the id or key of the
 * last one sent, which lets a test decide what happens between question and answer. Most of the
 * checks concern when a request is sent, shared, refused or dropped.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ArchiveClient } from './client';
import { createArchiveClient } from './create-client';
import { historicalCriteria } from './pot-query';
import type { ArchiveReply, ArchiveRequest } from './protocol';
import type { ArchiveDailyBar, OutcomeSample } from './types';

/**
 * This is 09:40:30 in New York, half a minute past a full minute, so that rounding to the minute
 * shows.
 */
const now = Date.parse('2025-03-05T14:40:30Z');

let archive: ArchiveClient;
let sent: ArchiveRequest[];
let workers: Worker[];
const last = () => sent.at(-1) as ArchiveRequest & { id: number; key: string };
/**
 * Goes to the newest worker, so a question or a start must have created one before.
 */
const reply = (data: ArchiveReply) => workers.at(-1)!.onmessage!({ data } as MessageEvent<ArchiveReply>);
const day = (end: string) => {
  const endTime = Date.parse(end);
  // A trading day lasts 1380 minutes, or 23 hours: one that ends at 22:00Z began at 23:00Z the day
  // before.
  return { time: endTime - 1380 * minute, endTime } as ArchiveDailyBar;
};
/**
 * The last minute starts at 21:59Z, so this archive ends at 22:00Z, together with its second day.
 */
const ready = (name = 'nq.csv') =>
  reply({
    type: 'ready',
    count: 1_250_000,
    start: '2020-01-02T14:30:00.000Z',
    end: '2025-03-04T21:59:00.000Z',
    dailyBars: [day('2025-03-03T22:00Z'), day('2025-03-04T22:00Z')],
    source: 'imported',
    name,
  });

beforeEach(() => {
  sent = [];
  workers = [];
  archive = createArchiveClient(() => {
    const worker = { postMessage: (request: ArchiveRequest) => sent.push(request), terminate: vi.fn() };
    workers.push(worker as unknown as Worker);
    return workers.at(-1)!;
  });
});

/**
 * Exactly the 200 bars that a context needs. Each spans 2 points and opens at the close before it,
 * so every true range is 2 and so is the ATR. The last close is 20,050, the price in the options.
 */
const bars = Array.from({ length: 200 }, (_, index): Bar => {
  const o = 20_000 + index / 4;
  return { time: now - (200 - index) * minute, o, h: o + 1, l: o - 1, c: o + 0.25, v: 1 };
});
const idea = { side: 1, entry: 20_050, stop: 20_040, target: 20_070, durationMs: 30 * minute } as const;
const options = { contract: 'MNQH5', price: 20_050, time: now, bars };

// With an ATR of 2, the risk of 10 points becomes 5 and the reward of 20 becomes 10. The entry
// equals the price, hence an offset of 0, and 09:40 in New York falls in half hour 19.
test('an idea is asked once and answered to all who ask the same', () => {
  const heard = vi.fn();
  archive.startHistoricalPot(heard);
  expect(archive.historicalPot(idea, options)).toEqual({ pending: true });
  // Until an archive is ready the idea is only reported as pending; asking again afterwards is
  // what sends it.
  expect(sent).toEqual([]);
  ready();
  expect(archive.historicalPot(idea, options)).toEqual({ pending: true });
  // Twenty seconds later is still the same minute, so both questions share one request.
  archive.historicalPot(idea, { ...options, time: now + 20_000 });
  expect(sent).toHaveLength(1);
  expect(last()).toMatchObject({
    query: {
      riskAtr: expect.closeTo(5),
      rewardAtr: expect.closeTo(10),
      offsetAtr: 0,
      direction: 1,
      slot: 19,
      frame: 5,
      asOf: now - 30_000,
    },
  });

  const sample = { entered: 40 } as OutcomeSample;
  heard.mockClear();
  reply({ type: 'result', key: last().key, sample });
  expect(heard).toHaveBeenCalledOnce();
  expect(archive.historicalPot(idea, options)).toEqual({ sample });
  expect(sent).toHaveLength(1);
  // The answer belonged to the former archive, so the same idea is pending again.
  ready('other.csv');
  expect(archive.historicalPot(idea, options)).toEqual({ pending: true });
});

// The limits are hit from just outside: one millisecond under a minute, one minute over 24 hours,
// and 199 bars instead of 200.
test.each([
  [idea, { ...options, contract: 'ESH5' }, 'L’archive intégrée concerne le NQ et le MNQ.'],
  [{ ...idea, durationMs: 59_999 }, options, 'sous la minute'],
  [{ ...idea, durationMs: 1441 * minute }, options, 'supérieure à 24 h'],
  [idea, { ...options, bars: bars.slice(1) }, '(199/200)'],
  [idea, { ...options, price: undefined }, 'référence de prix actuelle'],
  [idea, { ...options, biasFrame: '1d' as const }, 'biais journalier'],
  [{ ...idea, stop: idea.entry }, options, 'TP et SL trop proches'],
])('an idea that the archive cannot judge gets the reason', (asked, present, reason) => {
  archive.startHistoricalPot();
  ready();
  expect(archive.historicalPot(asked, present).unsupported).toContain(reason);
  // The refusal comes from the client itself; the worker is never asked.
  expect(sent).toEqual([]);
});

test('another archive ends what was asked of the old one', async () => {
  const query = { from: Date.parse('2025-03-04T15:00Z'), end: Date.parse('2025-03-04T16:00Z') };
  // Asked before any archive is ready. The first one becoming active must not reject it, whereas a
  // later change rejects what is still waiting.
  const early = archive.requestHistoricalMinuteWindow(query);
  ready();
  reply({ type: 'minute-window-result', id: last().id, bars: [] });
  expect(await early).toEqual([]);

  const late = archive.requestHistoricalMinuteWindow(query);
  const cancelled = new AbortController();
  const dropped = archive.requestHistoricalMinuteWindow(query, cancelled.signal);
  // The abort comes before the change of archive, so this request fails with the caller's own
  // reason.
  cancelled.abort(new Error('Fermé'));
  ready('other.csv');
  await expect(late).rejects.toThrow('L’historique NQ a changé.');
  await expect(dropped).rejects.toThrow('Fermé');
  expect(archive.historicalNqArchive()).toMatchObject({
    revision: 2,
    name: 'other.csv',
    sessionOdds: 'pending',
  });

  const asked = sent.length;
  // The archive ended the day before, so the window cannot hold any of its minutes and is answered
  // without a request.
  expect(await archive.requestHistoricalMinuteWindow({ from: now, end: now + minute })).toEqual([]);
  expect(sent).toHaveLength(asked);
});

test('days and baselines are those that had closed', () => {
  const asOf = Date.parse('2025-03-04T21:30Z');
  expect(archive.historicalDailyBars(asOf)).toMatchObject({ pending: true, bars: [] });
  ready();
  // At 21:30Z the day of 4 March has half an hour left, so only that of 3 March counts.
  expect(archive.historicalDailyBars(asOf).bars).toHaveLength(1);
  expect(archive.historicalDailyBars(now).bars).toHaveLength(2);
  expect(archive.historicalDailyBars(Number.NaN).error).toMatch(/^Date de référence/);

  const baseline = (time: number) => archive.historicalFastAverageBaseline('NQ', 5, 0, time);
  expect(baseline(asOf)).toBeUndefined();
  const reading = { source: 'nq.csv' };
  reply({ type: 'fast-average-baseline-result', key: last().key, reading });
  // The same reading serves a time one hour earlier, so the exact time cannot be part of what
  // identifies it.
  expect(baseline(asOf - 60 * minute)).toBe(reading);
  // After its end the archive has one answer for all times.
  for (const time of [now, now + 5 * 1440 * minute]) archive.historicalVarSummary('NQ', 30 * minute, time);
  // One request for the baseline and one for both VaR questions, whose times are cut back to the
  // archive's end.
  expect(sent).toHaveLength(2);
  expect(last()).toMatchObject({ type: 'position-var', query: { asOf: Date.parse('2025-03-04T22:00Z') } });
});

test('a failed start is told, and an import mends it', async () => {
  const waiting = archive.waitForHistoricalNqArchive();
  reply({ type: 'error', text: 'Importe un fichier.' });
  // Waiting resolves even though the start failed; the failure is read from the answers instead.
  await waiting;
  expect(archive.historicalPot(idea, options)).toEqual({
    error: 'Importe un fichier. Importe ton historique de secours.',
  });
  await expect(archive.importHistoricalNq(new File([], 'nq.csv'), 'NY')).rejects.toThrow(
    'Choisis un fichier',
  );

  const progress = vi.fn();
  const file = new File(['x'], 'nq.csv');
  const first = archive.importHistoricalNq(file, 'NY', { progress });
  // The refused second import leaves the first one running, which still gets its progress and its
  // result.
  await expect(archive.importHistoricalNq(file, 'NY')).rejects.toThrow('déjà en cours');
  reply({ type: 'archive-update-progress', id: last().id, phase: 'read', text: 'Lecture', percent: 40 });
  expect(progress).toHaveBeenCalledWith({ phase: 'read', message: 'Lecture', percent: 40 });
  // The name and count of the result come from this message, so it must arrive before the one that
  // ends the import.
  ready();
  reply({ type: 'archive-update-done', id: last().id });
  expect(await first).toMatchObject({ ready: true, name: 'nq.csv', count: 1_250_000 });
  // The digit groups are separated by no-break spaces; ordinary ones would not match.
  expect(archive.historicalPotStatus()).toBe(
    'NQ 1 min · 1\u00a0250\u00a0000 bougies · 2020-01-02 au 2025-03-04 · nq.csv.',
  );
});

test('a worker that stops leaves its reason, and the next import starts another', async () => {
  archive.startHistoricalPot();
  const broken = archive.importHistoricalNq(new File(['x'], 'nq.csv'), 'NY');
  workers[0].onerror!({} as ErrorEvent);
  await expect(broken).rejects.toThrow('Worker historique interrompu.');
  expect(archive.historicalNqArchive()).toMatchObject({
    pending: false,
    error: 'Worker historique interrompu.',
  });
  // Starting again does not replace a stopped worker, so the error stays until an import creates a
  // second one.
  archive.startHistoricalPot();
  expect(workers).toHaveLength(1);
  void archive.importHistoricalNq(new File(['x'], 'nq.csv'), 'NY');
  expect(workers).toHaveLength(2);
});

// Slot 47 is the last half hour of the day, and its end must read 00:00 rather than 24:00.
test('the criteria of a sample are told in words', () => {
  const criteria = {
    frame: 5,
    direction: 1,
    band: 0,
    slot: 47,
    normalization: 'ATR 14',
    overlap: false,
  } as const;
  const coverage = { start: '2008-01-02T00:00', end: '2025-03-04T21:59', bars: 1 };
  expect(historicalCriteria({ fullArchive: true, coverage, criteria })).toBe(
    'NQ 2008-01-02–2025-03-04 · contexte d’exécution 5 min haussier · volatilité normale · 23:30–00:00 NY · distances normalisées par ATR 14 · cas sans chevauchement · touches en 1 min',
  );
  // Without the mark of a full archive there is no description at all.
  expect(historicalCriteria({ coverage, criteria })).toBe('');
});
