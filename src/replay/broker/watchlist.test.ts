/*
 * Runs the real watchlist against a mocked replay and a mocked relay. `open` builds both around a
 * mutable `state`, which a test changes to alter what the replay reports between two calls.
 * Results are read off the calls of `switchTo` and `read`, beside the answers and views.
 */
import { expect, test, vi } from 'vitest';
import { hour, minute } from '../../market-time/time/clock';
import { replayStart } from '../../market-time/time/wall-time';
import { replayOf } from '../data/replay.fixture';
import type { ReplayData } from '../data/types';
import { createLoads } from '../dialog/loads';
import type { PageRequest } from './types';
import { openWatchlist } from './watchlist';

const start = replayStart('2025-03-05T10:00')!;

function open(executionPeriod = minute) {
  const first = replayOf([], start, { executionPeriod, plannedEnd: start + 2 * hour, startingBalance: 700 });
  const state = { clock: start + 40.5 * minute, refusal: undefined as string | undefined, account: 'of MNQ' };
  const read = vi.fn(async ({ from, before, frame }: PageRequest) => {
    // Ten seconds apart, the bars still lie on the one-second grid, and 30 minutes take 180 of
    // them, under the cap of 1000.
    const step = frame === '1s' ? 10_000 : minute;
    const length = Math.min(1000, (before - from) / step);
    return {
      bars: Array.from({ length }, (_, at) => ({
        time: before - (length - at) * step,
        o: 1,
        h: 1,
        l: 1,
        c: 1,
        v: 1,
      })),
    };
  });
  const switchTo = vi.fn<(data: ReplayData, saved: string | undefined) => void>();
  const watchlist = openWatchlist(first, 'MNQ', {
    replay: {
      // While paused, a stream never makes the relay busy, so `preview` doesn't sit in its 500 ms
      // pauses.
      status: () => ({ clock: state.clock, playing: false }),
      getFrame: () => '1m',
      canSwitchInstrument: () => state.refusal,
      getReplayState: () => state.account,
      switchTo,
    },
    readers: { read, readDaily: async () => [] },
    loads: createLoads(),
    changed() {},
    switched() {},
  });
  return { first, state, read, switchTo, watchlist };
}

test('another instrument is loaded up to the clock, and each keeps its own account', async () => {
  const { first, state, switchTo, watchlist } = open(1000);
  expect(await watchlist.selectInstrument('MES', 60)).toBeUndefined();
  const [[data, saved]] = switchTo.mock.calls;
  expect([data.contract.name, data.startingBalance, saved]).toEqual(['MESH25', 700, undefined]);
  // The switch waits until the buffer reaches the clock at 40.5 minutes; the planned end at 120
  // leaves more to stream.
  expect(data.buffer).toMatchObject({ end: start + 65 * minute, done: false });
  state.account = 'of MES';
  await watchlist.selectInstrument('MNQ', 60);
  expect(switchTo).toHaveBeenLastCalledWith(first, 'of MNQ');
});

test('a position opened during the load, a failure or a later choice leave the replay as it is', async () => {
  const { state, read, switchTo, watchlist } = open();
  const refused = watchlist.selectInstrument('MES', 60);
  // The first check has already passed synchronously, so only the second one, after the load, can
  // see this refusal.
  state.refusal = 'Pas à plat.';
  expect(await refused).toBe('Pas à plat.');
  state.refusal = undefined;
  read.mockRejectedValueOnce(new Error('Relais arrêté.'));
  expect(await watchlist.selectInstrument('MYM', 60)).toBe('MYM · Relais arrêté.');
  // Choosing the selected MNQ aborts the load of MGC and returns before anything becomes pending.
  await Promise.all([watchlist.selectInstrument('MGC', 60), watchlist.selectInstrument('MNQ', 60)]);
  expect([switchTo.mock.calls, watchlist.selected(), watchlist.pendingSymbol()]).toEqual([
    [],
    'MNQ',
    undefined,
  ]);
});

test('a preview shows no bar that closes after the clock, and spares a later switch its reading', async () => {
  const { state, read, watchlist } = open();
  await watchlist.preview(['MNQ', 'MES', 'MES']);
  // MNQ is skipped as the first symbol, and the Set drops the second MES.
  expect(read).toHaveBeenCalledTimes(1);
  const view = () => watchlist.read('MES', 5, 60, state.clock);
  // At 40.5 minutes, the bar of minute 39 has closed at 40, while that of minute 40 closes at 41.
  expect(view().preview!.bars.at(-1)!.time).toBe(start + 39 * minute);
  await watchlist.selectInstrument('MES', 60);
  // Reads that end by the start are context and may still happen.
  expect(read.mock.calls.slice(1).filter(([{ before }]) => before > start)).toEqual([]);
  expect(view().data!.bars.at(-1)!.time).toBe(start + 39 * minute);
});
