import { dateText, globexBounds, minute, newYorkDate } from '../../../market-time/time/clock';
import type { Bar, Span } from '../../../market-time/types';

const lead = 15 * minute;
const dailyBreak = 60 * minute;

/** The stretch of the market around a release. */
export interface EventWindow extends Span {
  /** The trading day of the release. */
  session: Span;
  /** Start of the first candle shown. */
  from: number;
}

/** From a quarter of an hour before a release to so many traded minutes after it. */
export function eventChartBounds(time: number, duration: number): EventWindow {
  const session = globexBounds(time);
  const start = Math.floor(time / minute) * minute;
  const end = start + duration * minute;
  const passesBreak = start < session.end && end > session.end;
  return {
    session,
    start,
    end: passesBreak ? end + dailyBreak : end,
    from: Math.max(session.start, start - lead),
  };
}

/** Gathers the candles of a window, whichever way a history tells their time. */
export function collectEventBars({ session, from, end }: EventWindow) {
  const bars = new Map<number, Bar>();
  const day = newYorkDate(session.end);
  const opens: Record<string, number> = {
    [dateText(day)]: session.start,
    [dateText(day + 86_400_000)]: session.end + dailyBreak,
  };
  function add(bar: Pick<Bar, 'time' | 'o' | 'h' | 'l' | 'c'>): void {
    const { time, o, h, l, c } = bar;
    if (time >= from && time < end && Number.isFinite(o + h + l + c)) bars.set(time, { time, o, h, l, c });
  }
  function addMinute(date: string, index: number, o: number, h: number, l: number, c: number): void {
    if (date in opens) add({ time: opens[date] + index * minute, o, h, l, c });
  }
  return {
    add,
    /** Takes a candle by its trading date and its minute since the Globex open. */
    addMinute,
    /** The trading dates that the window touches. */
    dates: Object.keys(opens),
    /** The candles so far, by time. */
    bars: (): Bar[] => [...bars.values()].sort((a, b) => a.time - b.time),
  };
}
