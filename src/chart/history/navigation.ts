import { firstBarFrom } from '../../market-time/candles/bars';
import { calendarDay, dateText, newYorkDate } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { chartBars } from '../chart-data';
import type { ChartSource } from '../chart-source';

/** A coming event that the trader can move on to; `date` is its New York date, written YYYY-MM-DD. */
export interface UpcomingEvent {
  date: string;
}

/** The days to come behind the newest bar on the slider. */
export interface FutureSchedule {
  /** Date values (00:00 UTC) of today and of the last event. */
  start: number;
  last: number;
  /** Slider positions a day. */
  stride: number;
  events: readonly UpcomingEvent[];
}

/** The days shown in place of the chart. */
export interface FutureView {
  dates: string[];
  events: readonly UpcomingEvent[];
}

/** What the trader looks at: the live edge, an earlier bar, or a day to come. */
export interface ChartNavigation {
  /** Start of the last bar shown; absent at the live edge. */
  readonly chartEndTime: number | undefined;
  readonly chartFutureDate: string | undefined;
  toLive(): void;
  toBar(time: number): void;
  toDate(date: string): void;
  /** Takes over where the last drawing really stood, which is no move. */
  settle(shown: Pick<NavigationTrack, 'chartEndTime' | 'chartFutureDate'>): void;
}

/** At the live edge until told otherwise; `changed` runs after every move. */
export function createNavigation(changed: () => void): ChartNavigation {
  let chartEndTime: number | undefined;
  let chartFutureDate: string | undefined;
  const move = (time?: number, date?: string) => {
    if (time === chartEndTime && date === chartFutureDate) return;
    chartEndTime = time;
    chartFutureDate = date;
    changed();
  };
  return {
    get chartEndTime() {
      return chartEndTime;
    },
    get chartFutureDate() {
      return chartFutureDate;
    },
    toLive: () => move(),
    toBar: time => move(time),
    toDate: date => move(undefined, date),
    settle(shown) {
      ({ chartEndTime, chartFutureDate } = shown);
    },
  };
}

/** The slider: its bars from the oldest to the newest, then the days to come. */
export interface NavigationTrack {
  /** Bars on the slider and the bar at a position. */
  count: number;
  barAt(index: number): Bar | undefined;
  /** Position of the newest bar. */
  navigationLast: number;
  futureSchedule?: FutureSchedule;
  maximum: number;
  position: number;
  /** What is shown, brought onto a real bar or day. */
  chartEndTime?: number;
  chartFutureDate?: string;
}

/** Lays the bars of the chart's unit and the coming events out on the slider. */
export function navigationModel(
  series: ChartSource,
  { chartEndTime, chartFutureDate }: Pick<ChartNavigation, 'chartEndTime' | 'chartFutureDate'>,
  now: number,
  events: readonly UpcomingEvent[] = [],
): NavigationTrack {
  // A long replay has too many bars to copy them at every drawing.
  const bars = series.replay ? series.closed : chartBars(series);
  const forming = series.replay ? series.current : undefined;
  const count = bars.length + (forming ? 1 : 0);
  const navigationLast = Math.max(0, count - 1);
  const barAt = (index: number) => bars[index] ?? (index === bars.length ? forming : undefined);

  let position = navigationLast;
  if (chartEndTime !== undefined && count) {
    if (!(forming && forming.time <= chartEndTime))
      position = Math.max(0, firstBarFrom(bars, chartEndTime + 1) - 1);
    chartEndTime = barAt(position)!.time;
  }

  const futureSchedule = scheduleOf(events, newYorkDate(now), navigationLast);
  const track: NavigationTrack = {
    count,
    barAt,
    navigationLast,
    maximum: navigationLast,
    position,
    chartEndTime,
  };
  if (!futureSchedule) return track;
  const { start, last, stride } = futureSchedule;
  track.futureSchedule = futureSchedule;
  track.maximum += (dayIndex(last, start) + 1) * stride;
  if (chartFutureDate) {
    const date = Math.min(last, Math.max(start, Date.parse(chartFutureDate)));
    track.chartFutureDate = dateText(date);
    track.position = navigationLast + (dayIndex(date, start) + 1) * stride;
  }
  return track;
}

const dayIndex = (date: number, start: number) => Math.round((date - start) / calendarDay);

/** The days take about a quarter of the slider, however many bars are loaded. */
function scheduleOf(
  events: readonly UpcomingEvent[],
  today: number,
  navigationLast: number,
): FutureSchedule | undefined {
  const final = events.at(-1);
  if (!final) return undefined;
  const last = Date.parse(final.date);
  const days = dayIndex(last, today) + 1;
  if (!(days > 0)) return undefined;
  return { start: today, last, stride: Math.max(1, Math.ceil(navigationLast / (3 * days))), events };
}

/** Up to five days around the chosen one. */
export function futureView({ futureSchedule, chartFutureDate }: NavigationTrack): FutureView | undefined {
  if (!futureSchedule || !chartFutureDate) return undefined;
  const { start, last, events } = futureSchedule;
  const days = dayIndex(last, start) + 1;
  const width = Math.min(5, days);
  const chosen = dayIndex(Date.parse(chartFutureDate), start);
  const first = Math.max(0, Math.min(chosen - 2, days - width));
  const dates = Array.from({ length: width }, (_, index) => dateText(start + (first + index) * calendarDay));
  return { dates, events };
}

/** Goes where the slider was put. */
export function followSlider(navigation: ChartNavigation, track: NavigationTrack, value: number): void {
  const { navigationLast, futureSchedule, position, barAt } = track;
  if (futureSchedule && value > navigationLast) {
    const { start, stride } = futureSchedule;
    const day = Math.ceil((value - navigationLast) / stride) - 1;
    navigation.toDate(dateText(start + day * calendarDay));
  } else if (value >= navigationLast) navigation.toLive();
  else {
    let index = value;
    // 100-tick candles may share a start, and the last of them is shown: a step back must leave the whole group.
    const shown = barAt(position)?.time;
    if (index < position) while (index > 0 && barAt(index)?.time === shown) index--;
    const bar = barAt(index);
    if (bar) navigation.toBar(bar.time);
  }
}

/** Moves a chosen day; before today lies the live chart, and the last event's day is the last one. */
export function stepFuture(navigation: ChartNavigation, track: NavigationTrack, days: number): void {
  const { futureSchedule, chartFutureDate } = track;
  if (!futureSchedule || !chartFutureDate) return;
  const date = Date.parse(chartFutureDate) + days * calendarDay;
  if (date < futureSchedule.start) navigation.toLive();
  else navigation.toDate(dateText(Math.min(date, futureSchedule.last)));
}

/** The first event after the chosen day. */
export function nextEvent({ futureSchedule, chartFutureDate }: NavigationTrack): UpcomingEvent | undefined {
  return futureSchedule?.events.find(({ date }) => !chartFutureDate || date > chartFutureDate);
}
