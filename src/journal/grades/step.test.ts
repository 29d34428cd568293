/*
 * Checks when the grades step compares scenarios and when it lets a trade call through. A
 * simulated journal runs with a real trade step whose result is partly overwritten, so that each
 * test controls the call, its sample and its account. The clock is fixed, and the first test moves
 * it by hand and puts it back.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { testJournal, testMarket } from '../pass/market.fixture';
import type { JournalReaders } from '../readers';
import type { OutcomeSample } from '../statistics/types';
import { createTradeStep } from '../trade/step';
import type { TradeIdea } from '../trade/types';
import { call, outcomes, sizing } from './scenario.fixture';
import { createGradesStep } from './step';
import type { PassGrades, TradeCall } from './types';

const now = Date.parse('2026-03-05T10:00-05:00');
vi.useFakeTimers({ toFake: ['Date'], now });
afterAll(() => void vi.useRealTimers());

interface Situation {
  sample?: OutcomeSample;
  readers?: JournalReaders;
  quoteAge?: number;
  /** Changes of the call. */
  changed?: Partial<TradeCall>;
}

/** The grades of a pass in which the journal calls a trade that no guard forbids. */
function judge({
  sample = outcomes(60, 100),
  readers = {},
  quoteAge = 0,
  changed,
}: Situation = {}): PassGrades | undefined {
  const state = testMarket(now);
  const { price } = state.last!;
  // Only the time of the last price moves back; the price itself stays, so the levels are the same
  // for every quote age.
  state.last = { price, time: now - quoteAge };
  const { journal, run } = testJournal(() => state, readers);
  const trade = createTradeStep({ readers, targets: () => ({}), references: () => undefined, refresh() {} });
  journal.group('trade', pass => {
    // The call follows the bias of the simulated market, and a neutral bias counts as long. At a
    // price of 100, a long gets its stop at 80 and its target at 140.
    const side = pass.bias.plan.direction === -1 ? -1 : 1;
    const [entry, stop, target] = [price, price - side * 20, price + side * 40];
    const idea: TradeIdea = { side, entry, stop, target, durationMs: 1_800_000 };
    // The real reading comes first and the fixed fields replace its own. The empty entry and the
    // undefined block keep the market's own guards from deciding the outcome.
    return {
      ...trade.read(pass),
      entry: {},
      blocked: undefined,
      idea,
      decision: { ...call(idea), ...changed },
      sizing: {
        ...sizing,
        idea,
        sample,
        asOf: now,
        quality: { ...sizing.quality, trendDirection: side, momentumDirection: side },
        continuation: { total: 50, continued: 40, direction: side },
      },
      size: { suggested: 2, key: 'A1' },
    };
  });
  const step = createGradesStep({
    readers,
    analyze: journal.analyze,
    consensusUnits: () => [],
    refresh() {},
  });
  journal.group('grades', step);
  run();
  return journal.latest(state, now)?.grades;
}

test('while only the consensus log wants them, the scenarios are compared once a second', () => {
  // One state serves all runs, because a kept comparison is dropped as soon as the state is
  // another object.
  const state = testMarket(now);
  const { journal, run } = testJournal(() => state);
  const needs = { readers: {}, refresh() {} };
  const trade = createTradeStep({ ...needs, targets: () => ({}), references: () => undefined });
  // Without this the step might have a call to judge, and then it compares on every pass and
  // forgets the kept comparison.
  journal.group('trade', pass => ({ ...trade.read(pass), decision: undefined }));
  journal.group('grades', createGradesStep({ ...needs, analyze: journal.analyze, consensusUnits: () => [] }));
  journal.demand('consensus-log', () => true);
  const comparedAt = (after: number) => {
    vi.setSystemTime(now + after);
    run();
    return journal.latest(state, now + after)!.grades!.summary!.asOf - now;
  };
  // At 300 and 999 ms the first comparison still holds. At 1100 it is too old and is made anew, at
  // 1900 that one is 800 ms old and holds, and at 2200 its age is 1100 again.
  expect([0, 300, 999, 1100, 1900, 2200].map(comparedAt)).toEqual([0, 0, 0, 1100, 1100, 2200]);
  vi.setSystemTime(now);
});

test('a trade call passes its size, the account’s rule and its card, also while nobody looks at the cards', () => {
  const allowed = judge();
  expect(allowed).toMatchObject({ decision: { sizing: { suggested: 2 } }, message: undefined });
  // Nobody demanded the cards, so the summary is left out, although the call was judged by its
  // card.
  expect(allowed?.summary).toBeUndefined();

  // Set for both sides below, so the case doesn't depend on which way the simulated bias points.
  const rule = { allowed: false, reason: 'Sens bloqué.' };
  const withdrawn: [PassGrades | undefined, RegExp | undefined][] = [
    [judge({ sample: outcomes(20, 24) }), /^Taille proposée nulle pour Compte A1/],
    [
      judge({ readers: { technicalRisk: () => ({ 1: rule, [-1]: rule }) } }),
      /^Gestion du risque\. Sens bloqué\.$/,
    ],
    [judge({ changed: { sizing: undefined } }), /^Entrée à confirmer\.$/],
    [judge({ quoteAge: 120_000 }), undefined],
  ];
  for (const [grades, reason] of withdrawn) {
    expect(grades?.decision).toBeUndefined();
    // The case with a quote two minutes old has no pattern: there only the missing call is
    // checked.
    if (reason) expect(grades?.message).toMatch(reason);
  }
});
