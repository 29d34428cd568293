import { derivedSeries } from '../chart/series/displayed-series';
import { endedBy } from '../chart/series/unit-source';
import { rollingHistoryTime } from '../feeds/shown-bounds';
import type { LiveSeries, MarketState } from '../feeds/types';
import type { JournalSource } from '../journal/types';
import { multiDaySnapshot, rollingMonthQuote } from '../market-time/candles/aggregation';
import { displayPriceMode, minuteExtremeTimes } from '../market-time/candles/bars';
import type { RollingJournalSource } from '../market-time/candles/journal-window';
import { rollingQuoteCandles } from '../market-time/candles/quote-candles';
import { type RollingBar, rollingWindow } from '../market-time/indicators/candle-metrics';
import { aggregatePriceMode } from '../market-time/levels/volume-levels';
import { candleBounds } from '../market-time/time/clock';
import { indicatorFrames, isMultiDay } from '../market-time/time/frames';
import type { Bar, BarSeries, Frame, PriceMode } from '../market-time/types';
import { minuteClock } from '../shell/formats';
import type { RowSource } from './tables/candle-table';
import type { QuoteSource } from './tables/quote-summary';

const minutesOfDay = 1440;

/** The minutes that hold a bar's high and low. */
export type ExtremeMinutes = Pick<Bar, 'hMinute' | 'lMinute'>;

/** What one unit shows at the time of a pass. */
export interface UnitReading {
  frame: Frame;
  /** What the unit's row is drawn from. */
  row?: RowSource;
  /** Price against which the averages are measured. */
  price?: number;
  extremes?: ExtremeMinutes;
  mode?: PriceMode;
  /** The unit's bars with their averages: the feed's own, or derived ones. */
  series?: LiveSeries;
  /** The window of a rolling unit. */
  window?: RollingBar;
}

/** What all units show at the time of a pass. */
export interface UnitReadings {
  /** By unit key, in the order of the tables. */
  units: Map<string, UnitReading>;
  /** Sources of the quote cards, by card key. */
  quotes: Map<string, QuoteSource>;
  extremes: Map<string, ExtremeMinutes>;
  /** Time at which the rolling windows end: that of the last data once the feed is silent. */
  rollingTime: number;
}

/** Reads every unit of the tables from the shown market. */
export function readUnits(market: MarketState | undefined, now: number): UnitReadings {
  const minute = market?.series.get('1m');
  const daily = market?.series.get('1d');
  const rollingTime = minute && market?.replayTime === undefined ? rollingHistoryTime(minute, now) : now;
  const days = daily ? multiDaySnapshot(daily, now) : new Map<string, Bar | undefined>();
  const minutes = minute?.sessionMinutes?.slice(-minutesOfDay) ?? [];
  if (minute?.current) minutes.push(minute.current);

  const quotes = new Map<string, QuoteSource>(rollingQuoteCandles(minute, rollingTime));
  const month = daily && rollingMonthQuote(daily, days.get('last-month'), now);
  if (month) quotes.set('last-month', month);

  const units = new Map<string, UnitReading>();
  const extremes = new Map<string, ExtremeMinutes>();
  for (const frame of indicatorFrames) {
    const { key } = frame;
    if (isMultiDay(frame)) {
      units.set(key, readDays(market, frame, days.get(key), now));
      continue;
    }
    const reading = frame.rolling
      ? readWindow(market, frame, rollingTime)
      : readSeries(market, frame, minutes, now);
    units.set(key, reading);
    const { series, window } = reading;
    if (!series || (frame.rolling && !window?.bar)) continue;
    quotes.set(
      key,
      window
        ? { closed: series.closed, current: series.current, partial: startsLate(minute, window.start) }
        : series,
    );
    if (reading.extremes) extremes.set(key, reading.extremes);
  }
  return { units, quotes, extremes, rollingTime };
}

/** A window is only partly known when the minutes begin after its start. */
function startsLate(minute: BarSeries | undefined, start: number): boolean {
  const oldest = minute?.sessionMinutes?.at(0) ?? minute?.current;
  return !oldest || oldest.time > start;
}

