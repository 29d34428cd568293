/*
 * Times the journal's trade step and some of the functions around it on a test market, and prints
 * the figures. The journal runs 60 times first; the single functions are then measured on that
 * market's bars and on the study that the latest trade reading gives. Nothing is asserted, so only
 * an exception or the limit of a minute makes it fail.
 */
import { it, vi } from 'vitest';
import { testJournal, testMarket } from '../pass/test-market';
import { closedBiasHistory } from '../statistics/closed-history';
import { createStudyStep } from '../statistics/step';
import { entryLevelProjection } from './level-projection';
import { prepareBars } from './prepared-bars';
import { comparableRangeCase, rangeRejection } from './range-rejection';
import { createTradeStep } from './step';

it('is quick', async () => {
  const now = Date.parse('2026-03-05T10:00-05:00') + 240 * 60_000 * 7 + 1500;
  // Only Date is faked. The market's time stands still while performance.now and setTimeout stay
  // real, as the timings and the pauses between runs need.
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.setSystemTime(now);
  const state = testMarket(now);
  const { journal, run } = testJournal(() => state);
  journal.group(
    'study',
    createStudyStep(() => {}),
  );
  const step = createTradeStep({ readers: {}, targets: () => ({}), refresh() {} });
  const times: number[] = [];
  journal.group('trade', pass => {
    const t = performance.now();
    const r = step.read(pass);
    times.push(performance.now() - t);
    return r;
  });
  for (let i = 0; i < 60; i++) {
    run();
    await new Promise(r => setTimeout(r, 5));
  }
  // Drops the 30 earliest timings as warm-up. With one read a run 30 are left, and index 15 of the
  // sorted ones is the upper of the middle two.
  times.splice(0, 30);
  console.log(
    'step median',
    times.sort((a, b) => a - b)[15],
    journal.latest(state, now)?.trade?.decision?.cases,
  );
  const bars = closedBiasHistory(state.series.get('5m')!);
  const time = (name: string, f: () => unknown) => {
    // These 20 calls aren't timed; the printed figure is the mean of the next 50, in milliseconds.
    for (let i = 0; i < 20; i++) f();
    const t = performance.now();
    for (let i = 0; i < 50; i++) f();
    console.log(name, (performance.now() - t) / 50);
  };
  const price = state.last!.price;
  console.log(bars.length);
  time('prepare', () =>
    prepareBars(bars, { frameMs: 300_000, asOf: now, maxBars: 50_000, globexIntraday: true }),
  );
  time('project', () =>
    entryLevelProjection(bars, {
      entry: price,
      side: 1,
      minutes: 30,
      tickSize: 0.25,
      asOf: now,
      nasdaq: true,
    }),
  );
  time('rejection', () => rangeRejection(bars, 0.25, price));
  const trade = journal.latest(state, now)!.trade!;
  time('study', () => trade.readStudy('5m', bars, 6));
  const study = trade.readStudy('5m', bars, 6);
  time('range cases', () => {
    const t = comparableRangeCase({ ...study }, 0.25, 1);
    for (const { index } of study.potCases) t(index);
  });
  console.log(study.potCases.length, study.bars.length);
}, 60_000);
