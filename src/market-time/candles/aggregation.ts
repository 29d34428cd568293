import {
  barTradingDate,
  calendarDay,
  candleBounds,
  fixedPeriodStart,
  globexBounds,
  globexSession,
  isWeekend,
  tradingDate,
  trailingMonthStart,
  weekOf,
} from '../time/clock';
import { aggregateDayFrames } from '../time/frames';
import type { Bar, BarSeries, Frame, NamedSession, RollingQuote } from '../types';
import type { MinuteSeries } from './bars';
import { barsWithin, firstBarFrom, foldPrices, minuteHistory } from './bars';
import type { SessionSummary } from './session-summaries';

const minuteLength = 60_000;
/** Daily bars that the longest window can need. */
const recentDays = 35;
/** Earlier months that the month quote is compared with, at most. */
const monthLimit = 50;
const dayFrame = { key: '1d' };

/**
 * One bar from the bars of a list, or from those of an index range; nothing when there is none. The volume is not a
 * number when one is missing.
 */
export function aggregateBars(bars: readonly Bar[], from = 0, to = bars.length): Bar | undefined {
  if (from >= to) return undefined;
  const { time, o, h, l, c, v = NaN, hTime, lTime } = bars[from];
  const total: Bar = { time, o, h, l, c, v, hTime, lTime, count: to - from, lastTime: bars[to - 1].time };
  let volume = v;
  for (let index = from + 1; index < to; index++) {
    foldPrices(total, bars[index]);
    volume += bars[index].v ?? NaN;
  }
  total.v = volume;
  return total;
}

/** The newest daily bars known at `now`, the forming day last. */
function latestDays(series: Pick<BarSeries, 'closed' | 'current'>, now: number): Bar[] {
  return barsWithin(series.closed.slice(-recentDays), series.current, -Infinity, now + 1);
}

/**
 * The bar of every multi-day unit at `now`, by unit key; a unit that the history does not fill has none. The week
 * turns on Sunday at 18:00, the longer periods follow the active trading day.
 */
export function multiDaySnapshot(
  series: Pick<BarSeries, 'closed' | 'current'>,
  now: number,
): Map<string, Bar | undefined> {
  const days = latestDays(series, now);
  const week = weekOf(tradingDate(now));
  const active = globexSession(now).date;
  return new Map(
    aggregateDayFrames.map(frame => {
      if (frame.days) {
        const first = days.length - frame.days;
        return [frame.key, first < 0 ? undefined : aggregateBars(days, first)];
      }
      if (frame.week)
        return [frame.key, aggregateBars(days.filter(day => weekOf(barTradingDate(day)) === week))];
      const start =
        frame.period === 'trailing-month' ? trailingMonthStart(active) : fixedPeriodStart(frame, active);
      const inPeriod = (day: Bar) => barTradingDate(day) >= start && barTradingDate(day) <= active;
      return [frame.key, aggregateBars(days.filter(inPeriod))];
    }),
  );
}

interface EarlierMonths {
  start: number;
  length: number;
  first?: Bar;
  last?: Bar;
  months: Bar[];
}

const earlierMonthsOf = new WeakMap<readonly Bar[], EarlierMonths>();

/** The whole trailing months that lie back to back before a date, oldest first. */
function earlierMonths(history: readonly Bar[], start: number): Bar[] {
  const { length } = history;
  const first = history.at(0);
  const last = history.at(-1);
  const known = earlierMonthsOf.get(history);
  if (known?.start === start && known.length === length && known.first === first && known.last === last)
    return known.months;

  const months: Bar[] = [];
  const firstDate = first ? barTradingDate(first) : Infinity;
  let end = start - calendarDay;
  let to = length;
  for (let count = 0; count < monthLimit; count++) {
    const from = trailingMonthStart(end);
    if (from < firstDate) break;
    while (to > 0 && barTradingDate(history[to - 1]) > end) to--;
    let index = to;
    while (index > 0 && barTradingDate(history[index - 1]) >= from) index--;
    const month = aggregateBars(history, index, to);
    if (month) months.push(month);
    to = index;
    end = from - calendarDay;
  }
  months.reverse();
  earlierMonthsOf.set(history, { start, length, first, last, months });
  return months;
}

/** The quote of the trailing month (`bar`, from `multiDaySnapshot`) with the months before it. */
export function rollingMonthQuote(
  series: Pick<BarSeries, 'closed' | 'current' | 'indicatorHistory'>,
  bar: Bar | undefined,
  now: number,
): RollingQuote | undefined {
  if (!bar) return undefined;
  const start = trailingMonthStart(globexSession(now).date);
  const lastTime = bar.lastTime ?? bar.time;
  const current: Bar = { ...bar, endTime: Math.min(now + 1, globexBounds(lastTime).end) };
  // Daily bars seldom know the time of their extremes, so the day is told instead.
  const days = latestDays(series, now).filter(day => day.time >= bar.time && day.time <= lastTime);
  const highest = days.find(day => day.h === bar.h);
  const lowest = days.find(day => day.l === bar.l);
  if (highest) current.hDate = barTradingDate(highest);
  if (lowest) current.lDate = barTradingDate(lowest);

  let firstSession = start;
  while (isWeekend(firstSession)) firstSession += calendarDay;
  const { closed, indicatorHistory } = series;
  const oldest = closed.at(0) ?? series.current;
  return {
    current,
    closed: earlierMonths(indicatorHistory?.length ? indicatorHistory : closed, start),
    baselineMinimum: 2,
    partial: !oldest || barTradingDate(oldest) > firstSession,
  };
}

