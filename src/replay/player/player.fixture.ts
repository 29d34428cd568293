/*
 * Wires a real run and a real playback together around an account that does nothing, silent alerts
 * and a hand-driven display, so that a test decides when time passes. Playback starts and advances
 * the run through its two callbacks, and a frame it requests waits in `asked` until the test calls
 * `frame`.
 */
import { silentAlerts } from '../../feeds/alert-sink';
import type { ReplayData } from '../data/types';
import { createPlayback } from './playback';
import { createReplayRun, type RunContext } from './run';

const idleAccount: RunContext['beginAdvance'] = () => ({ bar: () => false, end() {} });

/** A replay without a page, loaded on a chart of five minutes. `frame(time)` gives it one display frame. */
export function playerOf(data: ReplayData, beginAdvance = idleAccount, more: Partial<RunContext> = {}) {
  const run = createReplayRun({
    beginAdvance,
    alerts: silentAlerts,
    observers: [],
    updateLast() {},
    ruleIds: () => [],
    costsOf: () => ({ commission: 0.5, fee: 0.72 }),
    ...more,
  });
  let asked: FrameRequestCallback | undefined;
  const display = {
    requestAnimationFrame(callback: FrameRequestCallback) {
      asked = callback;
      return 1;
    },
    cancelAnimationFrame() {
      asked = undefined;
    },
  };
  const chart = { unit: '' };
  const playback = createPlayback({
    startReplay(loaded, unit, options) {
      chart.unit = unit;
      run.start(loaded, options);
    },
    advanceReplay: run.advance,
    getFrame: () => chart.unit,
    speed: () => 10,
    getAnimationWindow: () => display,
    onFollowPlayback() {},
    onControlChange() {},
  });
  playback.load(data, '5m');
  return {
    run,
    playback,
    chart,
    state: () => run.state()!,
    frame(time: number): void {
      const callback = asked;
      // Cleared before the call, because the callback may request the next frame; clearing
      // afterwards would drop that request.
      asked = undefined;
      callback?.(time);
    },
  };
}
