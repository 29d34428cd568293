import type { MarketState } from '../../feeds/types';
import { secondFrames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';

const minuteLength = 60_000;

/** The one-minute bars of a market that had closed at a time. */
export function chartMinuteBars(state: MarketState | undefined, cutoff: number): Bar[] {
  const series = state?.series.get('1m');
  const bars = new Map<number, Bar>();
  // The same minute may stand in several lists; the later ones know it best.
  for (const list of [series?.indicatorHistory, series?.sessionMinutes, series?.closed])
    for (const bar of list ?? []) if (bar.time + minuteLength <= cutoff) bars.set(bar.time, bar);
  return [...bars.values()].sort((a, b) => a.time - b.time);
}

/** The closed bars of a market's second unit ("5s" to "30s"), by default up to the replay's clock or now. */
export function chartSecondBars(
  state: MarketState | undefined,
  key: string,
  cutoff = state?.replayTime ?? Date.now(),
): Bar[] {
  const frame = secondFrames.find(known => known.key === key);
  const bars = (frame && state?.series.get(key)?.closed) ?? [];
  return bars.filter(({ time, endTime }) => (endTime ?? time + frame!.size! * 1000) <= cutoff);
}
