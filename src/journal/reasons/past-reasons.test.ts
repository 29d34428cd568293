/*
 * Runs `loadPastReasons` against a fake panel, relay and market and checks which calls they
 * receive. `open` starts the loading at once and hands back its promise, so a test has to await
 * `done` before it reads the recorded calls.
 */
import { expect, test, vi } from 'vitest';
import type { Bar } from '../../market-time/types';
import { testMarket } from '../pass/market.fixture';
import { morning } from '../speech/report/pass.fixture';
import { loadPastReasons } from './past-reasons';
import type { LogScope, PastProposal } from './types';

const scope: LogScope = { instrument: 'MNQH6', mode: 'live', session: 'ibkr' };
const fiveMinutes: PastProposal = { ...scope, id: 'p1', side: 1, start: morning, frame: '5m' };

/** A live market whose older bars of five minutes are only there once they were asked for. */
function open(proposal = fiveMinutes) {
  const market = { ...testMarket(morning + 60_000), feedProvider: 'ibkr', replayTime: undefined };
  const series = market.series.get('5m')!;
  const older: readonly Bar[] = series.closed;
  // Five bars are too few for a reconstruction, so the first attempt comes back empty and the
  // loader turns to the relay.
  market.series.set('5m', { ...series, closed: series.closed.slice(-5) });
  let paged: readonly Bar[] = [];
  // Returns true as the panel does while the proposal is on screen; with false the loader would
  // stop before `extend`.
  const setHistoryReconstruction = vi.fn((_: PastProposal, __?: readonly unknown[]) => true);
  const reached = vi.fn();
  const extend = vi.fn(async () => {
    paged = older;
  });
  const done = loadPastReasons(proposal, {
    panel: { setHistoryReconstruction },
    market: () => market as ReturnType<typeof testMarket>,
    scopeOf: () => scope,
    relay: () => ({ extend, bars: () => paged }),
    reached,
  });
  // One value for each call: undefined for the loading notice, otherwise the number of reasons.
  const given = () => setHistoryReconstruction.mock.calls.map(([, reasons]) => reasons?.length);
  return { done, given, extend, reached };
}

test('older bars are asked for once, then the chart goes there', async () => {
  const { done, given, extend, reached } = open();
  await done;
  expect(extend).toHaveBeenCalledOnce();
  expect(given()).toEqual([undefined, expect.any(Number)]);
  expect(given()[1]).toBeGreaterThan(10);
  expect(reached).toHaveBeenCalledWith(fiveMinutes);
});

test.each(['last-30m', 'last-1h', 'last-4h'])(
  'the sliding unit %s is rebuilt from its minutes',
  async frame => {
    const { done, given, extend } = open({ ...fiveMinutes, frame });
    await done;
    // The minute bars were not cut, so the first call already carries the reasons.
    expect(given()[0]).toBeGreaterThan(10);
    expect(extend).not.toHaveBeenCalled();
  },
);
