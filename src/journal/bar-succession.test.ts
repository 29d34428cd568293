/*
 * Checks that bars on either side of a market rest count as one run, and that a bar missing from
 * trading time breaks it. Two builders make the histories: `sessions` chains days or weeks from
 * one opening to the next, and `daysUntil` lists the days closed by a given time, without weekends
 * and rest days. The tests pass these to the candle, Fibonacci, entry and level readings, often
 * once whole and once with a bar removed.
 */
import { expect, test } from 'vitest';
import { aggregatedIndicatorHistory } from '../market-time/candles/aggregation';
import {
  calendarDay,
  dateText,
  globexBounds,
  globexStartAfterClose,
  inNewYork,
  isWeekend,
  minute,
} from '../market-time/time/clock';
import type { Bar } from '../market-time/types';
import { formingCandleVote } from './analysis/forming-candle-vote';
import { candleSequenceForFrame, fibonacciForFrame } from './readings/unit-readers';
import { fastAverageEntry } from './trade/entry/fast-average-entry';
import { closedRun } from './trade/levels/closed-run';
import { entryLevelProjection } from './trade/levels/level-projection';

/** Trading days or weeks over a change of the clocks: up, back by half, and up again. */
function sessions(count: number, days: number): Bar[] {
  const bars: Bar[] = [];
  let { start } = globexBounds(Date.parse('2026-01-12T15:00Z'));
  let close = 20_000;
  for (let index = 0; index < count; index++) {
    let { end } = globexBounds(start);
    // A week takes the end of its fifth session: the loop steps over four rests, while for a day
    // it does not run.
    for (let day = 1; day < days; day++) end = globexBounds(globexStartAfterClose(end)).end;
    // Thirteen rises of 40 and seven falls of 50 make a cycle of 20 bars with a net gain of 170.
    // With 72 bars the last twelve, indexes 60 to 71, rise.
    const step = index % 20 < 13 ? 40 : -50;
    const [o, c] = [close, close + step];
    // The bar that turns has the extreme alone.
    const [above, below] = step > 0 ? [5, 3] : [3, 5];
    // At the first top the close is 20 520. The rising bar reaches 20 525 and the falling one
    // after it 20 523, so the two do not tie for the high.
    const [h, l] = [Math.max(o, c) + above, Math.min(o, c) - below];
    bars.push({ time: start, endTime: end, o, h, l, c, v: 1000 });
    close = c;
    start = globexStartAfterClose(end);
  }
  return bars;
}

test.each([
  ['1d', 1],
  ['week', 5],
])('the market’s rest interrupts no reading of the unit %s', (key, days) => {
  const closed = sessions(72, days);
  // The evening on which the next one opens, two days after a Friday's close.
  const now = globexStartAfterClose(closed.at(-1)!.endTime!) + 60_000;
  const sequence = candleSequenceForFrame(key, { closed }, now, 0.25);
  expect(sequence).toMatchObject({ available: true, count: 6, strength: 'strong' });
  expect(fibonacciForFrame(key, { closed }, now, 0.25)).toMatchObject({ available: true });
  const frameMs = days === 1 ? calendarDay : 7 * calendarDay;
  const price = closed.at(-1)!.c;
  const entry = fastAverageEntry(closed, {
    side: 1,
    strong: true,
    price,
    tickSize: 0.25,
    frameMs,
    asOf: now,
  });
  expect(entry.available).toBe(true);
  // Removes the third bar from the end. Two bars remain after the gap, which is the count expected
  // next.
  const holed = closed.toSpliced(-3, 1);
  expect(candleSequenceForFrame(key, { closed: holed }, now, 0.25).count).toBe(2);
});

/**
 * A moment in New York, from a date and the minutes since midnight: 600 is 10:00, 780 is 13:00,
 * 1020 is 17:00 and 1080 is 18:00.
 */
const at = (date: string, clock: number) => inNewYork(Date.parse(date), clock);
const [morning, earlyClose, close, opening] = [600, 780, 1020, 1080];

/** The days of these months on which no future was traded. */
const restDays = ['2025-12-25', '2026-01-01', '2026-04-03', '2026-12-25'];

