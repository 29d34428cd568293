import { stretchHistoryLimit } from '../time/frames';
import type { Bar, BarSeries } from '../types';
import { trackExtremes } from './bars';
import { slotStart } from './external-chart-history';

/**
 * Puts a live trade into the forming candle of a second unit. The caller closes the previous candle first
 * (`closeSecondCandle`). Runs for every trade on every second unit: only a candle's first trade allocates.
 */
export function recordSecondTrade(
  series: BarSeries,
  seconds: number,
  time: number,
  price: number,
  volume: number,
): void {
  const width = seconds * 1000;
  const start = slotStart(time, width);
  const bar = series.current;
  if (bar && start < bar.time) return;
  const { closed } = series;
  if (closed.length && start <= closed[closed.length - 1].time) return;
  if (series.droppedUntil !== undefined && start < series.droppedUntil) return;

  if (bar?.time !== start) {
    series.current = openCandle(start, start + width, time, price, volume);
    // Only the first trade after a (re)connection can have missed earlier ones of its candle.
    series.partial = !series.secondTradeSeen && time > start;
    series.secondTradeSeen = true;
    return;
  }

  trackExtremes(bar, price, time);
  bar.v! += volume;
  if (time < bar.firstTrade!) {
    bar.firstTrade = time;
    bar.o = price;
    if (time === start) series.partial = false;
  }
  if (time >= bar.lastTrade!) {
    bar.lastTrade = time;
    bar.c = price;
  }
}

function openCandle(start: number, endTime: number, time: number, price: number, volume: number): Bar {
  return {
    time: start,
    endTime,
    o: price,
    h: price,
    l: price,
    c: price,
    v: volume,
    hTime: time,
    lTime: time,
    firstTrade: time,
    lastTrade: time,
  };
}

/** Closes the forming second candle once its time is over. Answers the candle, unless it had missed trades. */
export function closeSecondCandle(series: BarSeries, time: number): Bar | undefined {
  const bar = series.current;
  if (!bar || time < bar.endTime!) return undefined;
  series.current = undefined;
  if (series.partial) {
    // A late trade must not reopen the dropped candle and pass for the whole of it.
    series.droppedUntil = bar.endTime;
    return undefined;
  }
  series.closed.push(bar);
  if (series.closed.length > stretchHistoryLimit) series.closed.shift();
  series.revision++;
  return bar;
}
