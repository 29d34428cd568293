/*
 * Builds a repeatable market and a journal to run on it. Generated minute bars are made once when
 * the module loads and aggregated into the bars of each longer unit; `testMarket` then cuts them
 * at a given time into closed bars and a forming one. `testJournal` wires a journal with fixed
 * choices into a panel pass and hands back the reading of that pass. The bars are shared by all
 * markets, so a test must replace a closed bar rather than change it.
 */
import { createBarSeries, createLiveState } from '../../feeds/market-state';
import { externalBounds } from '../../feeds/shown-bounds';
import type { MarketState } from '../../feeds/types';
import { aggregateBars } from '../../market-time/candles/aggregation';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { calendarDay as day, globexBounds, minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { createPanelPass, type PanelReading } from '../../tables-alerts/panel-pass';
import { defaultBiasWeights } from '../analysis/bias-weights';
import type { JournalChoices } from '../panel/choices';
import type { JournalReaders } from '../readers';
import { createJournal, type Journal } from './journal';

const firstSession = Date.parse('2026-02-22T18:00-05:00');
const sessions = 13;
const olderDays = 120;

/** Every minute of two trading weeks. */
const minutes: readonly Bar[] = (() => {
  // A session counts 1380 minutes, or 23 hours, so 13 of them need 17,940 bars.
  const prices = randomBars(1380 * sessions);
  const times: number[] = [];
  // A day on which no session begins at this very time adds no minutes, and the loop goes on until
  // each price has its time.
  for (let start = firstSession; times.length < prices.length; start += day) {
    const session = globexBounds(start);
    if (session.start !== start) continue;
    for (let time = start; time < session.end; time += minute) times.push(time);
  }
  return prices.map((bar, index) => ({ ...bar, time: times[index] }));
})();

/**
 * One bar a day before the first session: index 0 lies 120 days ahead of it, index 119 one day.
 * They carry no `endTime`.
 */
const older: readonly Bar[] = randomBars(olderDays, { seed: 5 }).map((bar, index) => ({
  ...bar,
  time: firstSession - (olderDays - index) * day,
}));

/** The bars of a unit, whole ones only. */
function barsOf(key: string, length: number): readonly Bar[] {
  // Only the daily series reaches back before the first session.
  const bars: Bar[] = key === '1d' ? [...older] : [];
  // The step is `from = to` at the end, so the bounds must end after the minute they were asked
  // for, or the loop would never advance.
  for (let from = 0; from < minutes.length; ) {
    const { start, end } = externalBounds({ key, minutes: length }, minutes[from].time);
    let to = from;
    while (to < minutes.length && minutes[to].time < end) to++;
    // The bounds replace the times of the aggregate, so a bar starts and ends where its unit does,
    // even if its first minute comes later.
    bars.push({ ...aggregateBars(minutes, from, to)!, time: start, endTime: end });
    from = to;
  }
  return bars;
}

/**
 * A frame without `minutes` fails this comparison too. The minute series is used as it is and has
 * no `endTime`.
 */
const units = frames
  .filter(frame => frame.minutes! >= 1)
  .map(({ key, minutes: length = 1 }) => ({ key, bars: key === '1m' ? minutes : barsOf(key, length) }));

/** A Nasdaq future at a time within these weeks; a replay may hold the bars of the whole two weeks. */
export function testMarket(
  now: number,
  { replay = false, future = false }: { replay?: boolean; future?: boolean } = {},
): MarketState {
  // Only minutes that are over count: at 10:37:20 the last one is that of 10:36, and its close
  // becomes the price.
  const known = minutes.filter(({ time }) => time + minute <= now);
  const price = known[known.length - 1].c;
  const state = createLiveState('zirivez');
  state.contract = { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  for (const { key, bars } of units) {
    const endOf = (bar: Bar) => bar.endTime ?? bar.time + (key === '1d' ? day : minute);
    const closed = bars.filter(bar => endOf(bar) <= now);
    // The bars are in order, so the first one that hasn't ended follows the closed ones. It must
    // exist: `now` has to lie before the end of the series.
    const next = bars[closed.length];
    // The forming bar is made of known minutes even with `future`: one that began at 10:35 holds
    // 10:35 and 10:36 at 10:37:20. A minute bar has none yet and stands flat at the price.
    const seen = known.filter(({ time }) => time >= next.time);
    const current = { ...(aggregateBars(seen) ?? { o: price, h: price, l: price, c: price, v: 0 }) };
    // Either way this is a new array, so a test that adds or swaps bars leaves other markets
    // alone.
    const shown = future ? [...bars] : closed;
    state.series.set(key, {
      ...createBarSeries(),
      loadedAt: now,
      closed: shown,
      current: { ...current, time: next.time, endTime: next.endTime },
      ...(key === '1m' && { sessionMinutes: shown, indicatorHistory: shown }),
    });
  }
  // `replayTime` is left out for a live market, as its presence is what marks a replay.
  Object.assign(state, { feedReady: true, last: { price, time: now }, ...(replay && { replayTime: now }) });
  return state;
}

/** The choices of a trader who changed nothing. */
export const testChoices: JournalChoices = {
  horizon: '15m',
  units: new Set(),
  tradeMinutes: 30,
  rewardRisk: 1.5,
  chartSignals: true,
  elliott: true,
  squeeze: true,
  squeezeThreshold: 2,
  projection: false,
  enabled: () => true,
};

/** A journal with these choices, and the panel pass that runs it. */
export function testJournal(
  market: () => MarketState | undefined,
  readers: JournalReaders = {},
): { journal: Journal; run(): PanelReading } {
  const journal = createJournal({
    choices: { read: () => testChoices, weights: () => defaultBiasWeights },
    readers,
    isNasdaq: () => true,
    chartUnit: () => '5m',
    cards: () => ['5m', '15m', 'last-1h'],
  });
  const pass = createPanelPass({ market, threshold: () => 1.5 });
  let last: PanelReading | undefined;
  // The plans are put on the reading itself, so a test finds `planOf` on what `run` gives back.
  pass.add(1, 'journal', reading => {
    last = reading;
    reading.planOf = journal.run(reading);
  });
  return {
    journal,
    run() {
      pass.run();
      return last!;
    },
  };
}
