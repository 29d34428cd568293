/*
 * Checks that a replay reaches the same state whichever way it got there, and that accounts and
 * observers receive what they are due in long jumps and failures. Bars come from seeded walks, so
 * a failure can be repeated. Tests move by chart units through `playback`, or call
 * `run.advance(count, now)` directly; there the count and the time must agree, so with one bar a
 * second 900 bars belong to 15 minutes after the start.
 */
import { expect, test, vi } from 'vitest';
import { calendarDay, hour, minute } from '../../market-time/time/clock';
import type { CompositeAlertRule } from '../../tables-alerts/conditions/types';
import { replayOf } from '../data/replay.fixture';
import type { ReplayState } from '../types';
import { loggedAlerts, ownAlerts } from './alerts.fixture';
import { refreshMainReplayHistory, replayDailyHistoryStatus } from './daily-depth';
import { playerOf } from './player.fixture';
import { walkedSeconds } from './tape.fixture';

// Thursday, 09:30 in New York.
const start = Date.parse('2026-03-05T14:30Z');

/**
 * Picks the parts of a state that two runs can be compared by, without the account or `statsId`.
 * Closed candles are compared over the last 500 of each unit, and the session volume by what it
 * reads at the replay time.
 */
function marketOf({ series, last, replayTime, revealed, sessionVolume }: ReplayState) {
  const units = [...series].map(([key, { closed, current, smas, sessionSummaries }]) => ({
    key,
    closed: closed.slice(-500),
    current,
    smas,
    sessionSummaries,
  }));
  return { units, last, replayTime, revealed, poc: sessionVolume.read(replayTime) };
}

test('a step back equals a fresh run to that time, alerts included, and delivers none', () => {
  const data = replayOf(walkedSeconds(start - 3 * hour, start + 22 * minute), start);
  const notify = vi.fn(() => true);
  const back = playerOf(data, undefined, loggedAlerts(notify));
  for (let step = 0; step < 4; step++) back.playback.moveByBar(1);
  expect(notify).toHaveBeenCalled();
  // Forgets the calls of the forward steps, so that the last check on `notify` covers the steps
  // back alone.
  notify.mockClear();
  const { statsId } = back.state();
  // Four steps of five minutes reach 20 minutes after the start. One minute back gives 19, and the
  // next step, on the chart's own 5m unit, lands on the boundary at 15 minutes, which is 900 bars.
  back.playback.moveByBar(-1, '1m');
  back.playback.moveByBar(-1);

  const fresh = playerOf(data, undefined, loggedAlerts());
  for (let count = 1; count <= 900; count++) fresh.run.advance(count, start + count * 1000);
  expect(marketOf(back.state())).toEqual(marketOf(fresh.state()));
  expect(back.state().alertTotal).toBe(fresh.state().alertTotal);
  expect(notify).not.toHaveBeenCalled();
  expect(back.state().statsId).toBe(statsId);
});

test('after any move each own alert begins and ends as in a straight run', () => {
  const data = replayOf(walkedSeconds(start - 3 * hour, start + hour), start);
  const rule = (frame: string, threshold: number): CompositeAlertRule => ({
    id: `${frame} ${threshold}`,
    name: `${frame} ${threshold}`,
    mode: 'both',
    enabled: true,
    conditions: [{ join: 'and', type: 'price-level', frame, threshold, direction: 1 }],
  });
  // The close halfway through the hour, so the walk is certain to meet this level.
  const price = data.bars.at(1800)!.c;
  const rules = [rule('1m', price), rule('1m', price - 5), rule('5m', price)];
  const observed = {
    observers: [ownAlerts(rules, ['unit:regression:1', 'unit:regression:-1', 'unit:fvg:touch:1'])],
    ruleIds: () => [],
  };
  const straight = playerOf(data, undefined, observed);
  straight.run.advance(3600, start + hour);
  const all = straight.state().alerts;
  // Without enough ended alerts the comparisons below could pass on nearly empty lists.
  expect(all.filter(({ endTime }) => endTime).length).toBeGreaterThan(10);

  const { playback, state } = playerOf(data, undefined, observed);
  let seed = 7;
  for (let move = 0; move < 60; move++) {
    // The fixed seed repeats the same 60 moves on each run. The first value is 7 × 48,271 =
    // 337,897: modulo 5 it gives 2, so the move goes forward, and modulo 3 it gives 1, so the unit
    // is 5m.
    seed = (seed * 48_271) % 2_147_483_647;
    playback.moveByBar(seed % 5 < 2 ? -1 : 1, ['1m', '5m', '15m'][seed % 3]);
    const now = state().replayTime;
    // The straight run already knows the whole hour. Alerts that begin after `now` are left out,
    // and an end still to come is blanked: one that begins at minute 10 and ends at 15 is still
    // open at minute 12.
    const known = all
      .filter(({ time }) => time <= now)
      .map(entry => ({ ...entry, endTime: entry.endTime! <= now ? entry.endTime : undefined }));
    expect(state().alerts, `move ${move}`).toEqual(known);
  }
});

