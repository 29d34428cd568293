/*
 * Checks when missing minutes are asked for again, which answers are kept, and which candles count
 * as whole and current. The repair tests go through repairOf, which joins a replaceable market, a
 * counted request and a counted callback to createMinuteRepair. There start sends the request
 * without waiting for it, so settle must run before the bars or the callback are looked at. The
 * last two tests call the candle functions directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import type { Contract, LiveMarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { createMinuteRepair, type RequestMinutes } from './minute-repair';
import { areCandlesCurrent, journalTradeCandleSource } from './trade-candles';

const at = (time: string) => Date.parse(`2026-03-05T${time}-05:00`);
const now = at('09:31:20');
const contract: Contract = { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };

const minutes = (from: number, to: number, change: Partial<Bar> = {}): Bar[] =>
  Array.from({ length: (to - from) / minute }, (_, index) => ({
    time: from + index * minute,
    o: 100,
    h: 101,
    l: 99,
    c: 100,
    v: 5,
    ...change,
  }));

function market(change: Partial<LiveMarketState> = {}): LiveMarketState {
  return Object.assign(createLiveState('zirivez'), { contract, feedReady: true, ...change });
}

beforeEach(() => void vi.useFakeTimers({ now }));
afterEach(() => void vi.useRealTimers());

function repairOf(state: LiveMarketState, answer: RequestMinutes) {
  const shown = { state: state as LiveMarketState | undefined };
  const request = vi.fn(answer);
  const repaired = vi.fn();
  const repair = createMinuteRepair({ market: () => shown.state, requests: { zirivez: request }, repaired });
  return { ...repair, shown, request, repaired };
}
const settle = () => vi.advanceTimersByTimeAsync(0);

test('the closed minutes of four hours are read again, once a minute at most', async () => {
  const { start, bars, request, repaired } = repairOf(market(), async (_, window) =>
    // What lies outside the window isn't taken.
    minutes(window.start - 2 * minute, window.end + minute),
  );
  start(now);
  start(now);
  await settle();
  expect(request).toHaveBeenCalledOnce();
  expect(request.mock.calls[0][1]).toEqual({ start: at('05:31'), end: at('09:31') });
  // The answer holds 243 minutes: the two before 05:31 and the one at 09:31 are filtered out.
  expect([bars()[0].time, bars().at(-1)!.time, bars().length]).toEqual([at('05:31'), at('09:30'), 240]);
  expect(repaired).toHaveBeenCalledOnce();
  // At 09:32:19 the window has a new end, so only the retry time, 60 seconds after the first
  // start, holds this call back.
  start(now + 59_000);
  expect(request).toHaveBeenCalledOnce();
  start(now + 60_000);
  await settle();
  expect([request.mock.calls.length, bars().length, bars()[0].time]).toEqual([2, 240, at('05:32')]);
});

test.each([
  ['no bars', async () => []],
  ['a failure', () => Promise.reject(new Error('HTTP 500'))],
] as const)('after %s the next attempt waits two minutes', async (_, answer) => {
  const { start, request, repaired } = repairOf(market(), answer);
  // Asked at 0 and again at 120 seconds, when the retry time is reached. The two between come too
  // early, although their windows are new.
  for (const wait of [0, minute, 119_000, 120_000]) {
    start(now + wait);
    await settle();
  }
  expect([request.mock.calls.length, repaired.mock.calls.length]).toEqual([2, 0]);
});

test('an answer for a market that is gone, or for another contract, is dropped', async () => {
  for (const leave of ['market', 'contract'] as const) {
    const state = market();
    const { start, bars, shown, repaired } = repairOf(state, async (_, { end }) =>
      minutes(end - minute, end),
    );
    start(now);
    if (leave === 'market') shown.state = market();
    else state.contract = { ...contract, id: 'MES' };
    await settle();
    // bars() looks up the present market and contract, so it would be empty even if the old answer
    // had been stored. The callback's count is what shows that it was dropped.
    expect([bars(), repaired.mock.calls.length]).toEqual([[], 0]);
  }
});

test('a trading day begins anew unless the hours before count, too', async () => {
  const evening = at('18:30');
  const read = (time: number, wide: boolean, change: Partial<LiveMarketState> = {}) => {
    const { start, request } = repairOf(market(change), async () => []);
    start(time, wide);
    return request.mock.calls[0]?.[1].start;
  };
  // Half an hour into the session the narrow window is cut at 18:00, while the wide one goes back
  // its full four hours.
  expect([read(evening, false), read(evening, true)]).toEqual([at('18:00'), at('14:30')]);
  expect(read(at('17:30'), false)).toBeUndefined();
  expect(read(now, false, { feedReady: false })).toBeUndefined();
  const stock: Contract = { ...contract, secType: 'STK' };
  // A stock ignores the wide flag: its window starts with its session, not at 05:40.
  expect(read(at('09:40'), true, { contract: stock })).toBe(at('09:30'));
});

test('a relayed candle needs each of its minutes, and a repaired one completes it', () => {
  const known = minutes(at('09:00'), at('09:30')).filter(({ time }) => time !== at('09:07'));
  const read = (feedProvider: 'ibkr' | 'zirivez', repaired?: readonly Bar[]) => {
    const state = market({ feedProvider });
    Object.assign(state.series.get('1m')!, { closed: known, sessionMinutes: known });
    // The volume tells where a candle comes from: 9 is the feed's own, while one rebuilt from five
    // minutes of 5 has 25.
    state.series.get('5m')!.closed = minutes(at('09:00'), at('09:30'), { v: 9 }).filter(
      (_, i) => i % 5 === 0,
    );
    return journalTradeCandleSource(state, '5m', now, repaired)!.closed;
  };
  const starts = (bars: readonly Bar[]) => bars.map(({ time }) => (time - at('09:00')) / minute);
  expect(starts(read('ibkr'))).toEqual([0, 10, 15, 20, 25]);
  const whole = read('ibkr', minutes(at('09:07'), at('09:08'), { v: 6 }));
  // Four live minutes of 5 and the repaired one of 6 make 26.
  expect([starts(whole), whole[1].v]).toEqual([[0, 5, 10, 15, 20, 25], 26]);
  // This feed isn't relayed, so its own candles stand even though 09:07 is missing from the
  // minutes.
  expect(read('zirivez').map(({ v }) => v)).toEqual(Array(6).fill(9));
});

test('candles are current while they follow each other until now', () => {
  const candles = Array.from({ length: 15 }, (_, index) => {
    const time = at('08:00') + 5 * index * minute;
    return { time, endTime: time + 5 * minute, o: 1, h: 1, l: 1, c: 1 };
  });
  const end = candles[14].endTime;
  const isCurrent = (bars: readonly Bar[], time: number) => areCandlesCurrent(bars, time, false);
  // The last candle ends at 09:15 and stays current for one more length of itself, up to but not
  // including 09:20.
  expect([isCurrent(candles, end + 5 * minute - 1), isCurrent(candles, end + 5 * minute)]).toEqual([
    true,
    false,
  ]);
  expect(isCurrent(candles.slice(1), end)).toBe(false);
  // Without 08:35 only fourteen would be left. The extra candle in front restores the fifteen, so
  // the list isn't refused merely for being short.
  expect(isCurrent([{ ...candles[0], time: 0 }, ...candles.toSpliced(7, 1)], end)).toBe(false);
});
