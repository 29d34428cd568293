import {
  firstBarFrom,
  mergeBars,
  mergeLiveExtremes,
  recordPriceMode,
  trackExtremes,
} from '../market-time/candles/bars';
import { summarizeSessions } from '../market-time/candles/session-summaries';
import { candleBounds } from '../market-time/time/clock';
import { historyLimit, sessionHistoryLimit, stretchHistoryLimit } from '../market-time/time/frames';
import type { Bar, Frame } from '../market-time/types';
import type { LiveSeries, QueuedTrade } from './types';

/** Units whose stretch is read over more bars than the tables show. */
const stretchFrames = ['1d', '5m', '15m'];

const find = (bars: readonly Bar[], time: number): Bar | undefined => {
  const bar = bars[firstBarFrom(bars, time)];
  return bar?.time === time ? bar : undefined;
};

const isSame = (a: Bar, b: Bar) =>
  a.o === b.o && a.h === b.h && a.l === b.l && a.c === b.c && a.v === b.v && a.endTime === b.endTime;

/**
 * Received bars corrected by what the live trades knew of them. A bar that says nothing new comes back as the known
 * record, so that lists, and the caches that hang on them, stay as they are.
 */
function settle(series: LiveSeries, received: readonly Bar[]): Bar[] {
  const longest = series.sessionMinutes ?? series.stretchHistory ?? series.closed;
  return received.map(bar => {
    const closed = find(series.closed, bar.time) ?? find(longest, bar.time);
    const known = closed ?? (series.current?.time === bar.time ? series.current : undefined);
    if (!known) return bar;
    mergeLiveExtremes(bar, known);
    if (known.priceMode) bar.priceMode = known.priceMode;
    return closed && isSame(bar, closed) ? closed : bar;
  });
}

/** Merges settled bars into a list; without news the very same list comes back. */
function mergeNews(list: Bar[], settled: readonly Bar[], limit: number): Bar[] {
  const full = list.length >= limit;
  const news = settled.filter(bar => find(list, bar.time) !== bar && !(full && bar.time < list[0].time));
  return news.length ? mergeBars(list, news, limit) : list;
}

/** Merges the closed bars that a refresh brought for a second unit; true when they changed anything. */
export function mergeSecondBars(series: LiveSeries, received: readonly Bar[]): boolean {
  const closed = mergeNews(series.closed, settle(series, received), stretchHistoryLimit);
  const { current } = series;
  if (current && (closed.at(-1)?.time ?? -Infinity) >= current.time) series.current = undefined;
  if (closed === series.closed) return false;
  series.closed = closed;
  series.revision++;
  return true;
}

/** What a price did to the forming bar unseen by the live trades. */
export interface FormingEvent {
  name: string;
  price: number;
}

/** What a refresh changed in a unit. */
export interface HistoryNews {
  /** The list of closed bars is a new one. */
  closed: boolean;
  events: FormingEvent[];
}

/**
 * Merges the bars that a refresh asked for at `end` brought for a unit of a minute or more. The snapshot counts the
 * volume up to `end`, the trades received since add theirs, and no live extreme or close newer than the snapshot is
 * lost.
 */
export function mergeTimeBars(
  frame: Frame,
  series: LiveSeries,
  received: readonly Bar[],
  end: number,
): HistoryNews {
  const newest = received[received.length - 1];
  const live = series.current;
  const isForming = (bar: Bar) => candleBounds(frame, bar).end > end;
  const settled = settle(series, isForming(newest) ? received.slice(0, -1) : received);
  const keepsLive = live !== undefined && live.time > newest.time && isForming(live);

  const { closed } = series;
  mergeClosedBars(frame, series, settled);
  const news: HistoryNews = { closed: series.closed !== closed, events: [] };
  if (!keepsLive) {
    const opensNext = isForming(newest) && newest.time > (series.closed.at(-1)?.time ?? -Infinity);
    series.current = opensNext ? newest : undefined;
    if (opensNext && live?.time === newest.time) news.events = continueBar(frame, series, newest, live, end);
    else openBar(frame, series, end);
    series.volumeCutoff = end;
    const done = candleBounds(frame, newest).end;
    series.nextTrades = series.nextTrades?.filter(trade => trade.time >= done);
  }
  if (news.closed || series.current?.time !== live?.time) series.revision++;
  return news;
}

function mergeClosedBars(frame: Frame, series: LiveSeries, settled: readonly Bar[]): void {
  if (series.indicatorHistory)
    series.indicatorHistory = mergeNews(
      series.indicatorHistory,
      settled,
      series.indicatorHistoryLimit ?? historyLimit,
    );
  if (stretchFrames.includes(frame.key))
    series.stretchHistory = mergeNews(series.stretchHistory ?? [], settled, stretchHistoryLimit);
  if (frame.key === '1m') {
    const minutes = mergeNews(series.sessionMinutes ?? [], settled, sessionHistoryLimit);
    if (minutes !== series.sessionMinutes) series.sessionSummaries = summarizeSessions(minutes);
    series.sessionMinutes = minutes;
  }
  series.closed = mergeNews(series.closed, settled, historyLimit);
}

const tradesInside = (frame: Frame, bar: Bar, trades: readonly QueuedTrade[] = []) => {
  const { start, end } = candleBounds(frame, bar);
  return trades.filter(({ time }) => time >= start && time < end);
};

/** The refreshed bar takes the place of the live one of the same start. */
function continueBar(frame: Frame, series: LiveSeries, next: Bar, live: Bar, end: number): FormingEvent[] {
  const events: FormingEvent[] = [];
  if (next.h > live.h) events.push({ name: 'Nouveau high', price: next.h });
  if (next.l < live.l) events.push({ name: 'Nouveau low', price: next.l });
  if (series.lastTradeTime > end) next.c = live.c;
  else if (live.c <= next.o && next.c > next.o) events.push({ name: 'Open ↑', price: next.c });
  else if (live.c >= next.o && next.c < next.o) events.push({ name: 'Open ↓', price: next.c });
  next.priceCounts = live.priceCounts;
  next.priceMode = live.priceMode;
  mergeLiveExtremes(next, live);
  next.h = Math.max(next.h, next.c);
  next.l = Math.min(next.l, next.c);
  const since = tradesInside(frame, next, series.pendingVolume?.trades);
  addVolume(next, since);
  replayPrices(series, next, since, end);
  return events;
}

/** A bar opens: the trades that waited for it are its first. */
function openBar(frame: Frame, series: LiveSeries, end: number): void {
  series.lastTradeTime = -Infinity;
  const next = series.current;
  if (!next) return;
  const waiting = tradesInside(frame, next, series.nextTrades);
  for (const { price } of waiting) recordPriceMode(next, price);
  addVolume(next, tradesInside(frame, next, series.pendingVolume?.trades));
  replayPrices(series, next, waiting, end);
}

function addVolume(bar: Bar, trades: readonly QueuedTrade[]): void {
  for (const { volume } of trades) bar.v = (bar.v ?? 0) + volume;
}

/** Trades up to `end` are in the snapshot's close already: they only tell when an extreme was reached. */
function replayPrices(series: LiveSeries, bar: Bar, trades: readonly QueuedTrade[], end: number): void {
  for (const { time, price } of trades) {
    trackExtremes(bar, price, time);
    if (time <= end || time < series.lastTradeTime) continue;
    bar.c = price;
    series.lastTradeTime = time;
  }
}
