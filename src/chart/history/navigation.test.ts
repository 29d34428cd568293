/*
 * Moves a chart's slider and checks which bar or coming day it lands on. One navigation object
 * holds the state of a walk; each reading lays the slider out afresh from the bars, that state and
 * the dates, then settles the result back into the state. Slider moves and day steps start from
 * such a reading, so their order within a test matters.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import type { ChartSource } from '../chart-source';
import {
  createNavigation,
  followSlider,
  futureView,
  navigationModel,
  nextEvent,
  stepFuture,
} from './navigation';

const now = Date.parse('2026-03-04T12:00-05:00');
const bar = (time: number): Bar => ({ time, o: 1, h: 1, l: 1, c: 1 });
const source = (times: number[], fields: Partial<ChartSource> = {}): ChartSource => ({
  closed: times.map(bar),
  revision: 0,
  ...fields,
});
const range = (count: number) => Array.from({ length: count }, (_, index) => (index + 1) * 10);

/** The slider after each move, as the trader would see it. */
function walk(series: ChartSource, dates: string[] = []) {
  const navigation = createNavigation(() => {});
  const track = () =>
    navigationModel(
      series,
      navigation,
      now,
      dates.map(date => ({ date })),
    );
  const shown = () => {
    const model = track();
    // Writes the corrected place back, so that a time between two bars or a day that is gone
    // doesn't linger into the next move.
    navigation.settle(model);
    return model;
  };
  return { navigation, shown, slide: (value: number) => followSlider(navigation, shown(), value) };
}

test('the slider goes back bar by bar and returns to the live edge', () => {
  const { navigation, shown, slide } = walk(source(range(5), { current: bar(60) }));
  expect(shown()).toMatchObject({ navigationLast: 5, maximum: 5, position: 5, chartEndTime: undefined });
  slide(3);
  expect(shown()).toMatchObject({ position: 3, chartEndTime: 40 });
  slide(5);
  expect(shown().chartEndTime).toBeUndefined();
  // A time that is no longer there, or older than everything, becomes a real bar.
  navigation.toBar(45);
  expect(shown().chartEndTime).toBe(40);
  navigation.toBar(-3);
  expect(shown()).toMatchObject({ position: 0, chartEndTime: 10 });
});

test('a step back passes 100-tick candles that share their start', () => {
  const { shown, slide } = walk(source([1, 2, 2, 2, 3]));
  const visited: unknown[] = [];
  for (let step = 0; step < 3; step++) {
    slide(shown().position - 1);
    visited.push(shown().position);
  }
  // From position 4 the first step lands on 3, the last candle starting at 2. The second asks for
  // 2 and skips the whole group down to 0; the third asks for -1, where there is no bar, and moves
  // nothing.
  expect(visited).toEqual([3, 0, 0]);
  slide(1);
  expect(shown().position).toBe(3);
});

test('without bars nothing moves, and a replay’s forming bar is the last position', () => {
  const empty = walk(source([]));
  empty.navigation.toBar(7);
  expect(empty.shown()).toMatchObject({ maximum: 0, position: 0, chartEndTime: 7 });
  const replay = walk(source([1, 2], { current: bar(3), replay: true }));
  expect(replay.shown()).toMatchObject({ navigationLast: 2, position: 2 });
});

test('coming events take the last quarter of the slider, day by day', () => {
  const dates = ['2026-03-05', '2026-03-13'];
  const { navigation, shown, slide } = walk(source(range(4001)), dates);
  // 4 to 13 March are ten days, and ceil(4000 / (3 * 10)) gives each of them 134 positions.
  expect(shown()).toMatchObject({ navigationLast: 4000, maximum: 4000 + 10 * 134 });
  const days = (value: number) => {
    slide(value);
    return futureView(shown())!.dates.map(date => date.slice(8));
  };
  expect(days(4001)).toEqual(['04', '05', '06', '07', '08']);
  expect(shown()).toMatchObject({ chartFutureDate: '2026-03-04', position: 4134 });
  // Position 5340 is day ceil(1340 / 134) - 1 = 9, counted from 0; the five days end with it
  // instead of centring on it.
  expect(days(5340)).toEqual(['09', '10', '11', '12', '13']);
  expect(nextEvent(shown())).toBeUndefined();

  stepFuture(navigation, shown(), 1);
  expect(shown().chartFutureDate).toBe('2026-03-13');
  navigation.toDate('2026-03-04');
  expect(nextEvent(shown())).toEqual({ date: '2026-03-05' });
  stepFuture(navigation, shown(), -1);
  expect(shown()).toMatchObject({ position: 4000 });
  expect(navigation.chartFutureDate).toBeUndefined();

  // All events are published: the chart is live again.
  navigation.toDate('2026-03-05');
  // `walk` maps this same array at each reading, so emptying it removes the schedule, and settling
  // then clears the chosen date.
  dates.length = 0;
  expect(shown()).toMatchObject({ position: 4000 });
  expect(navigation.chartFutureDate).toBeUndefined();
});