/**
 * The past bars of a unit that no source delivers. Windows of minutes are laid back to back before the current
 * minute and count only when no minute is missing; windows of days end at each closed day.
 */
export function aggregatedIndicatorHistory(
  frame: Pick<Frame, 'minutes' | 'days' | 'week' | 'period'>,
  minute: Pick<BarSeries, 'sessionMinutes'> | undefined,
  daily: Pick<BarSeries, 'closed'> | undefined,
  now: number,
): Bar[] {
  if (frame.minutes) return minuteWindows(minute?.sessionMinutes ?? [], frame.minutes, now);
  const days = daily?.closed ?? [];
  if (frame.days || frame.period === 'trailing-month') return dayWindows(days, frame.days);
  return closedPeriods(days, frame, now);
}

function minuteWindows(history: readonly Bar[], minutes: number, now: number): Bar[] {
  const bars: Bar[] = [];
  if (!history.length || !Number.isInteger(minutes)) return bars;
  const interval = minutes * minuteLength;
  let end = Math.floor(now / minuteLength) * minuteLength;
  let to = firstBarFrom(history, end);
  for (; end - interval >= history[0].time; end -= interval) {
    const from = firstBarFrom(history, end - interval);
    if (to - from === minutes) bars.push({ ...aggregateBars(history, from, to)!, endTime: end });
    to = from;
  }
  return bars.reverse();
}

/** One window for each closed day: so many days up to it, or its trailing month. */
function dayWindows(days: readonly Bar[], count: number | undefined): Bar[] {
  const bars: Bar[] = [];
  let from = 0;
  days.forEach((day, index) => {
    if (count) from = index - count + 1;
    else {
      const start = trailingMonthStart(barTradingDate(day));
      if (barTradingDate(days[0]) > start) return;
      while (barTradingDate(days[from]) < start) from++;
    }
    if (from < 0) return;
    const bar = aggregateBars(days, from, index + 1)!;
    bar.time = day.time;
    bar.endTime = candleBounds(dayFrame, day).end;
    bars.push(bar);
  });
  return bars;
}

/** The closed weeks, fortnights or months; the first one may lack its first days and is left out. */
function closedPeriods(days: readonly Bar[], frame: Pick<Frame, 'week' | 'period'>, now: number): Bar[] {
  const bars: Bar[] = [];
  const active = fixedPeriodStart(frame, globexSession(now).date);
  const periods = days.map(day => fixedPeriodStart(frame, barTradingDate(day)));
  let from = 0;
  for (let to = 1; to <= days.length && periods[from] !== active; to++) {
    if (periods[to] === periods[from]) continue;
    if (from > 0)
      bars.push({ ...aggregateBars(days, from, to)!, endTime: candleBounds(dayFrame, days[to - 1]).end });
    from = to;
  }
  return bars;
}

/**
 * The bars that start from `start` to `end`, regrouped into candles of so many minutes on a grid that begins at
 * `anchor`. The candles carry prices only.
 */
export function windowChartBars(
  history: readonly Bar[],
  current: Bar | undefined,
  start: number,
  end: number,
  minutes: number,
  anchor = start,
): Bar[] {
  const step = minutes * minuteLength;
  const candles: Bar[] = [];
  for (const { time, o, h, l, c } of barsWithin(history, current, start, end + 1)) {
    const bucket = anchor + Math.floor((time - anchor) / step) * step;
    const last = candles.at(-1);
    if (last?.time === bucket) {
      last.h = Math.max(last.h, h);
      last.l = Math.min(last.l, l);
      last.c = c;
    } else candles.push({ time: bucket, o, h, l, c });
  }
  return candles;
}

/** The candles of one session, on a grid that begins at the session's start even when its first minute is missing. */
export function sessionChartBars(
  series: MinuteSeries,
  session: Pick<NamedSession, 'start'>,
  summary: Pick<SessionSummary, 'time' | 'lastTime' | 'firstMinute'> | undefined,
  minutes: number,
): Bar[] {
  if (!summary) return [];
  const { time, lastTime, firstMinute } = summary;
  const anchor = time - (firstMinute - session.start) * minuteLength;
  return windowChartBars(minuteHistory(series), series.current, time, lastTime, minutes, anchor);
}
