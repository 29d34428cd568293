/*
 * Checks the regression by hand-worked numbers, the sharing of a sample among years, and the two
 * runs against each other on the same minutes. The chart run serves as the yardstick for the
 * archive run, whose prices are rescaled. The last test drives the command that wraps the archive
 * run, with a stubbed task that records its messages.
 */
import { expect, test, vi } from 'vitest';
import { minute } from '../../../market-time/time/clock';
import { testArchive } from '../../archive/archive.fixture';
import { newSnapshot } from '../../archive/snapshot';
import { recognitionFrame } from '../../search/frame';
import { bucketsOf, joined, walkMinutes } from '../../search/search.fixture';
import { modelAuditCommands } from '../commands';
import { closedAuditBars } from '../record';
import { backtestArchiveRegressionReference } from './archive-run';
import { backtestRegressionReference } from './chart-run';
import { linearReferencePrediction } from './prediction';
import { spreadPositions, yearQuotas } from './quotas';

/**
 * One minute is cut out, which leaves a single five-minute candle incomplete.
 */
const minutes = walkMinutes('2025-12-30T00:00Z', 4).toSpliced(504, 1);
const asOf = Date.parse('2026-01-02T12:00Z');
const query = { asOf, referencePrice: 40_000, frameMinutes: 5, horizonMinutes: 10 };

async function archiveRun(bars = minutes, limit?: number) {
  const data = testArchive(bars);
  return backtestArchiveRegressionReference(data, await recognitionFrame(data, 5, 0, async () => {}), {
    ...query,
    limit,
  });
}

test('the line is that of least squares, and a pause counts as time', () => {
  const window = [
    [0, 10],
    [1, 13],
    [3, 13],
  ].map(([bar, c]) => ({ endTime: bar * 15 * minute, c }));
  // In candles, the mean time is 4/3 and the mean close 12. The products sum to 4 and the squares
  // to 14/3, hence the slope 6/7. Ten minutes are 2/3 of a candle after the last one at 3.
  expect(linearReferencePrediction(window, 15, 10)).toBeCloseTo(12 + (6 / 7) * (3 + 2 / 3 - 4 / 3), 9);
  expect(linearReferencePrediction(window.slice(0, 1), 15, 10)).toBe(10);
});

test('a sample is shared among the years and spread within them', () => {
  // Three places for five equal years give shares of 0.6, and the tie goes to the earlier years.
  expect(yearQuotas([100, 100, 100, 100, 100], 3)).toEqual([1, 1, 1, 0, 0]);
  // More is sought than exists, so the size falls to 1001 and both years are taken whole.
  expect(yearQuotas([1, 1000], 5000)).toEqual([1, 1000]);
  expect([spreadPositions(7, 1), spreadPositions(7, 3)]).toEqual([[3], [0, 3, 6]]);
});

test('the archive run and the chart run agree, and neither sees the future', async () => {
  const result = await archiveRun();
  // Candles with fewer than five minutes are left out, as the archive run does by itself.
  const bars = bucketsOf(minutes, 5).flatMap(([, own]) => (own.length === 5 ? joined(own) : []));
  const chart = await backtestRegressionReference({
    ...query,
    bars,
    scope: 's',
    symbol: 'NQ',
    source: 'x',
    now: asOf,
    limit: 1000,
    actualBars: closedAuditBars(minutes, asOf),
  });
  // The archive's original prices are compared, because its main ones are scaled to the reference
  // price.
  expect(result.records.map(one => [one.originTime, one.originalPredicted, one.originalActual])).toEqual(
    chart.records.filter(one => one.actual).map(one => [one.originTime, one.predicted, one.actual]),
  );
  expect(chart.missing).toBeGreaterThan(0);
  expect(result).toMatchObject({
    missing: chart.missing,
    incompleteFrames: 1,
    byYear: [{ year: 2025 }, { year: 2026 }],
  });
  // The first 30 records have no band.
  expect(result.records.findIndex(one => one.lower)).toBe(30);
  // The scale is 40,000 over the anchor: a move from 20,000 to 20,010 would become 40,020.
  expect(result.records[0].actual).toBeCloseTo(
    (chart.records[0].actual! * 40_000) / chart.records[0].anchor,
    9,
  );
  // Minutes from `asOf` onward become nonsense, and the records must stay identical.
  const noise = minutes.map(bar => (bar.time < asOf ? bar : { time: bar.time, o: 5, h: 5, l: 5, c: 5 }));
  expect((await archiveRun(noise)).records).toEqual(result.records);
  expect((await archiveRun(minutes, 50)).sampledCases).toBe(50);
});

test('a newer audit replaces the running one, and the same question is answered from memory', async () => {
  const snapshot = newSnapshot(
    { data: testArchive(minutes), dailyBars: [], indexes: new Map() },
    'imported',
    'nq',
  );
  const task = { snapshot: async () => snapshot, post: vi.fn(), pause: async () => {} };
  const { run } = modelAuditCommands()['model-audit'];
  const ask = (id: number) => run({ type: 'model-audit', id, query }, task);
  // The second request arrives while the first is running, so the first resolves to undefined and
  // posts why.
  expect(await Promise.all([ask(1), ask(2)])).toMatchObject([
    undefined,
    { type: 'model-audit-result', id: 2 },
  ]);
  expect(task.post.mock.calls[0][0]).toMatchObject({
    id: 1,
    text: 'Analyse remplacée par une nouvelle demande.',
  });
  task.post.mockClear();
  // The same query again posts no progress, which shows that nothing was computed anew.
  expect(await ask(3)).toMatchObject({ type: 'model-audit-result', id: 3 });
  expect(task.post).not.toHaveBeenCalled();
});
