/*
 * Runs a real pass over a replayed market and asks the review for biases and analyses of it.
 * `snapshotOf` builds everything anew for each call, so no kept bias or study passes from one test
 * to the next.
 */
import { expect, test } from 'vitest';
import { testJournal, testMarket } from '../pass/market.fixture';
import type { JournalReaders } from '../readers';
import { createTradeStep } from '../trade/step';
import { createTradeReview } from './snapshot';

/**
 * Twenty seconds past 10:37 lies inside a 5 minute bar, so that unit has an unfinished bar at this
 * time.
 */
const now = Date.parse('2026-03-05T10:37:20-05:00');
const daily = { weights: { '1d': 100 }, resolution: '15m', biasResolution: '1d', durationMs: 3_600_000 };

/**
 * The given readers reach only the review; the trade step has its own empty ones. The step must be
 * registered before `run`, because the review gives no snapshot for a pass without a trade.
 */
function snapshotOf(future = false, readers: JournalReaders = {}) {
  const market = testMarket(now, { replay: true, future });
  const { journal, run } = testJournal(() => market);
  journal.group('trade', createTradeStep({ readers: {}, targets: () => ({}), refresh() {} }).read);
  run();
  const pass = journal.latest(market, now)!;
  const review = createTradeReview({ readers, readArchive: () => undefined, refresh() {} });
  return { pass, snapshot: review(pass)! };
}

test('the bias of one unit is that unit’s, with its arguments, its levels and the guards of the pass', () => {
  const { pass, snapshot } = snapshotOf();
  // All weight on one unit and a trade of 30 minutes. The consensus may then hold that unit only,
  // whereas the confluence must still be the one of the pass.
  const plan = snapshot.biasFor({ '5m': 100 }, 1_800_000);
  const row = pass.units.chartRow('5m');
  expect(plan.consensus!.units.map(({ key }) => key)).toEqual(['5m']);
  expect(plan.entry.confluence).toBe(pass.trade!.entry.confluence);
  const { signals, levels } = plan.journal();
  expect(signals.filter(({ text }) => text!.startsWith('5 min · ')).length).toBeGreaterThan(3);
  const momentum = { key: 'regression', direction: row.biasVotes!.regression };
  expect(signals).toContainEqual(expect.objectContaining(momentum));
  expect(levels).toContainEqual(expect.objectContaining({ label: 'Plus haut 5 min', price: row.bar!.h }));
});

test('a replay’s future changes no analysis', () => {
  // The two profiles take different ways: the first goes through the closed days, the second takes
  // its bias from the unit it names. Comparing the plans as JSON covers all their plain data.
  const read = (future: boolean) => {
    const { analysisFor } = snapshotOf(future).snapshot;
    return JSON.stringify(
      [daily, { weights: { '5m': 100 }, resolution: '5m' }].map(one => analysisFor(one).plan),
    );
  };
  expect(read(true)).toBe(read(false));
});

test.each([
  [true, 'Chargement du biais 1J depuis l’archive'],
  [undefined, 'Biais 1J indisponible'],
])('too few closed days give no daily direction (archive pending: %s)', (pending, label) => {
  const archive = {
    historicalDailyBars: () => ({ bars: [], pending }),
  } as unknown as JournalReaders['archive'];
  const { pass, snapshot } = snapshotOf(false, { archive });
  // Replacing the source after the snapshot was made still works, because the analysis looks it up
  // only when asked.
  pass.market.sources.of = () => undefined;
  expect(snapshot.analysisFor(daily).plan).toMatchObject({ direction: undefined, label });
});
