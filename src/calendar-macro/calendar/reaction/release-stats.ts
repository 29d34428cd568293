import type { MarketState } from '../../../feeds/types';
import {
  calendarDay,
  dateText,
  globexBounds,
  newYorkDate,
  sessionClock,
} from '../../../market-time/time/clock';
import { secondFrames } from '../../../market-time/time/frames';
import { chartSecondBars } from '../../../statistics/minutes/chart-bars';
import { type SessionMinuteVisitor, sessionLength } from '../../../statistics/minutes/session-minutes';
import { newYorkDay } from '../dates';
import { announcementName } from '../event-names';
import { officialSchedule } from '../official-schedule';
import type { CalendarEvent, TimedEvent } from '../types';
import { ecoDurations } from './durations';

/** One release to list and to measure. */
export interface EconomicRelease extends Partial<Omit<CalendarEvent, 'time' | 'date'>> {
  title: string;
  time: number;
  /** Trading date, and the date after it. */
  date: string;
  next: string;
  /** New York date, where it may differ from the trading date. */
  day?: string;
  /** Official type: "CPI", "PPI", "NFP" or "FED". */
  type?: string;
  /** Minute since the Globex open; absent where nothing is traded at that time. */
  minute?: number;
}

/** How far the market moved from the open of a release's candle. */
export interface ReleaseReport extends EconomicRelease {
  open: number;
  close: number;
  high: number;
  low: number;
  range: number;
  change: number;
  rangePercent: number;
  changePercent: number;
}

/** The measured releases by horizon in minutes. */
export type ReleaseMeasures = Map<number, ReleaseReport[]>;

const longest = Math.max(...ecoDurations);

/** The official releases that are measured: their title, and the minute of the New York day at which they count. */
const officialTypes: Record<string, { type: string; minute: number }> = {
  'Consumer Price Index': { type: 'CPI', minute: 510 },
  'Producer Price Index': { type: 'PPI', minute: 510 },
  'Employment Situation': { type: 'NFP', minute: 510 },
  'Décision de la Fed (FOMC)': { type: 'FED', minute: 840 },
};

const dayAfter = (date: string) => dateText(Date.parse(date) + calendarDay);

/** What makes two releases the same. */
export const releaseKey = ({ time, title, currency }: EconomicRelease): string =>
  JSON.stringify([time, announcementName(title), currency]);

/** The official inflation, employment and Fed releases, by date. */
export function economicReleases(): EconomicRelease[] {
  return officialSchedule
    .flatMap(([date, title]) => {
      const official = officialTypes[title];
      const time = Date.parse(date);
      const clock = sessionClock(time);
      if (clock.minute !== official?.minute) return [];
      const minute = (clock.minute + 360) % 1440;
      return [{ date: clock.date, next: dayAfter(clock.date), type: official.type, time, title, minute }];
    })
    .sort((a, b) => a.time - b.time);
}

/** The events of the calendar up to a time as releases, by time. */
export function forexFactoryReleases(events: readonly TimedEvent[], now: number): EconomicRelease[] {
  return events
    .filter(({ time }) => time <= now)
    .map(event => {
      const { time, allDay } = event;
      const { start, end } = globexBounds(time);
      const date = newYorkDate(end);
      const isTraded = !allDay && time >= start && time < end;
      return {
        ...event,
        date: dateText(date),
        next: dateText(date + calendarDay),
        day: newYorkDay(time),
        minute: isTraded ? Math.floor((time - start) / 60_000) : undefined,
      };
    })
    .sort((a, b) => a.time - b.time);
}

function report(
  release: EconomicRelease,
  prices: Record<'open' | 'high' | 'low' | 'close', number>,
): ReleaseReport {
  const { open, high, low, close } = prices;
  const range = high - low;
  const change = close - open;
  return {
    ...release,
    ...prices,
    range,
    change,
    rangePercent: (range / open) * 100,
    changePercent: (change / open) * 100,
  };
}

/**
 * Measures the releases over each horizon. `readBars` hands over all one-minute bars that there are; a horizon with a
 * missing minute is left out, and the daily break doesn't count.
 */
export async function measureEconomicReleases(
  releases: readonly EconomicRelease[],
  readBars: (visit: SessionMinuteVisitor) => unknown,
): Promise<ReleaseMeasures> {
  const measures: ReleaseMeasures = new Map(ecoDurations.map(duration => [duration, []]));
  // The four prices of every minute of the days that a release needs.
  const days = new Map<string, Float64Array>();
  const register = (date: string) => {
    if (!days.has(date)) days.set(date, new Float64Array(sessionLength * 4).fill(Number.NaN));
  };
  for (const { date, next, minute } of releases) {
    if (minute === undefined) continue;
    register(date);
    if (minute + longest > sessionLength) register(next);
  }
  await readBars((date, minute, open, high, low, close) => {
    if (minute >= 0 && minute < sessionLength) days.get(date)?.set([open, high, low, close], minute * 4);
  });

  for (const release of releases) {
    if (release.minute === undefined) continue;
    const today = days.get(release.date)!;
    const open = today[release.minute * 4];
    if (!(open > 0)) continue;
    let high = -Infinity;
    let low = Infinity;
    for (let count = 1; count <= longest; count++) {
      const minute = release.minute + count - 1;
      const day = minute < sessionLength ? today : days.get(release.next)!;
      const at = (minute % sessionLength) * 4;
      const close = day[at + 3];
      if (!Number.isFinite(day[at + 1] + day[at + 2] + close)) break;
      high = Math.max(high, day[at + 1]);
      low = Math.min(low, day[at + 2]);
      measures.get(count)?.push(report(release, { open, high, low, close }));
    }
  }
  return measures;
}

/** Measures the releases over the second candles that begin exactly with them. */
export function secondEconomicReports(
  releases: readonly EconomicRelease[],
  state: MarketState | undefined,
): ReleaseMeasures {
  return new Map(
    secondFrames.map(({ key, minutes }) => {
      const bars = new Map(chartSecondBars(state, key).map(bar => [bar.time, bar]));
      const reports = releases.flatMap(release => {
        const bar = bars.get(release.time);
        if (!bar || !(bar.o > 0) || !Number.isFinite(bar.h + bar.l + bar.c)) return [];
        return [report(release, { open: bar.o, high: bar.h, low: bar.l, close: bar.c })];
      });
      return [minutes!, reports];
    }),
  );
}
