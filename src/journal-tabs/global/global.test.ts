/*
 * Checks the arithmetic of the blend and the building of the technical units on fixed numbers. The
 * blend tests share one base input and change a single aspect of it, so that a failure points to
 * one rule. The last test runs the technical reader with a mocked analysis over made-up minute
 * bars.
 */
import { expect, test, vi } from 'vitest';
import type { AnalyzeUnit } from '../../journal/pass/unit-analysis';
import { minute } from '../../market-time/time/clock';
import { combineGlobalAnalysis, type GlobalInput } from './blend';
import { globalProfile } from './profiles';
import { createGlobalTechnicalReader } from './technical';

/**
 * Thirty seconds into a minute, so there is a running minute that the windows have to leave out.
 */
const now = Date.parse('2026-03-05T20:00:30Z');
/**
 * A lessened score of -40 at a coverage of 0.8 comes back to -50 on the full scale. The age places
 * the major result before now.
 */
const macro = (age: number, qualified = true) => ({
  score: -40,
  coverage: 0.8,
  status: '',
  qualified,
  rows: [{ evidence: [{ impact: 'High', time: now - age * minute }] }],
});
/**
 * The macro result is 91 minutes old by default, just outside the transfer, so the base weights
 * apply unless a test asks otherwise.
 */
const blend = (key: string, more: Partial<GlobalInput> = {}) =>
  combineGlobalAnalysis({
    profile: globalProfile(key),
    now,
    scope: 'NQH6',
    replay: false,
    countries: ['US'],
    economy: [],
    technical: { score: 60, quality: 0.5, status: '' },
    fundamental: { score: 20, coverage: 0.5, status: '' },
    macro: macro(91),
    ...more,
  });

test('coverage lessens a block once, and the blocks add up to the score', () => {
  const { blocks, ...whole } = blend('daily');
  // Daily weighs 50, 25 and 25. Technical uses 25 at 60 and gives 15; fundamental uses 12.5 at 20
  // / 0.5 = 40 and gives 5; macro uses 20 at -50 and gives -10.
  expect(blocks.map(({ used, score, contribution }) => [used, score, contribution])).toEqual([
    [25, 60, 15],
    [12.5, 40, 5],
    [20, -50, -10],
  ]);
  // 15 + 5 - 10 is exactly the 10 points from which a direction is given.
  expect(whole).toMatchObject({ score: 10, coverage: 0.575, direction: 1, conflict: true });
});

// The edge of 90 minutes, the ceiling of 35 for macro, the first minute past the edge, and daily,
// which never transfers.
test.each([
  ['5m', 90, [70, 5, 25]],
  ['4h', 1, [45, 20, 35]],
  ['5m', 91, [85, 5, 10]],
  ['daily', 1, [50, 25, 25]],
])('%s, %i minutes after a major result: %j', (key, age, weights) => {
  expect(blend(key, { macro: macro(age) }).blocks.map(({ allocated }) => allocated)).toEqual(weights);
});

// Each row fails one condition. Replay and the foreign instrument leave one block, though it fills
// 50 per cent; 0.49 misses the technical minimum despite enough coverage; without macro the
// coverage is only 0.375.
test.each<Partial<GlobalInput>>([
  { replay: true, technical: { score: 100, quality: 1, status: '' } },
  { scope: 'ESH6', technical: { score: 100, quality: 1, status: '' } },
  { technical: { score: 100, quality: 0.49, status: '' } },
  { macro: macro(91, false) },
])('no direction with %j', more => {
  expect(blend('daily', more)).toMatchObject({ qualified: false, direction: 0 });
});

test('units are whole windows before the running minute, built once, and lessened by an old quote', () => {
  const start = now - 30_000;
  // The first 320 bars lie before the running minute at a price of 100. The later ones cost 999,
  // so that any leak shows in the highs.
  const closed = Array.from({ length: 400 }, (_, index) => {
    const time = start + (index - 320) * minute;
    const price = time < start ? 100 : 999;
    return { time, o: price, h: price, l: price, c: price, v: 1 };
  });
  const analyze = vi.fn<AnalyzeUnit>(
    () => ({ biasVotes: { a: 1, b: 1, c: 1 } }) as unknown as ReturnType<AnalyzeUnit>,
  );
  const read = createGlobalTechnicalReader(analyze, () => ({ a: 30, b: 30, c: 20, silent: 20 }));
  // As old as the "5m" profile's freshMinutes, which halves the quality. With 80 of 100 weight
  // points voting, 0.8 becomes 0.4.
  const market = { series: new Map([['1m', { closed }]]), last: { price: 100, time: now - 5 * minute } };
  const { units } = read(globalProfile('5m'), market, now);
  // 320 minutes hold 64 whole windows of 5, 21 of 15 and 10 of 30; the last falls short of the 20
  // bars required.
  expect(units.map(({ bars, quality }) => [bars, quality])).toEqual([
    [64, 0.4],
    [21, 0.4],
    [10, 0],
  ]);
  const windows = analyze.mock.calls[0][1].closed;
  expect(windows.every(({ h }) => h === 100)).toBe(true);
  read(globalProfile('5m'), market, now + 1000);
  // The 30-minute unit never reaches the analysis, so a read makes two calls and the third is the
  // 5-minute unit again. It must get the very same array, not an equal one.
  expect(analyze.mock.calls[2][1].closed).toBe(windows);

  // Taking out one recent minute leaves a gap that makes the window incomplete.
  closed.splice(318, 1);
  expect(read(globalProfile('5m'), market, now).units[0].status).toBe('Fenêtre continue complète absente.');
});