/** The whole trading days up to a time: long waves, and a rise over the last six days. */
function daysUntil(asOf: number): Bar[] {
  const spans = [];
  // Month 7 is August, as months count from 0. A day is taken once its 17:00 has come, so the day
  // under way is left out.
  for (let date = Date.UTC(2025, 7, 4); at(dateText(date), close) <= asOf; date += calendarDay)
    if (!isWeekend(date) && !restDays.includes(dateText(date)))
      spans.push(globexBounds(at(dateText(date), morning)));
  return spans.map(({ start, end }, index) => {
    // With 100 days, index 93 gives 0, 94 gives 1 and 99 gives 6. The wave stands still from index
    // 93 on, so the last six opens climb by 60 each and their bars close higher, while the earlier
    // ones close lower.
    const rise = Math.max(0, index - spans.length + 7);
    const wave = Math.min(index, spans.length - 7);
    const o = 21_000 + 900 * Math.sin(wave / 11) + 60 * rise;
    const c = rise ? o + 50 : o - 50;
    return { time: start, endTime: end, o, h: Math.max(o, c) + 20, l: Math.min(o, c) - 20, c, v: 1000 };
  });
}

const levelsAt = (bars: readonly Bar[], asOf: number, minutes: number) =>
  entryLevelProjection(bars, {
    entry: 21_000,
    tickSize: 0.25,
    side: 1,
    minutes,
    asOf,
    nasdaq: true,
    enforceRewardRisk: false,
  });

// Each date is the first trading day after one of the rest days. The two in April and December
// have a weekend in between as well.
test.each(['2026-01-02', '2026-04-06', '2026-12-28'])('the days before a holiday lead into %s', date => {
  const asOf = at(date, morning);
  const days = daysUntil(asOf);
  // A trade of the day and one of five days.
  for (const minutes of [1440, 7200]) expect(levelsAt(days, asOf, minutes).reason).not.toMatch('ATR');
  expect(closedRun(days, asOf, calendarDay)).toHaveLength(days.length);
  // At 19:00 the date itself has closed and joins the history, so the rest is then followed by a
  // finished day.
  for (const time of [asOf, at(date, opening + 60)]) {
    const source = { closed: daysUntil(time) };
    expect(candleSequenceForFrame('1d', source, time)).toMatchObject({ available: true, count: 6 });
    expect(fibonacciForFrame('1d', source, time).available).toBe(true);
  }
});

test('a holiday on which the futures trade until 13:00 must have its day', () => {
  const asOf = at('2026-01-20', morning);
  expect(levelsAt(daysUntil(asOf), asOf, 1440).ready).toBe(true);
  // Drops 19 January, a shortened day that did trade. Its absence is a gap, unlike that of a rest
  // day.
  expect(levelsAt(daysUntil(asOf).slice(0, -1), asOf, 1440).reason).toMatch('ATR 14 indisponible');
  const nextDay = at('2026-01-21', morning);
  // With 19 January taken out, the run reaches back no further than 20 January, hence a length of
  // 1.
  expect(closedRun(daysUntil(nextDay).toSpliced(-2, 1), nextDay, calendarDay)).toHaveLength(1);
});

test('a week that ended on a Thursday leads into the next one', () => {
  const asOf = at('2026-04-13', morning);
  const weeks = aggregatedIndicatorHistory({ week: true }, undefined, { closed: daysUntil(asOf) }, asOf);
  // The last week ends on 10 April; the one before it ends on Thursday 2 April, as 3 April is a
  // rest day.
  expect(weeks.at(-2)!.endTime).toBe(at('2026-04-02', close));
  expect(fibonacciForFrame('week', { closed: weeks }, asOf).available).toBe(true);
});

test('after an early close the evening goes on from the morning', () => {
  const [end, reopening] = [at('2026-01-19', earlyClose), at('2026-01-19', opening)];
  const prices = { o: 21_000, h: 21_010, l: 20_990, c: 21_005, v: 10 };
  const five = (time: number): Bar => ({ ...prices, time, endTime: time + 5 * minute });
  // Forty bars of five minutes, from 9:40 to the early close at 13:00. The copy with a hole lacks
  // the one from 12:55.
  const before = Array.from({ length: 40 }, (_, index) => five(end - (40 - index) * 5 * minute));
  const holed = before.slice(0, -1);
  // At 18:07 the bar that opened at 18:00 has closed, so it may stand in the history.
  const asOf = reopening + 7 * minute;
  expect(levelsAt([...before, five(reopening)], asOf, 60).ready).toBe(true);
  expect(levelsAt([...holed, five(reopening)], asOf, 60).reason).toMatch('ATR 14 indisponible');

  // Here the bar of 18:00 is still forming, one minute in, and the closed bars end at 13:00.
  const current = { ...prices, time: reopening };
  const vote = (closed: Bar[]) =>
    formingCandleVote('5m', { closed, current }, 10, { time: reopening + minute });
  expect(vote(before)).toMatchObject({ currentOnly: true });
  expect(vote(holed)).toBeUndefined();
});
