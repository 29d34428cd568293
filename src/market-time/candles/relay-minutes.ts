import { globexBounds, minute } from '../time/clock';
import type { Bar, Frame, Span } from '../types';
import { soundPrices } from './bars';

/** The minutes of a relay that are whole, over and sound: one a start, in rising time. */
export function closedMinutes(bars: readonly Bar[], now: number): Bar[] {
  const sound = bars.filter(
    bar => bar?.time % minute === 0 && bar.time + minute <= now && soundPrices(bar) && bar.h < Infinity,
  );
  return [...new Map(sound.map(bar => [bar.time, bar])).values()].sort((a, b) => a.time - b.time);
}

function boundsAt({ key, minutes }: Pick<Frame, 'key' | 'minutes'>, time: number): Span {
  if (key === '1d') return globexBounds(time);
  const length = minutes! * minute;
  const start = Math.floor(time / length) * length;
  return { start, end: start + length };
}

/** The candles of a unit that a relay's minutes make; one that lacks a minute or isn't over is left out. */
export function aggregateComparisonMinutes(
  bars: readonly Bar[],
  frame: Pick<Frame, 'key' | 'minutes'>,
  now: number,
): Bar[] {
  const minutes = closedMinutes(bars, now);
  if (frame.minutes === 1) return minutes;
  const candles: Bar[] = [];
  for (let from = 0; from < minutes.length; ) {
    const { start, end } = boundsAt(frame, minutes[from].time);
    let to = from;
    while (to < minutes.length && minutes[to].time < end) to++;
    const parts = minutes.slice(from, to);
    from = to;
    // Every minute starts once: as many as there is room for are all of them.
    if (end > now || parts.length !== (end - start) / minute) continue;
    candles.push({
      time: start,
      endTime: end,
      o: parts[0].o,
      h: Math.max(...parts.map(({ h }) => h)),
      l: Math.min(...parts.map(({ l }) => l)),
      c: parts[parts.length - 1].c,
      v: parts.reduce((sum, { v }) => sum + (Number.isFinite(v) ? v! : 0), 0),
    });
  }
  return candles;
}
