/*
 * Tests the equity reader and the session journal on small made-up replays, with maps in place of
 * the database. The equity tests compare a reader that goes on from its last position with a new
 * one and with the ledger. The journal tests record a state, then look at what reached the maps or
 * what a second journal reads from them.
 */
import { expect, test } from 'vitest';
import { Random } from '../../../../desk/random';
import { replayNetPnl } from '../../../trading/simulated/ledger';
import type { TradeChart } from '../types';
import type { JournalStore } from './database';
import { createReplayEquityTracker } from './equity';
import { bar, fills, playTo, replayAt } from './replay.fixture';
import { createSessionJournal } from './session-journal';
import type { RecordedReplay, ReplaySessionSnapshot } from './types';

/**
 * `disk` outlives the journals: each one made by `open` shares it, as a later visit would.
 * `writes` counts accepted writes only.
 */
function journalOf(running?: RecordedReplay) {
  const disk = {
    sessions: new Map<string, ReplaySessionSnapshot>(),
    charts: new Map<string, TradeChart>(),
    writes: 0,
    isFull: false,
  };
  // Nothing is awaited inside, so an accepted write is in the maps when the call returns, while a
  // refused one becomes a rejected promise.
  async function write(run: () => void): Promise<void> {
    if (disk.isFull) throw new Error('full');
    disk.writes++;
    run();
  }
  const store: JournalStore = {
    sessions: async () => [...disk.sessions.values()],
    chart: async key => disk.charts.get(key),
    saveSession: snapshot => write(() => disk.sessions.set(snapshot.id, snapshot)),
    saveCharts: charts => write(() => (disk.charts = new Map([...disk.charts, ...charts]))),
  };
  const open = (state?: RecordedReplay) =>
    createSessionJournal(
      () => state,
      store,
      () => {},
    );
  return { disk, open, journal: open(running) };
}

/**
 * The first and last bars hold the fills, so their wide wicks must not count; only 108 and 97 in
 * the middle may.
 */
const swing = [bar(0, 100, 150, 50), bar(1, 101, 108, 97), bar(2, 105, 150, 50)];

// A point is worth 20 dollars. The long goes to +40 at 102, then to -20 at 99: a fall of 60,
// before the close at 101 leaves 20. The short goes from +20 to -40.
test.each([
  [1, { net: 20, latent: 20, drawdown: 60, open: 1, unit: 'usd' }],
  [-1, { net: -20, latent: -20, drawdown: 60, open: 1, unit: 'usd' }],
])('a position of %i meets its favourable extreme first', (size, equity) => {
  const state = replayAt([bar(0, 100, 150, 50), bar(1, 101, 102, 99)], fills([0, size, 100]));
  expect(createReplayEquityTracker(state)()).toEqual(equity);
});

test('the followed equity is the rebuilt one and the account’s own, whenever it was read', () => {
  const random = new Random(7);
  let price = 20_000;
  const bars = Array.from({ length: 600 }, (_, at) =>
    bar(at, (price += Math.round(random.normal() * 8) / 4), price + 2, price - 2),
  );
  const state = replayAt(bars, [], { costs: { commission: 0.5, fee: 0.75 } });
  const followed = createReplayEquityTracker(state);
  const traded: [number, number, number][] = [];
  for (let revealed = 1; revealed <= bars.length; revealed++) {
    playTo(state, revealed);
    // Reading only now and then makes the reader catch up over stretches of different lengths.
    if (random.next() < 0.3) followed();
    if (random.next() > 0.1) continue;
    traded.push([revealed - 1, random.next() < 0.5 ? 1 : -1, state.last!.price]);
    state.orders = fills(...traded);
    expect(followed()).toEqual(createReplayEquityTracker(state)());
    // The ledger's equity includes the starting balance of 50,000, which the reader leaves out.
    expect(followed()!.net).toBeCloseTo(
      replayNetPnl({ ...state, dailyPnlBaseline: 0, dailyCostBaseline: 0 }).equity! - 50_000,
    );
  }
  // Guards against a run with so few trades that the comparisons above would prove little.
  expect(traded.length).toBeGreaterThan(30);
});

test('what is stored doesn’t depend on the bars after the clock', () => {
  const stored = [100, 9000].map(future => {
    // Bars from 400 on differ between the two runs, but only the first 400 are played. One of the
    // two contracts stays open.
    const bars = Array.from({ length: 900 }, (_, at) => bar(at, at < 400 ? 100 + (at % 7) : future));
    const { journal, disk } = journalOf();
    journal.record(playTo(replayAt(bars, fills([5, 2, 105], [399, -1, 100])), 400));
    return [disk.sessions, disk.charts];
  });
  expect(stored[0]).toEqual(stored[1]);
});

test('a closing is stored once with its excursions and chart, and a jump back takes it away', async () => {
  const { journal, disk, open } = journalOf();
  journal.record(replayAt(swing, []));
  expect(disk.writes).toBe(0);
  const state = replayAt(swing, fills([0, 2, 100], [2, -2, 105]));
  for (const trades of [true, true, false]) journal.record(state, { trades });
  // One write for the session and one for its chart: recording the same state again adds none.
  expect(disk.writes).toBe(2);

  const later = open();
  await later.load();
  const [{ trades }] = later.sessions();
  // Five points on two contracts give 200; the middle bar's -3 and +8 points give -120 and 320.
  expect(trades).toMatchObject([{ gross: 200, mae: -3, mfe: 8, maeUsd: -120, mfeUsd: 320 }]);
  expect((await later.chart('one', trades[0]))!.bars).toHaveLength(3);

  // The same replay without its orders: its session stays, emptied of trades and equity.
  journal.record(replayAt(swing, []));
  expect(disk.sessions.get('one')).toMatchObject({ trades: [], equity: undefined });
});

test('a replay by the minute gives estimates and minute candles', async () => {
  const bars = [0, 60, 120].map(second => bar(second, 100, 103, 99));
  const state = replayAt(bars, fills([0, 1, 100], [120, -1, 100]), {
    replayData: { bars, executionPeriod: 60_000 },
  });
  // Nothing is recorded here: the session and the chart come from the running replay.
  const { journal } = journalOf(state);
  await journal.load();
  const [{ trades }] = journal.sessions();
  expect(trades).toMatchObject([{ mae: -1, mfe: 3, minuteEstimate: true }]);
  expect(await journal.chart('one', trades[0])).toMatchObject({ step: 60_000 });
});

test('a refused write is told, and made again by the next record', async () => {
  const { journal, disk } = journalOf();
  const state = replayAt(swing, fills([0, 2, 100], [2, -2, 105]));
  disk.isFull = true;
  journal.record(state);
  await expect.poll(journal.storageFailed).toBe(true);
  disk.isFull = false;
  journal.record(state);
  // The second record has filled both maps, but right after it the failure is still reported.
  expect([disk.sessions.size, disk.charts.size, journal.storageFailed()]).toEqual([1, 1, true]);
});
