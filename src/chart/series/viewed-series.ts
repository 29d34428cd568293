import { firstBarFrom } from '../../market-time/candles/bars';
import { barEnd } from '../../market-time/time/clock';
import type { Bar, BarSeries, Frame } from '../../market-time/types';

/** Shorter bars that tell how far a longer one had come. */
export interface Samples {
  frame: Frame;
  bars: readonly Bar[];
}

/**
 * A unit's series as it stood at a past time: no later bar, and the candle that was forming then only as far as it
 * had come. Where no list of samples reaches back to that candle's start, the whole candle stands.
 */
export function seriesAt(
  frame: Frame,
  series: BarSeries,
  time: number,
  samples: readonly Samples[],
): BarSeries {
  const { closed, current, chartArchive, indicatorHistory, sessionMinutes } = series;
  const reaches = (bars: readonly Bar[] | undefined) => bars?.length && bars[0].time <= time;
  const history = [closed, chartArchive, indicatorHistory].find(reaches) ?? closed;

  const count = endedCount(frame, history, time);
  // A sliding window is never under way: whoever wants it at a past time makes it from shorter bars.
  const running = frame.rolling ? undefined : (history[count] ?? (history === closed ? current : undefined));
  const until = (bars: Bar[]) => {
    const end = endedCount(frame, bars, time);
    return end === bars.length ? bars : bars.slice(0, end);
  };
  const past: BarSeries = {
    closed: until(history),
    current: running && running.time < time ? barUntil(running, time, samples) : undefined,
    revision: series.revision,
    replay: series.replay,
  };
  if (chartArchive && history !== chartArchive) past.chartArchive = until(chartArchive);
  if (indicatorHistory) past.indicatorHistory = until(indicatorHistory);
  if (sessionMinutes) past.sessionMinutes = past.indicatorHistory ?? until(sessionMinutes);
  return past;
}

/** How many bars of a list had ended by a time. */
function endedCount(frame: Frame, bars: readonly Bar[], time: number): number {
  let count = firstBarFrom(bars, time + 1);
  while (count > 0 && barEnd(frame, bars[count - 1]) > time) count--;
  return count;
}

function barUntil(bar: Bar, time: number, samples: readonly Samples[]): Bar {
  if (!samples.some(({ bars }) => bars.length && bars[0].time <= bar.time)) return bar;
  const { o, endTime } = bar;
  const part: Bar = { time: bar.time, endTime, o, h: o, l: o, c: o };
  // The lists overlap: each unit counts its own volume, a candle once, and the fullest count holds.
  const volumes = new Map<string, { sum: number; until: number }>();
  for (const { frame, bars } of samples) {
    const end = endedCount(frame, bars, time);
    const volume = volumes.get(frame.key) ?? { sum: 0, until: bar.time };
    volumes.set(frame.key, volume);
    for (let index = firstBarFrom(bars, bar.time); index < end; index++) {
      const { h, l, c, v } = bars[index];
      part.h = Math.max(part.h, h);
      part.l = Math.min(part.l, l);
      part.c = c;
      if (!v || bars[index].time < volume.until) continue;
      volume.sum += v;
      volume.until = barEnd(frame, bars[index]);
      part.v = Math.max(part.v ?? 0, volume.sum);
    }
  }
  return part;
}
