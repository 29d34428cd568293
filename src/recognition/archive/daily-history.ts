/*
 * Folds the archive's minutes into one bar per futures day, in a single pass that relies on rows
 * in time order. Each row gets a day key; a new key brings new session bounds and a new bar, and
 * later rows widen that bar.
 */
import { globexBounds } from '../../market-time/time/clock';
import { nyOffset } from './new-york';
import type { ArchiveDailyBar, ImportedNqArchive } from './types';

const day = 86_400;
const eveningOpen = 18 * 3600;

/** The closed futures days of the archive. The one that was still running at its end is left out. */
export function dailyHistory(data: ImportedNqArchive): ArchiveDailyBar[] {
  const { time, o, h, l, c, v, scale, metadata } = data;
  const archiveEnd = (time[time.length - 1] + 60) * 1000;
  const days: ArchiveDailyBar[] = [];
  let key = Number.NaN;
  let bounds = { start: 0, end: 0 };
  let bar: ArchiveDailyBar | undefined;
  for (let row = 0; row < time.length; row++) {
    const ms = time[row] * 1000;
    // The New York day is moved to begin at 18:00. 20:30Z on 10 March 2025 is 16:30 there, so it
    // belongs to the session that opened on the evening of 9 March.
    const rowKey = Math.floor((time[row] + nyOffset(time[row], metadata.utcOffsets) - eveningOpen) / day);
    if (rowKey !== key) {
      key = rowKey;
      bounds = globexBounds(ms);
      bar = undefined;
    }
    // Minutes between the close and the next opening share a key with the day but must not touch
    // its bar.
    if (ms < bounds.start || ms + 60_000 > bounds.end) continue;
    const high = h[row] / scale;
    const low = l[row] / scale;
    const close = c[row] / scale;
    if (bar) {
      bar.h = Math.max(bar.h, high);
      bar.l = Math.min(bar.l, low);
      bar.c = close;
      bar.v += v[row];
      bar.lastTime = ms;
      bar.observedMinutes++;
      continue;
    }
    bar = {
      time: bounds.start,
      endTime: bounds.end,
      o: o[row] / scale,
      h: high,
      l: low,
      c: close,
      v: v[row],
      firstTime: ms,
      lastTime: ms,
      observedMinutes: 1,
    };
    // Pushed at its first minute and filled in afterwards through the same object. The test
    // against archiveEnd keeps out a session that ends after the last minute.
    if (bounds.end <= archiveEnd) days.push(bar);
  }
  return days;
}