test.each([
  ['over a weekend', 5000, 5, false],
  ['whose old seconds were dropped', 1000, 1.4, true],
])('a jump back in a replay %s gives the candles of a fresh run', (_, every, days, long) => {
  const data = replayOf(walkedSeconds(start - hour, start + days * calendarDay, every), start, { long });
  const back = playerOf(data);
  back.run.advance(data.bars.length, data.bars.at(-1)!.time);
  // Proves that each case is the one its title names: only the long replay may hold 24,000 candles
  // of one second or fewer, the other must exceed that.
  expect(back.state().series.get('1s')!.closed.length <= 24_000).toBe(long);
  const count = Math.floor(data.bars.length * 0.7);
  const { time } = data.bars.at(count - 1)!;
  back.run.start(data, { rewindTo: time });
  // `start` has kept the replaced state because the data object is the same; this rebuilding
  // advance may take its candles from a checkpoint and then lets it go. Without the third argument
  // the kept candles would not be used.
  back.run.advance(count, time, true);

  const fresh = playerOf(data);
  fresh.run.advance(count, time);
  expect(marketOf(back.state())).toEqual(marketOf(fresh.state()));
});

test('a long jump forward gives every bar to the account and every candle to the trader’s own rules', () => {
  const data = replayOf(walkedSeconds(start - hour, start + 150 * minute), start);
  let bars = 0;
  // The count never falls below zero, so `bar` reports no fill while it counts. Indicators are
  // needed for the first 60 bars only.
  const account = () => ({ bar: () => ++bars < 0, needsIndicators: () => bars < 60, end() {} });
  const candles = new Set<number>();
  const signals: number[] = [];
  const { run } = playerOf(data, account, {
    observers: [
      {
        // A set, since the same closed 5s candle can be seen at several seconds.
        rules: ({ series }) => candles.add(series.get('5s')!.closed.at(-1)!.time),
        signals: (_, time) => signals.push(time),
      },
    ],
  });
  run.advance(9000, start + 150 * minute);
  expect(bars).toBe(9000);
  // 9000 seconds make 1800 candles of five seconds; those from before the start are not counted.
  expect([...candles].filter(time => time >= start)).toHaveLength(1800);
  // While the account needs the indicators, none is left out.
  expect(signals.filter(time => time < start + 2 * hour)).toHaveLength(60);
});

test('a trade in the daily pause makes no second candle of its day, week or month', () => {
  const close = Date.parse('2026-03-06T22:00Z');
  const bar = (time: number) => ({ time, o: 1, h: 1, l: 1, c: 1, v: 1 });
  // One bar in the last second before the Friday close at 17:00 New York, two in the pause after
  // it, and one 48 hours later, on Sunday.
  const times = [close - 1000, close, close + 30 * minute, close + 48 * hour];
  const { run, state } = playerOf(replayOf(times.map(bar), close - minute));
  run.advance(4, times[3]);
  for (const key of ['1d', '1w']) expect(state().series.get(key)!.closed).toHaveLength(1);
  // The minutes of the first three bars have closed; the fourth bar's is still forming.
  expect(state().series.get('1m')!.closed).toHaveLength(3);
});

test('a failing observer keeps no bar from the account; a failing account pauses', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = () => {
    throw new Error('cassé');
  };
  let bars = 0;
  // The first 300 bars pass without a fill, and bar 301 is the first to throw.
  const account = () => ({ bar: () => ++bars > 300 && fail(), end: fail });
  const data = replayOf(walkedSeconds(start - minute, start + hour), start);
  const { playback, state, frame } = playerOf(data, account, {
    observers: [{ bar: fail, rules: fail }],
    updateLast: fail,
  });
  playback.moveByBar(1);
  // Five minutes are 300 bars, the last of them at second 299. The observer has thrown by then,
  // yet the account has had each bar and playback reports no failure.
  expect([bars, state().last?.time, playback.head()?.failure]).toEqual([300, start + 299_000, undefined]);
  playback.togglePlay();
  frame(0);
  expect(playback.head()).toMatchObject({ playing: false, failure: 'cassé' });
});

test('older days are asked once, and a failure is told in the caption', async () => {
  const readDailyBefore = vi.fn().mockRejectedValue(new Error('Historique refusé.'));
  const { state } = playerOf(replayOf(walkedSeconds(start - hour, start + hour), start, { readDailyBefore }));
  const wish = { unitKey: '1d', barCount: 60 };
  // The second request repeats the same wish right after the failed one and must not reach the
  // reader again.
  for (const _ of [1, 2])
    await refreshMainReplayHistory(state(), () => wish, { daysCame() {}, requestChart() {} });
  expect(readDailyBefore).toHaveBeenCalledOnce();
  expect(replayDailyHistoryStatus(state(), wish, 1, true)).toBe(
    '1 / 60 bougies Daily · Replay · Historique refusé.',
  );
});
