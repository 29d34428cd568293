/*
 * Checks the levels and VWAP points that `unitStudies` finds for a chart, at the live edge and
 * scrolled back. The price climbs by 1 a minute, so a price can be read as a time, and a high
 * above that of the last bar on screen betrays data from later. `read` builds a fresh market for
 * each call, makes the chart's moment from it and runs the studies with a new memo, so the tests
 * share no state.
 */
import { expect, test } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import { globexBounds, minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { type ChartMoment, chartCutoff, chartUnit, createMemo } from '../chart-input';
import { displayChartSeries } from './displayed-series';
import { unitStudies } from './unit-studies';

const at = (text: string) => Date.parse(`2026-03-0${text}-05:00`);
const now = at('4T12:00');

/** Minutes from the open of the day before; the price rises by 1 a minute, so a high tells its time. */
function market() {
  const state = createLiveState('zirivez');
  state.contract = { id: 'c', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  const start = at('2T18:00');
  const minutes: Bar[] = [];
  // 42 hours without a gap give 2520 minutes; the last one opens at 11:59 and has a high of 3520.
  for (let time = start; time < now; time += minute) {
    const price = 1000 + (time - start) / minute;
    minutes.push({ time, o: price, h: price + 1, l: price, c: price + 1, v: 1 });
  }
  // Takes the low from the first bar and the high from the last, which is right only while the
  // price keeps rising. The volume is the number of minutes, so a minute counted twice would show.
  const join = (bars: Bar[], time: number, endTime?: number): Bar => ({
    time,
    endTime,
    o: bars[0].o,
    h: bars.at(-1)!.h,
    l: bars[0].l,
    c: bars.at(-1)!.c,
    v: bars.length,
  });
  // Groups are counted from 18:00, so they fall on full hours and five-minute marks, and 2520
  // divides by both 5 and 60 without a rest.
  const group = (size: number) =>
    Array.from({ length: Math.ceil(minutes.length / size) }, (_, index) => {
      const part = minutes.slice(index * size, (index + 1) * size);
      return join(part, part[0].time);
    });
  state.series.get('1m')!.sessionMinutes = minutes;
  state.series.get('1m')!.closed = minutes.slice(-420);
  state.series.get('5m')!.closed = group(5);
  state.series.get('1h')!.closed = group(60);
  // One time inside each trading day is enough to find its bounds. The first day goes in as
  // closed, the second as the forming one.
  const days = [at('3T12:00'), now].map(time => {
    const { start: from, end } = globexBounds(time);
    const part = minutes.filter(bar => bar.time >= from && bar.time < end);
    return join(part, from, end);
  });
  state.series.get('1d')!.closed = [days[0]];
  state.series.get('1d')!.current = days[1];
  // The high of the minute that ends at `time`: 3520 for noon of 4 March.
  return { state, highAt: (time: number) => 1000 + (time - start) / minute };
}

function read(endTime?: number, unitKey = '5m', units = ['1h', 'last-1h', 'last-2d', '1d']) {
  const { state, highAt } = market();
  const source = displayChartSeries(state, unitKey, now)!;
  // `endTime` is the opening time of the last candle on screen. Without it no candle matches, and
  // the chart stands at the live edge.
  const tail = source.closed.find(({ time }) => time === endTime);
  const unit = chartUnit(unitKey);
  const moment: ChartMoment = {
    unitKey,
    unit,
    market: state,
    now,
    live: true,
    barCount: 60,
    source,
    endTime,
    cutoff: chartCutoff(unit, tail, now),
  };
  const kinds = ['High / Low', 'VWAP', 'POC'];
  const overlays = Object.fromEntries(units.map(key => [key, kinds]));
  const studies = unitStudies(moment, overlays, createMemo());
  const level = (key: string) => studies.levelSources.find(({ frame }) => frame.key === key)?.bar;
  return { studies, level, highAt };
}

test('at the live edge the levels are those of the forming periods', () => {
  const { studies, level, highAt } = read();
  // The hourly series is given no forming bar, so its last closed one, 11:00 to 12:00, is what the
  // level reads.
  expect(level('1h')!.h).toBe(highAt(now));
  expect(level('last-1h')!.h).toBe(highAt(now));
  expect(level('last-2d')!.l).toBe(1000);
  expect(studies.series.get('1d')!.current!.h).toBe(highAt(now));
  // The day's levels are drawn from the daily series itself.
  expect(level('1d')).toBeUndefined();
  expect(studies.vwapSources.map(({ frame }) => frame.key)).toEqual(['1h', 'last-1h', 'last-2d']);
});

test('a chart that is rebuilt from minutes has the levels of its own unit', () => {
  const { studies, level, highAt } = read(undefined, '15m', ['15m']);
  // No minute has begun at 12:00 yet, so no candle is forming and the closed one from 11:45 gives
  // the level.
  expect(level('15m')).toMatchObject({ time: at('4T11:45'), h: highAt(now) });
  expect([studies.levelSources[0].poc, studies.vwapSources[0].points.at(-1)]).not.toContain(undefined);
});

test('scrolled back, no level knows what came later', () => {
  const shown = at('3T10:20');
  const { studies, level, highAt } = read(shown);
  // The candle of 10:20 ends at 10:25, 985 minutes after the first minute, which makes the high
  // 1985.
  const high = highAt(shown + 5 * minute);
  expect(studies.series.get('1d')!.current).toMatchObject({ o: 1000, l: 1000, h: high, c: high });
  // The minutes and the chart's own candles both hold the day: its volume is counted once.
  expect(studies.series.get('1d')!.current!.v).toBe(high - 1000);
  // The day that the market holds as closed was still forming at 10:25, and no day lies before it.
  expect(studies.series.get('1d')!.closed).toEqual([]);
  expect(level('1h')).toMatchObject({ time: at('3T10:00'), h: high });
  expect(level('last-1h')).toMatchObject({ h: high });
  expect(level('last-2d')).toBeUndefined();
  for (const { poc } of studies.levelSources) expect(poc!.price).toBeLessThanOrEqual(high);
  for (const { points } of studies.vwapSources) expect(points.at(-1)!.price).toBeLessThan(high);
  // This includes units without overlays, since a later bar in one of them could feed the study of
  // another.
  for (const series of studies.series.values())
    for (const bar of [...series.closed, ...(series.sessionMinutes ?? [])])
      expect(bar.h).toBeLessThanOrEqual(high);
});

test('a period that ends with the bars on screen is read whole', () => {
  const { level, highAt } = read(at('3T10:55'));
  // The candle of 10:55 ends at 11:00, just where the next hour begins. The level has to stay with
  // the hour of 10:00 and reach its full high of 2020.
  expect(level('1h')).toMatchObject({ time: at('3T10:00'), h: highAt(at('3T11:00')) });
});
