/*
 * Tests the reader of bias studies on made-up minute bars: what it scores again, how far back it
 * looks, where a pause cuts the history, and how a study fails or gets replaced. `reader` turns
 * the call-back into a promise, so that the tests before the last await finished studies; the last
 * one calls the reader directly to see a pending record. A window of 80 bars runs through the
 * numbers: place 79 is the first that can be scored.
 */
import { expect, test, vi } from 'vitest';
import type { Bar } from '../../market-time/types';
import type { BiasScorer } from './bias-study';
import { commentaryScoresForHistory } from './history-scores';
import { minute, start, testMinutes } from './minutes.fixture';
import { createBiasStatistics } from './study-reader';
import type { BiasStudy } from './types';

/** Leans the way of the last three closes. */
const byCloses: BiasScorer = closed => (_, price) => ({
  direction: Math.sign(price - closed[closed.length - 4].c),
  strength: 'normale',
});

function reader(scorer: BiasScorer = byCloses, caseLimit?: number) {
  let finish = () => {};
  // The arrow looks `finish` up at each call; passing `finish` itself would tie the reader to the
  // empty function.
  const read = createBiasStatistics(scorer, () => finish(), caseLimit);
  return async (bars: readonly Bar[], key = '1m', extraBars = 0): Promise<BiasStudy> => {
    const study = read(key, bars, undefined, extraBars);
    if (study.pending) await new Promise<void>(resolve => (finish = resolve));
    return study;
  };
}

test('a study that grows bar by bar is the one made at once, and reads each bar only once', async () => {
  const bars = testMinutes(260);
  const scorer = vi.fn<BiasScorer>(commentaryScoresForHistory);
  const read = reader(scorer);
  const first = await read(bars.slice(0, 250));
  expect(await read(bars.slice(0, 250).map(bar => ({ ...bar })))).toBe(first);
  scorer.mockClear();
  const grown = await read(bars);
  // Places 250 to 259; the older scores are taken over.
  expect(scorer).toHaveBeenCalledTimes(10);
  expect(grown).toEqual(await reader(commentaryScoresForHistory)(bars));
  // Nothing that came later has changed a case.
  const known = (study: BiasStudy) => study.cases.filter(({ index }) => index < 249);
  // Bar 249 was the last one then, so its case could only come with bar 250.
  expect(known(grown)).toEqual(first.cases);

  // A repaired bar is in 80 windows.
  bars[200] = { ...bars[200], v: 7 };
  scorer.mockClear();
  expect(await read(bars)).not.toBe(grown);
  // Only the windows ending at places 200 to 259 exist here and hold the bar: 60, not 80.
  expect(scorer).toHaveBeenCalledTimes(60);
});

test.each([
  ['79 bars are too few', 79, 0, 650, undefined],
  ['80 bars have a trend, but no case', 80, 0, 650, undefined],
  ['cases reach as far as their limit', 2000, 0, 650, 1349],
  ['touches reach further back', 2000, 120, 650, 1229],
] as const)('%s', async (_, count, extraBars, limit, first) => {
  const { potCases, cases, directions } = await reader(byCloses, limit)(testMinutes(count), '1m', extraBars);
  // The last bar has no next one to follow it: 1999 − 650 = 1349, and 120 extra bars lead back to
  // 1229.
  expect(potCases[0]?.index).toBe(first);
  expect(cases[0]?.index ?? 1349).toBeGreaterThanOrEqual(1349);
  // Directions begin 30 bars before the first of these cases, at 1319 or 1199.
  expect(directions.findIndex(direction => direction !== undefined)).toBe(
    first === undefined ? (count < 80 ? -1 : 79) : first - 30,
  );
});

test.each([
  ['a minute missing', { time: 30_001 }, false],
  ['half a bar late', { time: 30_000 }, true],
  ['another contract', { contractCode: 'NQM5' }, false],
])('a pause between two bars: %s', async (_, change: { time?: number; contractCode?: string }, follows) => {
  // Later bars move together, so only the step from 99 to 100 changes: 90 000 ms still follows, 90
  // 001 doesn't.
  const bars = testMinutes(120).map((bar, index) =>
    index < 100 ? bar : { ...bar, time: bar.time + (change.time ?? 0), contractCode: change.contractCode },
  );
  const { potCases, cases } = await reader()(bars);
  expect(potCases.some(({ index }) => index === 99)).toBe(follows);
  expect(cases.find(({ index }) => index === 100)?.regime?.age === 1).toBe(!follows);
});

test('a trend as old as the study may be older; a failed study says why and has no case', async () => {
  const rising = Array.from({ length: 130 }, (_, index) => {
    const o = 20_000 + 10 * index;
    return { time: start + index * minute, o, h: o + 11, l: o - 1, c: o + 10 };
  });
  const { regime, cases } = await reader()(rising);
  // The first 79 bars have no full window, which leaves 130 − 79 = 51 with a direction.
  expect(regime).toEqual({ direction: 1, age: 51, group: '31+', alignment: 'aligned', limited: true });
  // The next bar opens at this close, so its high is 11 above, its low 1 below and its close 10
  // above.
  expect(cases[0]).toMatchObject({ up: 11, down: 1, change: 10, continued: true, reversal: false });

  const failing = reader(closed => {
    // Place 79 is the newest bar of the window. The error has no message, so the French text
    // stands in.
    if (closed[79].time > start + 100 * minute) throw new Error();
    return byCloses(closed);
  });
  const failed = await failing(rising);
  expect(failed).toMatchObject({
    error: 'Calcul statistique indisponible.',
    cases: [],
    potCases: [],
    directions: [],
  });
});

test('a study that another one replaced stays pending', async () => {
  const onUpdate = vi.fn();
  const read = createBiasStatistics(byCloses, onUpdate);
  const old = read('1m', testMinutes(200));
  // The same key and reach: this study takes the first one's place before its work begins.
  const next = read('1m', testMinutes(201));
  await vi.waitFor(() => expect(onUpdate).toHaveBeenCalled());
  expect([old.pending, next.pending]).toEqual([true, false]);
  expect(onUpdate).toHaveBeenCalledOnce();
});
