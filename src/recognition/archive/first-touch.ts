import type { ImportedNqArchive, OutcomeCounts } from './types';

/** How one past trade ended. */
export interface TouchOutcome {
  kind: keyof OutcomeCounts;
  /** From the entry minute's start to the end of the touching minute, in ms; only of a target or a stop. */
  delay?: number;
  /** UTC second at which the end was known. */
  end: number;
}

/** A trade at a minute of the archive, in points and seconds. */
export interface PastTrade {
  side: 1 | -1;
  entry: number;
  stop: number;
  target: number;
  seconds: number;
}

/**
 * Follows a trade minute by minute to the first touch of its target or its stop. It begins at the end of the row `origin`
 * and reads no minute that ends after `maximumTime`. There is no outcome where the archive can't tell: minutes are missing,
 * or it ends too early.
 */
export function firstTouch(
  data: ImportedNqArchive,
  origin: number,
  { side, entry, stop, target, seconds }: PastTrade,
  maximumTime = Number.POSITIVE_INFINITY,
): TouchOutcome | undefined {
  const { time, gaps, scale } = data;
  const count = time.length;
  const close = data.c[origin] / scale;
  let entryTime = time[origin] + 60;
  let entered = Math.abs(entry - close) <= 1e-7;
  let deadline = entryTime + seconds;
  const expired = (): TouchOutcome => ({ kind: entered ? 'open' : 'unfilled', end: deadline });

  for (let row = origin + 1; row < count; row++) {
    const start = time[row];
    const end = start + 60;
    if (gaps[row] !== gaps[origin] && time[row - 1] + 60 < deadline) return undefined;
    if (start >= deadline) return expired();
    if (end > maximumTime) return undefined;

    const o = data.o[row] / scale;
    const h = data.h[row] / scale;
    const l = data.l[row] / scale;
    // After a fill inside the minute nobody knows what came before it and what after.
    let ordered = true;
    if (!entered) {
      if (entry < close ? o > entry : o < entry) {
        if (l > entry || h < entry) continue;
        ordered = false;
      }
      entered = true;
      entryTime = start;
      deadline = entryTime + seconds;
    }
    const touch = (kind: 'target' | 'stop'): TouchOutcome => ({ kind, delay: (end - entryTime) * 1000, end });
    if (ordered) {
      if (side * (o - stop) <= 0) return touch('stop');
      if (side * (o - target) >= 0) return touch('target');
    }
    const best = side > 0 ? h : l;
    const worst = side > 0 ? l : h;
    const hitsTarget = side * (best - target) >= 0;
    const hitsStop = side * (worst - stop) <= 0;
    if (!hitsTarget && !hitsStop) continue;
    const c = data.c[row] / scale;
    const isSettled = ordered || (hitsTarget ? side * (c - target) >= 0 : side * (c - stop) <= 0);
    if ((hitsTarget && hitsStop) || !isSettled) return { kind: 'ambiguous', end };
    return touch(hitsTarget ? 'target' : 'stop');
  }
  return time[count - 1] + 60 >= deadline && deadline <= maximumTime ? expired() : undefined;
}
