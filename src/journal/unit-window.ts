import { candleBounds } from '../market-time/time/clock';
import { indicatorFrames } from '../market-time/time/frames';
import type { Bar, Frame } from '../market-time/types';
import type { JournalSource, UnitWindow } from './types';

const letterLengths: Partial<Record<string, number>> = { s: 1000, m: 60_000, h: 3_600_000 };
const durations = new Map<string, number | undefined>([
  ['1d', 86_400_000],
  ['week', 604_800_000],
]);

/** The length of a unit's bar in ms, by its key; unknown for a unit that its key does not measure. */
export function frameDuration(key: string): number | undefined {
  if (!durations.has(key)) {
    const [, count, letter] = /^(?:last-)?(\d+)([smh])$/.exec(key) ?? [];
    durations.set(key, letter ? Number(count) * letterLengths[letter]! : undefined);
  }
  return durations.get(key);
}

const framesByKey = new Map<string, Frame>(indicatorFrames.map(frame => [frame.key, frame]));

/** The unit of a key among those of the indicator tables. */
export const unitFrame = (key: string): Frame | undefined => framesByKey.get(key);

/** The length of a unit's bar in ms, as its table or else its key tells. */
export function unitInterval(key: string): number | undefined {
  const { minutes = 0 } = framesByKey.get(key) ?? {};
  return minutes > 0 ? minutes * 60_000 : frameDuration(key);
}

/** Where the bars of a unit end, from its key and its closed bars. */
export function candleFrameWindow(
  key: string,
  source: Pick<JournalSource, 'closed'> | readonly Bar[] | undefined,
): UnitWindow {
  const frame = framesByKey.get(key);
  const closed = source && ('closed' in source ? source.closed : source);
  const last = closed?.[closed.length - 1];
  const intervalMs = unitInterval(key) ?? spacing(last, closed?.[closed.length - 2]);
  return {
    intervalMs,
    endFor(bar) {
      if (bar.endTime !== undefined) return bar.endTime;
      return frame ? candleBounds(frame, bar).end : bar.time + intervalMs;
    },
    last,
    rolling: frame?.rolling ?? false,
  };
}

function spacing(last: Bar | undefined, previous: Bar | undefined): number {
  if (!last) return 60_000;
  if (last.endTime! > last.time) return last.endTime! - last.time;
  return previous && last.time > previous.time ? last.time - previous.time : 60_000;
}
