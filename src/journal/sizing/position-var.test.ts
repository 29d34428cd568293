/*
 * Checks how past bars become a loss per contract, how an archive's answer is converted to the
 * same result, and when such a result may be applied to a trade. Small generated bar lists with
 * known falls go through the historical reader, so the expected ranks can be worked out by hand.
 * One archive result is then made and passed to the validation, with one field of the trade
 * changed at a time.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { VarDistribution } from '../../recognition/archive/types';
import {
  archivePositionVaR,
  historicalPositionVaR,
  type PositionVarRequest,
  validatedPositionVaR,
} from './position-var';

/**
 * Half a dollar for a quarter point makes 2 dollars a point, so a loss of 50 points costs 100
 * dollars.
 */
const contract = { id: '1', name: 'MNQZ5', tickSize: 0.25, tickValue: 0.5 };
const horizonMs = 5 * minute;
/** Five-minute windows of one bar each; window i falls by i hundredths of a per cent. */
const falls = (count: number): Bar[] =>
  Array.from({ length: count }, (_, place) => {
    // At a price of 20,000, a fall of one hundredth of a per cent is 2 points: window 94 loses
    // 188.
    const c = 10_000 - place;
    return { time: place * horizonMs, o: 10_000, h: 10_000, l: c, c };
  });
type Options = Partial<PositionVarRequest & { frameMs: number; maxBars: number }>;
const read = (bars: Bar[], change: Options = {}) =>
  historicalPositionVaR(bars, {
    horizonMs,
    frameMs: horizonMs,
    asOf: bars.length * horizonMs,
    side: 1,
    price: 20_000,
    contract,
    ...change,
  });

test('takes the nearest rank of enough past losses', () => {
  // One window short of the minimum, the count is still told but no loss is given.
  expect(read(falls(99))).toMatchObject({ available: false, n: 99, minSamples: 100 });
  // The 95th, 96th and 114th smallest losses: 94, 95 and 113 hundredths of a per cent.
  const points = [100, 101, 120].map(count => read(falls(count)).lossPoints);
  expect(points).toEqual([188, 190, 226].map(value => expect.closeTo(value, 6)));
  expect(read(falls(499), { confidence: 0.99 }).available).toBe(false);
  expect(read(falls(500), { confidence: 0.99 }).lossPoints).toBeCloseTo(2 * 494);
  // A short gains in these falls. Its ranked loss would be -12 points, and it is raised to 0.
  expect(read(falls(120), { side: -1 })).toMatchObject({ lossPoints: 0, lossPerContract: 0 });
});

test('windows hold all their minutes, of one contract, known at the time', () => {
  const bars = Array.from({ length: 10 }, (_, place): Bar => {
    return { time: place * minute, o: 100, h: 101, l: 99, c: 100 };
  });
  const countIn = (list: Bar[], change: Options = {}) =>
    read(list, { frameMs: minute, asOf: 10 * minute, ...change }).n;
  expect(countIn(bars)).toBe(2);
  // One millisecond before its end the last bar isn't closed, so the second window has four
  // minutes.
  expect(countIn(bars, { asOf: 10 * minute - 1 })).toBe(1);
  expect(countIn(bars.filter((_, place) => place !== 4))).toBe(1);
  // The change of contract after three bars starts a new window with the fourth. It fills at the
  // eighth bar and two are left over.
  expect(countIn(bars.map((bar, place) => ({ ...bar, contractCode: place < 3 ? 'U5' : 'Z5' })))).toBe(1);
  // The repeated bar breaks the run of three, so counting starts again after it.
  expect(countIn([...bars.slice(0, 3), bars[2], ...bars.slice(3)])).toBe(1);
  // Bars after the time never push known ones out.
  const early = read(falls(300), { asOf: 150 * horizonMs, maxBars: 120 });
  expect(early).toMatchObject({ n: 120, examinedBars: 120, truncated: true });
});

test('refuses what it can’t measure', () => {
  const reasons = [
    { confidence: 0.9 },
    { horizonMs: 45 * minute },
    { horizonMs: 30 * minute, frameMs: 7 * minute },
    { frameMs: 500 },
    { price: 0 },
    { contract: {} },
  ].map(change => read(falls(120), change).reason.slice(0, 12));
  // The texts follow the order of the changes above. Cut to twelve characters, they tell which
  // check refused, not its full wording.
  expect(reasons).toEqual([
    ...['Niveau VaR n', 'Horizon VaR ', 'Unité histor', 'Unité histor', 'Heure de réf', 'Heure de réf'],
  ]);
});

test('an archive’s losses count only for its horizon and its past', () => {
  const asOf = Date.UTC(2025, 0, 2);
  const coverage = { start: '2020-01-01T00:00:00Z', end: '2025-01-01T00:00:00Z' };
  const summary: VarDistribution = {
    horizonMs,
    frameMs: minute,
    asOf,
    n: 1000,
    examinedBars: 5000,
    skippedBars: 0,
    quantiles: { long: { 0.95: 0.0025 }, short: { 0.95: 0.002 } },
    coverage: { ...coverage, archiveStart: coverage.start, archiveEnd: coverage.end },
  };
  const request = { horizonMs, asOf, side: 1, price: 20_000, contract };
  const result = archivePositionVaR(summary, request);
  expect(result).toMatchObject({ available: true, lossPoints: 50, lossPerContract: 100 });
  expect(archivePositionVaR({ pending: true }, request)).toMatchObject({ available: false, pending: true });
  const late = { ...summary.coverage!, end: '2025-01-03T00:00:00Z' };
  // With 5000 minutes examined, at most 1000 windows of five minutes fit, so 1001 is refused. The
  // last coverage ends after the time of the answer itself.
  const refused = [{ horizonMs: 2 * horizonMs }, { n: 1001 }, { asOf: asOf + 1 }, { coverage: late }];
  for (const change of refused)
    expect(archivePositionVaR({ ...summary, ...change }, request).available).toBe(false);

  const idea = { side: 1, entry: 20_000, stop: 19_900, target: 20_200, durationMs: horizonMs } as const;
  const fits = (change: object) =>
    validatedPositionVaR(result, { idea, contract, asOf, ...change }).available;
  expect(fits({})).toBe(true);
  // A quarter point of entry or another contract name is enough to refuse the result, as is a
  // sizing time before it was made.
  for (const change of [
    { confidence: 0.99 },
    { idea: { ...idea, entry: 20_000.25 } },
    { contract: { ...contract, name: 'MNQH6' } },
    { asOf: asOf - 1 },
  ])
    expect(fits(change)).toBe(false);
});
