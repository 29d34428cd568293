/*
 * Runs both ends of the breakout view in one process: `main` answers from a live market, while
 * `detached` has none and draws what it is handed. The revision that the detached end reports
 * decides whether an answer carries bars.
 */
import { expect, test, vi } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import type { Bar } from '../../market-time/types';
import { createBreakoutView } from './breakout-snapshot';

const bar = (time: number, c = 11): Bar => ({ time, o: 10, h: 12, l: 9, c, v: 3 });

test('a breakout window gets the bars once, and again after the next closed bar', () => {
  const market = createLiveState('zirivez');
  market.contract = { id: 'c', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
  const minutes = market.series.get('1m')!;
  minutes.closed = [bar(0)];
  minutes.current = bar(60_000);
  const main = createBreakoutView(() => market, vi.fn());
  const draw = vi.fn();
  const detached = createBreakoutView(() => undefined, draw);
  const ask = () => {
    const content = main.answer(detached.revision!());
    detached.draw(content);
    return content.series !== undefined;
  };

  // The array is evaluated left to right: -1 matches no copy, so the bars travel, and drawing them
  // moves the revision to 0.
  expect([detached.revision!(), ask(), detached.revision!()]).toEqual([-1, true, 0]);
  expect(detached.received()!.contract).toEqual({ name: 'MNQH6' });
  const light = { time: 0, endTime: undefined, h: 12, l: 9, c: 11 };
  expect(detached.received()!.series.get('1m')!.closed).toEqual([light]);

  // Changed in place, the forming bar keeps its time, so revision 0 still holds and the answer
  // leaves out the series.
  minutes.current.c = 12;
  expect(ask()).toBe(false);
  expect(detached.received()!.series.get('1m')!.closed).toHaveLength(1);
  // The same array grows from one bar to two, which is enough to renew the copy.
  minutes.closed.push(minutes.current);
  minutes.current = bar(120_000);
  expect([ask(), detached.revision!()]).toEqual([true, 1]);
  expect(detached.received()!.series.get('1m')!.closed).toHaveLength(2);
  // Three asks give three draws: the answer without bars redraws too.
  expect(draw).toHaveBeenCalledTimes(3);
});