function readDays(
  market: MarketState | undefined,
  frame: Frame,
  bar: Bar | undefined,
  now: number,
): UnitReading {
  const minute = market?.series.get('1m');
  const daily = market?.series.get('1d');
  const series = market && derivedSeries(market, frame, bar, now);
  let status = daily?.loadedAt ? 'Données insuffisantes' : 'En attente de données';
  if (daily?.error) status = 'Historique indisponible';
  else if (bar) status = `${bar.count} séance${bar.count! > 1 ? 's' : ''}`;
  const alerts = market?.aggregateDayAlerts.get(frame.key)?.alerts;
  return {
    frame,
    row: { ...series, current: bar, status, alerts },
    price: bar?.c,
    mode: aggregatePriceMode(frame, bar, minute, daily, now),
    series,
  };
}

function readWindow(market: MarketState | undefined, frame: Frame, time: number): UnitReading {
  const minute = market?.series.get('1m');
  const daily = market?.series.get('1d');
  const window = rollingWindow(minute ?? {}, frame.minutes!, time);
  const { bar, start, endMinute, extremeMinutes } = window;
  const series = market && derivedSeries(market, frame, bar, time);
  const hours = `${minuteClock(start)}–${minuteClock(endMinute)} NY`;
  let status = bar ? hours : `${hours} · aucune transaction`;
  if (minute?.error) status = `${hours} · historique indisponible`;
  else if (!minute?.loadedAt && market?.replayTime === undefined) status = 'En attente de données';
  return {
    frame,
    row: { ...series, current: bar, status },
    price: bar?.c,
    extremes: extremeMinutes,
    mode: aggregatePriceMode(frame, bar, minute, daily, time),
    series,
    window,
  };
}

function readSeries(
  market: MarketState | undefined,
  frame: Frame,
  minutes: readonly Bar[],
  now: number,
): UnitReading {
  const series = market?.series.get(frame.key);
  const bar = series?.current ?? series?.closed.at(-1);
  let extremes: ExtremeMinutes | undefined;
  if (bar && frame.minutes! > 1) {
    const { start, end } = candleBounds(frame, bar);
    extremes = minuteExtremeTimes({ time: start, h: bar.h, l: bar.l }, minutes, Math.min(now + 1, end));
  }
  return {
    frame,
    row: series,
    price: market?.last?.price,
    extremes,
    mode: displayPriceMode(bar, frame, market?.series.get('1m')),
    series,
  };
}

/** The bars of a unit for the journal, without the past windows that overlap the current one. */
export interface UnitJournalSource extends JournalSource {
  /** The uncut list of past windows: what is computed from `closed` can be kept with it. */
  stretchCacheKey?: readonly Bar[];
}

/** What the journal's sources depend on beside the bars. */
export interface JournalSourceNeeds {
  /** Somebody reads the unit: the journal itself, a quote card or the trade ideas. */
  wanted(key: string): boolean;
  /** The journal's own reading of a multi-day unit. */
  longSource(key: string, series: LiveSeries): UnitJournalSource | undefined;
  /** The observed minutes of the last four hours. */
  fourHours(): RollingJournalSource;
}

/** The sources of the journal, by unit key. Past windows that overlap the current one are left out. */
export function journalSources(
  market: MarketState,
  { units, quotes, rollingTime }: UnitReadings,
  now: number,
  needs: JournalSourceNeeds,
): Map<string, UnitJournalSource> {
  // The long windows, the month and the seconds are there for every reader; the other units only when wanted.
  const isStanding = (key: string) =>
    key === 'last-month' || !units.has(key) || units.get(key)!.frame.unit === 1;
  const sources = new Map<string, UnitJournalSource>([...quotes].filter(([key]) => isStanding(key)));
  const daily = market.series.get('1d');
  if (daily) sources.set('1d', daily);
  for (const [key, { frame, series, window }] of units) {
    if (!series || !needs.wanted(key)) continue;
    if (isMultiDay(frame)) {
      const source = needs.longSource(key, series);
      if (source) sources.set(key, source);
    } else if (!window) sources.set(key, series);
    else if (key === 'last-4h') {
      const hours = needs.fourHours();
      const own = hours.current && rollingTime !== now;
      const { closed, revision } = (own && derivedSeries(market, frame, hours.current, now)) || series;
      sources.set(key, {
        ...hours,
        revision,
        closed: endedBy(closed, hours.rollingWindow.start),
        stretchCacheKey: closed,
        incomplete: !hours.current,
      });
    } else {
      const { closed, current, revision } = series;
      sources.set(key, {
        revision,
        closed: endedBy(closed, window.start),
        current,
        stretchCacheKey: closed,
        incomplete: !window.bar || startsLate(market.series.get('1m'), window.start),
      });
    }
  }
  return sources;
}
