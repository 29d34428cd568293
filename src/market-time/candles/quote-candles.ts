import type { Bar, BarSeries, RollingQuote } from '../types';
import { firstBarFrom, foldPrices, type MinuteSeries, minuteHistory } from './bars';
import { slotStart } from './external-chart-history';

const minuteLength = 60_000;
/** Earlier windows that a quote is compared with, at most. */
const windowLimit = 50;

/** The long rolling units of the quote tables: key, label and length in minutes. */
export const rollingQuoteUnits = [
  ['last-168h', '1 semaine continu', 10_080],
  ['last-48h', '2 J continu', 2880],
  ['last-24h', '1 J continu', 1440],
] as const;

/**
 * Folds a minute into a running aggregate, which is changed in place; without one the minute opens it. The close
 * is that of the latest minute, whatever the order in which they come.
 */
export function addBar(aggregate: Bar | undefined, bar: Bar): Bar {
  const { time, o, h, l, c, v, hTime, lTime } = bar;
  if (!aggregate) return { time, o, h, l, c, v, hTime, lTime, hMinute: time, lMinute: time, lastTime: time };
  if (h > aggregate.h) aggregate.hMinute = time;
  if (l < aggregate.l) aggregate.lMinute = time;
  const close = aggregate.c;
  foldPrices(aggregate, bar);
  if (time >= aggregate.lastTime!) aggregate.lastTime = time;
  else aggregate.c = close;
  aggregate.v = (aggregate.v ?? NaN) + (v ?? NaN);
  return aggregate;
}

/**
 * The windows of a length that lie back to back before `end`, oldest first. One that the start of the history cuts
 * is left out.
 */
function comparableWindows(history: readonly Bar[], end: number, duration: number): Bar[] {
  const windows: Bar[] = [];
  if (!history.length) return windows;
  const first = Math.max(end - windowLimit * duration, history[0].time);
  let start = NaN;
  for (
    let index = firstBarFrom(history, first);
    index < history.length && history[index].time < end;
    index++
  ) {
    const bar = history[index];
    const barStart = end - Math.ceil((end - bar.time) / duration) * duration;
    if (barStart < first) continue;
    if (barStart === start) addBar(windows[windows.length - 1], bar);
    else windows.push(addBar(undefined, bar));
    start = barStart;
  }
  return windows;
}

/** What stays the same for a minute: each window's closed minutes and its earlier windows. */
interface ClosedParts {
  end: number;
  currentTime?: number;
  length: number;
  first?: Bar;
  last?: Bar;
  units: { key: string; start: number; closed?: Bar; reference: Bar[] }[];
  /** The history's bar of the minute that is running. */
  boundary?: Bar;
}

const closedPartsOf = new WeakMap<readonly Bar[], ClosedParts>();

function closedParts(history: readonly Bar[], end: number, currentTime: number | undefined): ClosedParts {
  const { length } = history;
  const first = history[0];
  const last = history[length - 1];
  const known = closedPartsOf.get(history);
  if (
    known?.end === end &&
    known.currentTime === currentTime &&
    known.length === length &&
    known.first === first &&
    known.last === last
  )
    return known;

  let boundary: Bar | undefined;
  const units = rollingQuoteUnits.map(([key, , minutes]) => {
    const duration = minutes * minuteLength;
    const start = end - duration;
    let closed: Bar | undefined;
    for (let index = firstBarFrom(history, start); index < length && history[index].time <= end; index++) {
      const bar = history[index];
      if (bar.time === currentTime) continue;
      if (bar.time === end) boundary = bar;
      else closed = addBar(closed, bar);
    }
    return { key, start, closed, reference: comparableWindows(history, start, duration) };
  });
  const parts = { end, currentTime, length, first, last, units, boundary };
  closedPartsOf.set(history, parts);
  return parts;
}

/**
 * The long rolling quotes at `now`, by unit key: each window runs from so many minutes before the current minute
 * up to now. A unit without any bar in its window is missing.
 */
export function rollingQuoteCandles(
  source: (MinuteSeries & Pick<BarSeries, 'indicatorHistory'>) | undefined,
  now: number,
): Map<string, RollingQuote> {
  const quotes = new Map<string, RollingQuote>();
  if (!source || !Number.isFinite(now)) return quotes;
  const history = source.indicatorHistory?.length ? source.indicatorHistory : minuteHistory(source);
  const end = slotStart(now, minuteLength);
  const current = source.current && source.current.time <= end ? source.current : undefined;
  const { units, boundary } = closedParts(history, end, current?.time);

  for (const { key, start, closed, reference } of units) {
    const isLive = current && current.time >= start && !(boundary && current.time < boundary.time);
    const live = isLive ? current : boundary;
    const bar = live ? addBar(closed && { ...closed }, live) : closed;
    if (!bar) continue;
    quotes.set(key, {
      current: { ...bar, time: start, endTime: now + 1 },
      closed: reference,
      baselineMinimum: 2,
      partial: (history[0] ?? bar).time > start,
    });
  }
  return quotes;
}
