import { calendarDay, dateText } from '../time/clock';
import { type HourlyStatisticsRow, volatilityBuckets } from './globex-hours';

/** The columns of an archive of minutes: times in UTC seconds, prices multiplied by `scale`. */
export interface MinuteColumns {
  time: ArrayLike<number>;
  o: ArrayLike<number>;
  h: ArrayLike<number>;
  l: ArrayLike<number>;
  c: ArrayLike<number>;
  scale: number;
  /** From each UTC second on, New York is this many seconds ahead of UTC. */
  metadata: { utcOffsets: readonly (readonly [from: number, offset: number])[] };
}

const hourSeconds = 3600;

/** The hours of the trading dates of an archive of minutes in rising time. */
export function historicalNqStatisticsRows(archive: MinuteColumns): HourlyStatisticsRow[] {
  const { time, o, h, l, c, scale, metadata } = archive;
  const { utcOffsets } = metadata;
  const buckets = volatilityBuckets();
  let next = 0;
  let offset = utcOffsets[0]?.[1] ?? 0;
  let index = 0;

  const localHour = (at: number) => {
    while (next < utcOffsets.length && utcOffsets[next][0] <= time[at]) offset = utcOffsets[next++][1];
    return Math.floor((time[at] + offset) / hourSeconds);
  };

  let hour = time.length ? localHour(0) : 0;
  while (index < time.length) {
    const first = index;
    const current = hour;
    let high = h[first];
    let low = l[first];
    while (++index < time.length && (hour = localHour(index)) === current) {
      if (h[index] > high) high = h[index];
      if (l[index] < low) low = l[index];
    }
    const day = Math.floor(current / 24);
    buckets.add(
      dateText(day * calendarDay),
      current - day * 24,
      time[first],
      o[first] / scale,
      high / scale,
      low / scale,
      c[index - 1] / scale,
    );
  }
  return buckets.rows();
}
