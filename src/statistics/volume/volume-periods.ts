/*
 * Offers three ways to group trading dates into periods, all of which add to a shared result: the
 * candles behind it and the periods themselves. Slots are counted as soon as a date is added.
 * Calendar periods and trailing windows are held back, so `finish` must be called once after the
 * last date. Rising dates matter because a period opens with its first date and closes with its
 * last.
 */
import { type CalendarParts, type Horizon, trailingWindows } from '../selection/calendar';
import {
  type Bucket,
  bucketOf,
  candleLabel,
  dateMatches,
  periodKey,
  type Selection,
  slotMatches,
  spanLabel,
} from '../selection/selection';
import { countCandles, countPeriod, type Traded, type VolumeHistoryResult } from './volume-tally';

/** A trading date with its slots by their start; a whole session is the slot 0. */
export interface VolumeDay {
  date: string;
  parts: CalendarParts;
  slots: ReadonlyMap<number, Traded>;
}

/** Makes periods of trading dates, which come in rising order, and counts them. */
export interface PeriodMaker {
  add(day: VolumeDay): void;
  finish?(): void;
}

/** Every slot is a period. */
export function slotPeriods(
  result: VolumeHistoryResult,
  { group, filters, width = 60 }: Selection,
): PeriodMaker {
  return {
    add({ date, parts, slots }) {
      for (const [slot, traded] of slots) {
        // The filter comes before both counts, so a slot left out adds neither candles nor a
        // period.
        if (!slotMatches(slot, filters)) continue;
        countCandles(result, traded);
        countPeriod(result, bucketOf(group, parts, slot), traded, date, date, () =>
          candleLabel(date, slot, width),
        );
      }
    },
  };
}

/** Every session, week or month is a period. */
export function calendarPeriods(result: VolumeHistoryResult, { group }: Selection): PeriodMaker {
  const periods = new Map<string, Traded & { bucket: Bucket; first: string; last: string }>();
  return {
    add({ date, parts, slots }) {
      const day = slots.get(0);
      if (!day) return;
      countCandles(result, day);
      const key = periodKey(group, date, parts);
      const known = periods.get(key);
      // A later date only adds its volume and moves the close and the end; open, bucket and start
      // stay those of the first. Sessions of 17 and 1500 contracts make one period of 1517.
      // `minutes` isn't summed, as `countPeriod` doesn't use it.
      if (known)
        periods.set(key, { ...known, volume: known.volume + day.volume, close: day.close, last: date });
      else periods.set(key, { ...day, bucket: bucketOf(group, parts), first: date, last: date });
    },
    finish() {
      for (const { bucket, first, last, ...traded } of periods.values())
        countPeriod(result, bucket, traded, first, last, () => spanLabel(first, last));
    },
  };
}

/** A window ends at every session that the calendar's filters let through. */
export function trailingPeriods(
  result: VolumeHistoryResult,
  { group, filters }: Selection,
  horizon: Horizon,
): PeriodMaker {
  const days: { date: string; parts: CalendarParts; traded?: Traded }[] = [];
  // Running sums, one entry longer than `days`: entry i is the volume before day i. Volumes of 5,
  // 3 and 8 give 0, 5, 8, 16, so the window from day 1 to day 2 holds 16 - 5 = 11.
  const volumeBefore = [0];
  return {
    add({ date, parts, slots }) {
      const traded = slots.get(0);
      // A date without a whole session is kept too, so that the indexes of `days`, `dates` and
      // `volumeBefore` stay in step.
      days.push({ date, parts, traded });
      volumeBefore.push(volumeBefore.at(-1)! + (traded?.volume ?? 0));
    },
    finish() {
      const dates = days.map(({ date }) => date);
      let uncounted = 0;
      for (const [first, last] of trailingWindows(dates, horizon)) {
        const [from, to] = [days[first], days[last]];
        // The open and the close come from the two end dates, so both need trades; a gap in
        // between just adds nothing. The filters look at the last date alone.
        if (!from.traded || !to.traded || !dateMatches(to.parts, filters)) continue;
        const volume = volumeBefore[last + 1] - volumeBefore[first];
        const window = { open: from.traded.open, close: to.traded.close, volume };
        countPeriod(result, bucketOf(group, to.parts), window, from.date, to.date, () =>
          spanLabel(from.date, to.date),
        );
        // Windows overlap, so the candles are counted from the first day that no earlier window
        // has covered. After days 0 to 1, a window over days 1 to 2 adds day 2 only. This relies
        // on windows that come with rising ends.
        for (const { traded } of days.slice(Math.max(first, uncounted), last + 1))
          if (traded) countCandles(result, traded);
        uncounted = last + 1;
      }
    },
  };
}
