import { makeTracker } from './tracker';
import type { SourceBar, TrackerBar } from './types';

/** All bars of one unit from a whole series of trades or shorter bars. */
export function aggregateTestBars(bars: readonly SourceBar[], frame: string, tickMode = false): TrackerBar[] {
  const tracker = makeTracker(frame);
  for (const bar of bars) tracker.add(bar, tickMode ? 0 : 1);
  tracker.finish();
  return tracker.closed;
}
