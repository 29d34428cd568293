/*
 * Makes candles from bars: the day and the week from daily bars, and 5 to 60 minutes from bars of
 * one minute. Both functions choose the bars of a period and those of the equal period before it,
 * and candleOf turns them into one candle with a reference range. A period that the bars can't
 * fill is left out instead of being shown in part.
 */
import { soundPrices } from '../../market-time/candles/bars';
import { inNewYork, minute } from '../../market-time/time/clock';
import { calendarDate } from '../../market-time/time/wall-time';
import type { Bar } from '../../market-time/types';
import type { PeriodKey } from '../periods';
import type { DailyBar, NasdaqQuote, PeriodCandle } from './quote';

type Prices = Pick<Bar, 'o' | 'h' | 'l' | 'c'>;
type Candles = NonNullable<NasdaqQuote['candles']>;

/**
 * Minutes after midnight in New York: 570 for the opening, 960 for the close.
 */
const opening = 9 * 60 + 30;
const closing = 16 * 60;

const rangeOf = (bars: readonly Prices[]) => ({
  h: Math.max(...bars.map(({ h }) => h)),
  l: Math.min(...bars.map(({ l }) => l)),
});

/** One candle of some bars in their order; without earlier bars it has no reference. */
function candleOf(
  bars: readonly Prices[],
  start: number,
  end: number,
  before: readonly Prices[],
): PeriodCandle {
  // The bars must be in order and at least one, as the first gives the open and the last the
  // close. From 100 to 102 the candle tells 2 per cent.
  const { o } = bars[0];
  const { c } = bars.at(-1)!;
  return {
    o,
    ...rangeOf(bars),
    c,
    start,
    end,
    percent: (c / o - 1) * 100,
    ...(before.length && { reference: rangeOf(before) }),
  };
}

/** The last session and the last five ones that had begun by a time. */
export function nasdaqSessionCandles(bars: readonly DailyBar[], asOf: number): Candles {
  // Sessions are keyed by their start, so of two bars for one date the later in the list counts.
  const sessions = new Map<number, DailyBar & { start: number; end: number }>();
  for (const bar of bars) {
    const date = calendarDate(String(bar?.date));
    if (date === undefined || !soundPrices(bar)) continue;
    const start = inNewYork(date, opening);
    // A session that hasn't begun is skipped, and one still running ends at asOf.
    if (start <= asOf) sessions.set(start, { ...bar, start, end: Math.min(asOf, inNewYork(date, closing)) });
  }
  // Ten sessions are enough: five for the week and the five before them as its reference.
  const last = [...sessions.values()].sort((a, b) => a.start - b.start).slice(-10);
  const day = last.at(-1);
  if (!day) return {};
  const week = last.slice(-5);
  // The day is compared with the one session before it. The week needs five sessions, and has a
  // reference only when all ten are there.
  return {
    day: candleOf([day], day.start, day.end, last.slice(-2, -1)),
    ...(week.length === 5 && {
      week: candleOf(week, week[0].start, day.end, last.length === 10 ? last.slice(0, 5) : []),
    }),
  };
}

/** The candles of the last minutes before a time, from bars of one minute that cover a span. */
export function nasdaqMinuteCandles(
  rows: readonly Bar[],
  asOf: number,
  coverage: { start: number; end: number },
): Candles {
  const candles: Candles = {};
  // The end is the last whole minute, but not beyond what was read.
  const end = Math.min(Math.floor(asOf / minute) * minute, coverage.end);
  // The start belongs to the span and the end doesn't, so neighbouring spans share no bar.
  const within = (from: number, to: number) => rows.filter(({ time }) => time >= from && time < to);
  for (const length of [5, 15, 30, 60]) {
    const start = end - length * minute;
    const bars = within(start, end);
    // With a start before the coverage, the candle would look complete without being so.
    if (start < coverage.start || !bars.length) continue;
    const earlier = start - length * minute;
    // At 10:07:40 the candle of 5 minutes runs from 10:02 to 10:07 and its reference from 09:57 to
    // 10:02. If that earlier span isn't fully covered, the candle has no reference.
    const before = earlier < coverage.start ? [] : within(earlier, start);
    candles[String(length) as PeriodKey] = candleOf(bars, start, end, before);
  }
  return candles;
}
